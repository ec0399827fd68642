// Resources name each other; the data file knows them by number. This is where the one becomes the other.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "packer/game_builder.h"

namespace packer {

enum class ResourceKind {
    sprite,
    background,
    font,
    path,
    timeline,
    object,
    room,
    script,
    sound,
    audioGroup,
    shader,
    sequence,
    curve
};

class ResourceNumbers {
  public:
    explicit ResourceNumbers(const GameBuilder& game);

    // Answers -1 for an empty name; a name that is a number stands for itself. The first of several resources
    // with one name counts.
    int Find(ResourceKind kind, const Name& name) const;
    int FindAny(const Name& name) const; // of whatever kind, for code; only one may have the name
    uint32_t FindAssetKey(const Name& name, bool layers) const; // the same, with its type in the top byte

  private:
    template<class Resource> void Add(ResourceKind kind, const std::vector<Resource>& resources);

    std::map<std::string, int> numbers[13];
};

} // namespace packer

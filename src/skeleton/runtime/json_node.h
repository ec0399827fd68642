// A value in a JSON text, for a reader that knows what it expects there. What is missing reads as a default
// or as empty; what is of another kind throws a DamagedText that tells the way to it.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "skeleton/runtime/faults.h"

struct json_object;

namespace rig {

class JsonNode {
  public:
    static JsonNode Parse(std::string_view text);

    explicit operator bool() const { return value != nullptr; }
    bool IsText() const;
    const std::string& Key() const { return key; } // of a member

    JsonNode operator[](const char* name) const;
    std::vector<JsonNode> Members() const; // in the order of the text
    std::vector<JsonNode> Elements() const;

    float Number(float otherwise = 0) const;
    std::vector<float> Numbers() const;
    int32_t Integer(int32_t otherwise = 0) const;
    std::string Text(const std::string& otherwise = "") const;

    // Notes the members that are none of these as `"key" of owners`.
    void NoteOthers(std::initializer_list<std::string_view> known, const char* owners,
                    Unplayed& unplayed) const;
    [[noreturn]] void Fail(const std::string& fault) const;

  private:
    JsonNode Child(json_object* child, std::string childKey) const;
    double FiniteNumber(const json_object* number) const;

    std::shared_ptr<json_object> root;
    json_object* value = nullptr;
    std::string key, path;
};

} // namespace rig

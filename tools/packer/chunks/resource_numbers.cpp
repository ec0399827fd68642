#include "packer/chunks/resource_numbers.h"

#include <charconv>
#include <optional>

#include "packer/data_writer.h"

namespace packer {

namespace {

constexpr const char* KIND_NAMES[] = {"sprite", "background", "font",   "path",  "timeline",
                                      "object", "room",       "script", "sound", "audio group",
                                      "shader", "sequence",   "curve"};
constexpr int SCRIPT_IDS = 100000;

std::optional<int> AsNumber(const std::string& text) {
    int number = 0;
    const auto [end, fault] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (fault != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}

} // namespace

template<class Resource>
void ResourceNumbers::Add(ResourceKind kind, const std::vector<Resource>& resources) {
    for (size_t i = 0; i < resources.size(); ++i)
        numbers[static_cast<int>(kind)].try_emplace(resources[i].name.text, static_cast<int>(i));
}

ResourceNumbers::ResourceNumbers(const GameBuilder& game) {
    Add(ResourceKind::sprite, game.sprites);
    Add(ResourceKind::background, game.backgrounds);
    Add(ResourceKind::font, game.fonts);
    Add(ResourceKind::path, game.paths);
    Add(ResourceKind::timeline, game.timelines);
    Add(ResourceKind::object, game.objects);
    Add(ResourceKind::room, game.rooms);
    Add(ResourceKind::script, game.scripts);
    Add(ResourceKind::sound, game.sounds);
    Add(ResourceKind::audioGroup, game.audioGroups);
    Add(ResourceKind::shader, game.shaders);
    Add(ResourceKind::sequence, game.sequences);
    Add(ResourceKind::curve, game.curves);
}

int ResourceNumbers::Find(ResourceKind kind, const Name& name) const {
    if (name.Empty()) return -1;
    const auto& known = numbers[static_cast<int>(kind)];
    if (const auto found = known.find(name.text); found != known.end()) return found->second;
    if (const std::optional<int> number = AsNumber(name.text)) return *number;
    throw PackError(name.Place() + "There is no " + KIND_NAMES[static_cast<int>(kind)] + " named '" +
                    name.text + "'");
}

int ResourceNumbers::FindAny(const Name& name) const {
    int number = 0;
    const char* foundKind = nullptr;
    for (size_t kind = 0; kind < std::size(numbers); ++kind) {
        const auto found = numbers[kind].find(name.text);
        if (found == numbers[kind].end()) continue;
        if (foundKind)
            throw PackError(name.Place() + "'" + name.text + "' can mean the " + foundKind + " or the " +
                            KIND_NAMES[kind] + " of this name: rename one of them");
        foundKind = KIND_NAMES[kind];
        number = found->second + (kind == static_cast<size_t>(ResourceKind::script) ? SCRIPT_IDS : 0);
    }
    if (!foundKind) throw PackError(name.Place() + "There is nothing named '" + name.text + "'");
    return number;
}

uint32_t ResourceNumbers::FindAssetKey(const Name& name, bool layers) const {
    const std::map<std::string_view, uint32_t> types = {
        {"object", 0},    {"sprite", 1}, {"sound", 2}, {"room", 3},     {"background", layers ? 9 : 4},
        {"path", 5},      {"script", 6}, {"font", 7},  {"timeline", 8}, {"shader", 10},
        {"sequence", 11}, {"curve", 12}};
    for (size_t kind = 0; kind < std::size(numbers); ++kind)
        if (numbers[kind].contains(name.text) && types.contains(KIND_NAMES[kind]))
            return types.at(KIND_NAMES[kind]) << 24 | static_cast<uint32_t>(FindAny(name));
    throw PackError(name.Place() + "There is no asset named '" + name.text + "'");
}

} // namespace packer

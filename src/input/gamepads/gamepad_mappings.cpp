#include "input/gamepads/gamepad_mappings.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <vector>

#include "core/consoles.h"
#include "core/text/text_encodings.h"
#include "files/load_save.h"
#include "host/os/process.h"

namespace {

constexpr const char* ROLE_NAMES[] = {"a",
                                      "b",
                                      "x",
                                      "y",
                                      "leftshoulder",
                                      "rightshoulder",
                                      "lefttrigger",
                                      "righttrigger",
                                      "guide",
                                      "start",
                                      "leftstick",
                                      "rightstick",
                                      "dpup",
                                      "dpdown",
                                      "dpleft",
                                      "dpright",
                                      "leftx",
                                      "lefty",
                                      "rightx",
                                      "righty",
                                      "back"};
constexpr int FIRST_AXIS_ROLE = 16, AXIS_ROLES = 4;

struct PlatformName {
    GamepadMapping::Platform platform;
    const char* name;
};
constexpr PlatformName PLATFORM_NAMES[] = {{GamepadMapping::WINDOWS, "Windows"},
                                           {GamepadMapping::MAC, "Mac OS X"},
                                           {GamepadMapping::ANDROID, "android"},
                                           {GamepadMapping::LINUX, "linux"}};

bool IsSameWord(std::string_view text, const char* word) {
    return UTF8_CompareNoCase(std::string(text).c_str(), word) == 0;
}

// Takes what stands before the first of the separators off the text, and the separator too.
std::string_view Cut(std::string_view& text, std::string_view separators) {
    const std::string_view piece = text.substr(0, text.find_first_of(separators));
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
    return piece;
}

int NumberAt(std::string_view text, size_t place) {
    int number = 0;
    if (place < text.size()) std::from_chars(text.data() + place, text.data() + text.size(), number);
    return number;
}

} // namespace

// --- as text -----------------------------------------------------------------------------------------------

void GamepadMapping::ReadField(std::string_view key, std::string_view value) {
    if (IsSameWord(key, "platform")) {
        platform = WINDOWS;
        for (const PlatformName& known : PLATFORM_NAMES)
            if (IsSameWord(value, known.name)) platform = known.platform;
        return;
    }
    const auto role =
        std::ranges::find_if(ROLE_NAMES, [key](const char* name) { return IsSameWord(key, name); });
    if (value.empty() || role == std::end(ROLE_NAMES)) return;
    // Marks for half an axis and for one that is turned round are allowed, and have no effect.
    const std::string_view input = value.substr(value[0] == '+' || value[0] == '-');
    if (input.find_first_of("abh") == 0)
        bindings[role - ROLE_NAMES] = {input[0], NumberAt(input, 1), NumberAt(input, 3)};
    else
        DebugConsole.Output("Unable to parse gamepad mapping value - %s\n", std::string(value).c_str());
}

std::shared_ptr<GamepadMapping> GamepadMapping_Parse(std::string_view line) {
    if (std::ranges::count(line, ',') < 2) return nullptr;
    auto mapping = std::make_shared<GamepadMapping>();
    mapping->guid = Cut(line, ",");
    mapping->name = Cut(line, ",");
    for (std::string_view field; (field = Cut(line, ",")).find(':') != field.npos;) {
        const std::string_view key = Cut(field, ":");
        mapping->ReadField(key, field);
    }
    return mapping;
}

std::string GamepadMapping::ToText() const {
    std::string text = guid + "," + name + ",platform:";
    text += std::ranges::find(PLATFORM_NAMES, platform, &PlatformName::platform)->name;
    for (int role = 0; role < ROLES; ++role) {
        const Binding& binding = bindings[role];
        if (!binding.kind) continue;
        text += std::string(",") + ROLE_NAMES[role] + ":" + binding.kind + std::to_string(binding.index);
        if (binding.kind == 'h') text += "." + std::to_string(binding.hatMask);
    }
    return text + ",";
}

// --- at work -----------------------------------------------------------------------------------------------

bool GamepadMapping::Binding::ExistsIn(const HostGamepadState& raw) const {
    const size_t count = kind == 'a' ? raw.axes.size() : kind == 'b' ? raw.buttons.size() : raw.hats.size();
    return index >= 0 && size_t(index) < count;
}

float GamepadMapping::Binding::Read(const HostGamepadState& raw) const {
    if (!ExistsIn(raw)) return 0;
    return kind == 'a'   ? raw.axes[index]
           : kind == 'b' ? raw.buttons[index]
                         : (raw.hats[index] & hatMask) != 0;
}

void GamepadMapping::Apply(const HostGamepadState& raw, HostGamepadState& standard) const {
    const auto isAxisRole = [](int role) {
        return role >= FIRST_AXIS_ROLE && role < FIRST_AXIS_ROLE + AXIS_ROLES;
    };
    standard.buttons.clear();
    standard.axes.clear();
    standard.hats.clear();
    for (int role = 0; role < ROLES; ++role) {
        const Binding& binding = bindings[role];
        const float value = binding.Read(raw);
        if (isAxisRole(role))
            standard.axes.push_back(value);
        else // a trigger on an axis rests at -1
            standard.buttons.push_back(binding.kind == 'a' && binding.ExistsIn(raw) ? (value + 1) / 2
                                                                                    : value);
    }
    const auto addUnbound = [&](char kind, const std::vector<float>& values, std::vector<float>& behind) {
        for (int index = 0; index < std::ssize(values); ++index) {
            bool bound = false;
            for (int role = 0; role < ROLES && !bound; ++role)
                bound = bindings[role].kind == kind && bindings[role].index == index &&
                        isAxisRole(role) == (kind == 'a');
            if (!bound) behind.push_back(values[index]);
        }
    };
    addUnbound('b', raw.buttons, standard.buttons);
    addUnbound('a', raw.axes, standard.axes);
}

// --- the list ----------------------------------------------------------------------------------------------

namespace {

std::vector<std::shared_ptr<const GamepadMapping>> Mappings; // the latest last

constexpr char BUILT_IN[] =
    "6d0416c2000000000000504944564944,Generic DirectInput Controller,a:b1,b:b2,back:b8,dpdown:h0.4,"
    "dpleft:h0.8,dpright:h0.2,dpup:h0.1,leftshoulder:b4,leftstick:b10,lefttrigger:b6,leftx:a0,lefty:a1,"
    "rightshoulder:b5,rightstick:b11,righttrigger:b7,rightx:a2,righty:a3,start:b9,x:b0,y:b3,platform:Windows,"
    "\n"
    "7e050920000000000000504944564944,Nintendo Switch Pro Controller,dpup:h0.1,dpright:h0.2,dpdown:h0.4,"
    "dpleft:h0.8,leftx:a0,lefty:a1,rightx:a2,righty:a3,leftshoulder:b4,lefttrigger:b6,rightshoulder:b5,"
    "righttrigger:b7,a:b0,b:b1,x:b2,y:b3,guide:b12,start:b13,leftstick:b10,rightstick:b11,platform:Windows,"
    "\n";

} // namespace

bool GamepadMapping_Add(std::string_view line) {
    const auto mapping = GamepadMapping_Parse(line);
    if (mapping) Mappings.push_back(mapping);
    return mapping != nullptr;
}

int GamepadMapping_ParseList(std::string_view text) {
    int added = 0;
    while (!text.empty()) {
        const std::string_view line = Cut(text, "\r\n");
        if (line.empty() || line[0] == '#') continue;
        if (GamepadMapping_Add(line))
            ++added;
        else
            OutputConsole.Output("Unable to parse mapping string - %s\n", std::string(line).c_str());
    }
    return added;
}

int GamepadMapping_LoadFile(const char* name) {
    const auto file = LoadSave_ReadWholeFile(LoadSave_FindFile(name));
    return file ? GamepadMapping_ParseList({reinterpret_cast<const char*>(file->data()), file->size()}) : 0;
}

void GamepadMapping_LoadAll() {
    Mappings.clear();
    GamepadMapping_ParseList(BUILT_IN);
    GamepadMapping_LoadFile("gamecontrollerdb.txt");
    if (const auto line = Host_GetEnvironment("SDL_GAMECONTROLLERCONFIG")) GamepadMapping_Add(*line);
}

std::string GamepadMapping_ListAsText() {
    std::string text;
    for (auto mapping = Mappings.rbegin(); mapping != Mappings.rend(); ++mapping)
        text += (*mapping)->ToText() + "\n";
    return text;
}

std::string GamepadMapping_Guid(uint16_t vendor, uint16_t product) {
    char guid[33];
    std::snprintf(guid, sizeof guid, "%02x%02x%02x%02x000000000000504944564944", vendor & 255, vendor >> 8,
                  product & 255, product >> 8);
    return guid;
}

// Games are made for the first of the platforms, so its mappings are the ones that they have tried.
std::shared_ptr<const GamepadMapping> GamepadMapping_Find(const std::string& guid) {
    for (auto mapping = Mappings.rbegin(); mapping != Mappings.rend(); ++mapping)
        if ((*mapping)->platform == GamepadMapping::WINDOWS && IsSameWord((*mapping)->guid, guid.c_str()))
            return *mapping;
    return nullptr;
}

#include "packer/description/event_keys.h"

#include <charconv>
#include <span>
#include <string_view>

#include "packer/data_writer.h"

namespace packer {

namespace {

struct NamedNumber {
    std::string_view name;
    int number;
};

enum {
    TYPE_ALARM = 2,
    TYPE_STEP,
    TYPE_COLLISION,
    TYPE_KEYBOARD,
    TYPE_OTHER = 7,
    TYPE_DRAW,
    TYPE_KEY_PRESS,
    TYPE_KEY_RELEASE
};

constexpr NamedNumber TYPES[] = {
    {"Create", 0},      {"Destroy", 1},  {"Alarm", 2},    {"Step", 3},       {"Collision", 4},
    {"Keyboard", 5},    {"Mouse", 6},    {"Other", 7},    {"Draw", 8},       {"KeyPress", 9},
    {"KeyRelease", 10}, {"CleanUp", 12}, {"Gesture", 13}, {"PreCreate", 14},
};

struct NamedEvent {
    std::string_view name;
    int type, number;
    int count = 0; // of those that have numbers behind the name, from 0
};

constexpr NamedEvent EVENTS[] = {
    {"BeginStep", TYPE_STEP, 1},
    {"EndStep", TYPE_STEP, 2},
    {"OutsideRoom", TYPE_OTHER, 0},
    {"Boundary", TYPE_OTHER, 1},
    {"GameStart", TYPE_OTHER, 2},
    {"GameEnd", TYPE_OTHER, 3},
    {"RoomStart", TYPE_OTHER, 4},
    {"RoomEnd", TYPE_OTHER, 5},
    {"AnimationEnd", TYPE_OTHER, 7},
    {"PathEnd", TYPE_OTHER, 8},
    {"DrawGui", TYPE_DRAW, 64},
    {"WindowResize", TYPE_DRAW, 65},
    {"DrawBegin", TYPE_DRAW, 72},
    {"DrawEnd", TYPE_DRAW, 73},
    {"DrawGuiBegin", TYPE_DRAW, 74},
    {"DrawGuiEnd", TYPE_DRAW, 75},
    {"PreDraw", TYPE_DRAW, 76},
    {"PostDraw", TYPE_DRAW, 77},
    {"NoMoreLives", TYPE_OTHER, 6},
    {"NoMoreHealth", TYPE_OTHER, 9},
    {"CloseButton", TYPE_OTHER, 30},
    {"User", TYPE_OTHER, 10, 16},
    {"OutsideView", TYPE_OTHER, 40, 8},
    {"BoundaryView", TYPE_OTHER, 50, 8},
    {"AnimationUpdate", TYPE_OTHER, 58},
    {"AnimationEvent", TYPE_OTHER, 59},
    {"BroadcastMessage", TYPE_OTHER, 76},
    {"AsyncImageLoaded", TYPE_OTHER, 60},
    {"AsyncSoundLoaded", TYPE_OTHER, 61},
    {"AsyncHttp", TYPE_OTHER, 62},
    {"AsyncDialog", TYPE_OTHER, 63},
    {"AsyncNetworking", TYPE_OTHER, 68},
    {"AsyncSaveLoad", TYPE_OTHER, 72},
    {"AsyncAudioRecording", TYPE_OTHER, 73},
    {"AsyncAudioPlayback", TYPE_OTHER, 74},
    {"AsyncSystem", TYPE_OTHER, 75},
};

constexpr NamedNumber KEYS[] = {
    {"None", 0},     {"Any", 1},  {"Backspace", 8}, {"Tab", 9},    {"Enter", 13},  {"Shift", 16},
    {"Control", 17}, {"Alt", 18}, {"Escape", 27},   {"Space", 32}, {"End", 35},    {"Home", 36},
    {"Left", 37},    {"Up", 38},  {"Right", 39},    {"Down", 40},  {"Insert", 45}, {"Delete", 46},
};

template<class Entry> const Entry* Find(std::span<const Entry> entries, std::string_view name) {
    for (const Entry& entry : entries)
        if (entry.name == name) return &entry;
    return nullptr;
}

bool ReadNumber(std::string_view text, int& number) {
    const auto [end, fault] = std::from_chars(text.data(), text.data() + text.size(), number);
    return fault == std::errc() && end == text.data() + text.size();
}

bool ReadKey(std::string_view text, int& key) {
    if (const NamedNumber* known = Find<NamedNumber>(KEYS, text)) {
        key = known->number;
        return true;
    }
    if (text.size() == 1 && text[0] >= 'A' && text[0] <= 'Z') {
        key = text[0];
        return true;
    }
    if (text.starts_with('F')) { // F1 to F12
        constexpr int BEFORE_F1 = 111;
        if (!ReadNumber(text.substr(1), key) || key < 1 || key > 12) return false;
        key += BEFORE_F1;
        return true;
    }
    return ReadNumber(text, key);
}

std::string_view TypeName(int type) {
    for (const NamedNumber& known : TYPES)
        if (known.number == type) return known.name;
    return {};
}

} // namespace

EventKey ParseEvent(const SourceText& text) {
    const size_t blank = text.text.find(' ');
    const std::string_view word = std::string_view(text.text).substr(0, blank);
    const std::string_view rest =
        blank == std::string::npos ? "" : std::string_view(text.text).substr(blank + 1);
    const auto refuse = [&]() -> EventKey {
        throw PackError(text.Place() + "There is no event '" + text.text + "'");
    };

    EventKey key;
    if (const NamedEvent* known = Find<NamedEvent>(EVENTS, word)) {
        int place = 0;
        if (known->count ? !ReadNumber(rest, place) || place < 0 || place >= known->count : !rest.empty())
            return refuse();
        key.type = known->type;
        key.number = known->number + place;
    } else if (const NamedNumber* type = Find<NamedNumber>(TYPES, word)) {
        key.type = type->number;
        const bool isKey =
            key.type == TYPE_KEYBOARD || key.type == TYPE_KEY_PRESS || key.type == TYPE_KEY_RELEASE;
        if (key.type == TYPE_COLLISION)
            key.other = Name(std::string(rest), text.file, text.line);
        else if (!rest.empty() && !(isKey ? ReadKey(rest, key.number) : ReadNumber(rest, key.number)))
            return refuse();
        if (rest.empty() && (isKey || key.type == TYPE_COLLISION || key.type == TYPE_ALARM)) return refuse();
    } else {
        return refuse();
    }
    key.name = std::string(TypeName(key.type)) + "_" +
               (key.type == TYPE_COLLISION ? key.other.text : std::to_string(key.number));
    return key;
}

} // namespace packer

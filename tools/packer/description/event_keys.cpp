#include "packer/description/event_keys.h"

#include <charconv>
#include <span>
#include <string_view>

#include "core/event_numbers.h"
#include "packer/data_writer.h"

namespace packer {

namespace {

struct NamedNumber {
    std::string_view name;
    int number;
};

constexpr NamedNumber TYPES[] = {
    {"Create", EVENT_CREATE},
    {"Destroy", EVENT_DESTROY},
    {"Alarm", EVENT_ALARM},
    {"Step", EVENT_STEP},
    {"Collision", EVENT_COLLISION},
    {"Keyboard", EVENT_KEYBOARD},
    {"Mouse", EVENT_MOUSE},
    {"Other", EVENT_OTHER},
    {"Draw", EVENT_DRAW},
    {"KeyPress", EVENT_KEY_PRESS},
    {"KeyRelease", EVENT_KEY_RELEASE},
    {"CleanUp", EVENT_CLEAN_UP},
    {"Gesture", EVENT_GESTURE},
    {"PreCreate", EVENT_PRE_CREATE},
};

struct NamedEvent {
    std::string_view name;
    int type, number;
    int count = 0; // of those that have numbers behind the name, from 0
};

constexpr NamedEvent EVENTS[] = {
    {"BeginStep", EVENT_STEP, STEP_BEGIN},
    {"EndStep", EVENT_STEP, STEP_END},
    {"OutsideRoom", EVENT_OTHER, OTHER_OUTSIDE_ROOM},
    {"Boundary", EVENT_OTHER, OTHER_INTERSECT_BOUNDARY},
    {"GameStart", EVENT_OTHER, OTHER_GAME_START},
    {"GameEnd", EVENT_OTHER, OTHER_GAME_END},
    {"RoomStart", EVENT_OTHER, OTHER_ROOM_START},
    {"RoomEnd", EVENT_OTHER, OTHER_ROOM_END},
    {"AnimationEnd", EVENT_OTHER, OTHER_ANIMATION_END},
    {"PathEnd", EVENT_OTHER, OTHER_END_OF_PATH},
    {"DrawGui", EVENT_DRAW, DRAW_GUI},
    {"WindowResize", EVENT_DRAW, DRAW_WINDOW_RESIZE},
    {"DrawBegin", EVENT_DRAW, DRAW_BEGIN},
    {"DrawEnd", EVENT_DRAW, DRAW_END},
    {"DrawGuiBegin", EVENT_DRAW, DRAW_GUI_BEGIN},
    {"DrawGuiEnd", EVENT_DRAW, DRAW_GUI_END},
    {"PreDraw", EVENT_DRAW, DRAW_PRE},
    {"PostDraw", EVENT_DRAW, DRAW_POST},
    {"NoMoreLives", EVENT_OTHER, OTHER_NO_MORE_LIVES},
    {"NoMoreHealth", EVENT_OTHER, OTHER_NO_MORE_HEALTH},
    {"CloseButton", EVENT_OTHER, OTHER_CLOSE_BUTTON},
    {"User", EVENT_OTHER, OTHER_USER_0, 16},
    {"OutsideView", EVENT_OTHER, OTHER_OUTSIDE_VIEW_0, 8},
    {"BoundaryView", EVENT_OTHER, OTHER_BOUNDARY_VIEW_0, 8},
    {"AnimationUpdate", EVENT_OTHER, OTHER_ANIMATION_UPDATE},
    {"AnimationEvent", EVENT_OTHER, OTHER_ANIMATION_EVENT},
    {"BroadcastMessage", EVENT_OTHER, OTHER_BROADCAST_MESSAGE},
    {"AsyncImageLoaded", EVENT_OTHER, ASYNC_IMAGE_LOADED},
    {"AsyncSoundLoaded", EVENT_OTHER, ASYNC_SOUND_LOADED},
    {"AsyncHttp", EVENT_OTHER, ASYNC_HTTP},
    {"AsyncDialog", EVENT_OTHER, ASYNC_DIALOG},
    {"AsyncNetworking", EVENT_OTHER, ASYNC_NETWORKING},
    {"AsyncSaveLoad", EVENT_OTHER, ASYNC_SAVE_LOAD},
    {"AsyncAudioRecording", EVENT_OTHER, ASYNC_AUDIO_RECORDING},
    {"AsyncAudioPlayback", EVENT_OTHER, ASYNC_AUDIO_PLAYBACK},
    {"AsyncSystem", EVENT_OTHER, ASYNC_SYSTEM},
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
            key.type == EVENT_KEYBOARD || key.type == EVENT_KEY_PRESS || key.type == EVENT_KEY_RELEASE;
        if (key.type == EVENT_COLLISION)
            key.other = Name(std::string(rest), text.file, text.line);
        else if (!rest.empty() && !(isKey ? ReadKey(rest, key.number) : ReadNumber(rest, key.number)))
            return refuse();
        if (rest.empty() && (isKey || key.type == EVENT_COLLISION || key.type == EVENT_ALARM))
            return refuse();
    } else {
        return refuse();
    }
    key.name = std::string(TypeName(key.type)) + "_" +
               (key.type == EVENT_COLLISION ? key.other.text : std::to_string(key.number));
    return key;
}

} // namespace packer

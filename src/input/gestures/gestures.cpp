#include "input/gestures/gestures.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "collision/bounding_boxes.h"
#include "core/game_format.h"
#include "core/scoped_change.h"
#include "core/time/timing.h"
#include "data/structures/ds_maps.h"
#include "graphics/window/window_services.h"
#include "input/gestures/recogniser.h"
#include "input/input_state.h"
#include "input/io_state.h"
#include "object/events.h"
#include "value/conversions.h"

GestureThresholds GestureSettings;
std::vector<std::unique_ptr<CGesture>> Gestures;

// --- the frame ---------------------------------------------------------------------------------------------

namespace {

int32_t NextGestureId = 0;
std::optional<bool> Wanted; // by the running game, once that was looked up

bool GameHasGestureEvents() {
    for (int type = 0; type < GESTURE_TYPES; ++type)
        for (int event : {type, GESTURE_GLOBAL + type})
            if (!ObjectEventLists_Get(EVENT_GESTURE, event).empty()) return true;
    return false;
}

void BeginNewTouches(int64_t now) {
    for (int device = 0; device < INPUT_DEVICES; ++device) {
        const auto follows = [device](const auto& gesture) { return gesture->IsOnDevice(device); };
        if (Gesture_IsHeld(device) && std::ranges::none_of(Gestures, follows))
            Gesture_BeginTouch(device, now);
    }
}

} // namespace

CGesture::CGesture(int64_t now) : id(NextGestureId++), startTime(now), lastUpdateTime(now) {}

bool Gesture_IsHeld(int device) { return IO_ButtonDown(1, device); }

float Gesture_DistanceInches(double dx, double dy) {
    return std::hypot(float(dx) / Host_GetDpiX(), float(dy) / Host_GetDpiY());
}

void Gesture_Update() {
    if (!Wanted) Wanted = LayersEnabled && GameHasGestureEvents();
    if (!*Wanted) return;
    GestureEventQueue_Clear();
    const int64_t now = Timing_Time();
    TouchHistory_Update(now);
    for (size_t index = 0; index < Gestures.size(); ++index) { // the list grows meanwhile
        CGesture& gesture = *Gestures[index];
        gesture.Update(now);
        gesture.lastUpdateTime = now;
    }
    Gesture_DispatchEvents();
    std::erase_if(Gestures, [](const auto& gesture) { return gesture->finished; });
    BeginNewTouches(now);
    Gesture_DetectPinch(now);
    Gesture_DetectRotate(now);
}

void Gesture_Shutdown() {
    Gestures.clear();
    TouchHistory_Clear();
    GestureEventQueue_Clear();
    GestureSettings = {};
    NextGestureId = 0;
    Wanted.reset();
}

// --- events ------------------------------------------------------------------------------------------------

namespace {

struct GestureEvent {
    GestureEventType type;
    int32_t map;
    InstanceIds instances;
};
std::vector<GestureEvent> Events;

void Deliver(const GestureEvent& event) {
    const ScopedChange data(EventDataMap, event.map);
    const EventPass pass;
    for (int32_t id : event.instances) {
        CInstance* instance = CInstance_FindById(id);
        if (instance && pass.Reaches(*instance) && instance->object &&
            instance->object->HasEvent(EVENT_GESTURE, event.type))
            Instance_PerformEvent(instance, instance, EVENT_GESTURE, event.type);
    }
    pass.Perform(EVENT_GESTURE, GESTURE_GLOBAL + event.type);
}

} // namespace

void Gesture_CollectInstances(std::initializer_list<GestureEventType> types, HostPoint point,
                              InstanceIds& ids) {
    const GesturePlace::Pair place = GesturePlace(point, -1).room;
    for (GestureEventType type : types) {
        InstanceIds known = ids;
        std::ranges::sort(known);
        EventPass().ForEach(EVENT_GESTURE, type, [&](CInstance* instance) {
            if (Instance_CollidePoint(*instance, float(place.x), float(place.y), true) &&
                !std::ranges::binary_search(known, instance->id))
                ids.push_back(instance->id);
        });
    }
}

GesturePlace::GesturePlace(float x, float y, int view) : raw{x, y} {
    const HostPoint point = {Real_ToInt32(x), Real_ToInt32(y)};
    HostPoint inRoom = point;
    if (view >= 0)
        Window_ViewMouseToRoom(view, point.x, point.y, inRoom.x, inRoom.y);
    else
        Window_ToRoomViaViews(point.x, point.y, inRoom.x, inRoom.y);
    room = {double(inRoom.x), double(inRoom.y)};
    const GuiPoint inGui = GUI_TransformPoint(point);
    gui = {inGui.x, inGui.y};
}

GestureEventMap::GestureEventMap(const CGesture& gesture)
    : map(DsMap_CreateWithValues({{"gesture", gesture.id}})) {}

GestureEventMap& GestureEventMap::Add(const char* key, double number) {
    DsMap_AddReal(map, key, number);
    return *this;
}

void GestureEventMap::Add(const std::string& name, GesturePlace::Pair pair, const char* ending) {
    Add((name + "X" + ending).c_str(), pair.x);
    Add((name + "Y" + ending).c_str(), pair.y);
}

void GestureEventMap::Add(const std::string& name, const GesturePlace& place, const char* ending) {
    Add(name, place.room, ending);
    Add("raw" + name, place.raw, ending);
    Add("gui" + name, place.gui, ending);
}

void GestureEventMap::Post(GestureEventType type, const InstanceIds& instances) {
    ScopedLock lock(DsMutex);
    DsMaps.Get(map)->belongsToEvent = true;
    Events.push_back({type, map, instances});
}

void Gesture_DispatchEvents() { std::ranges::for_each(Events, Deliver); }

void GestureEventQueue_Clear() {
    ScopedLock lock(DsMutex);
    for (const GestureEvent& event : Events)
        if (const CDS_Map* map = DsMaps.Get(event.map); map && map->belongsToEvent) DsMaps.Take(event.map);
    Events.clear();
}

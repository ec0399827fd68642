#include "object/events.h"

#include "core/check.h"
#include "core/profiler_marks.h"
#include "core/scoped_change.h"
#include "host/os/process.h"
#include "object/room_change_request.h"
#include "object/time/timelines.h"
#include "object/upcalls.h"
#include "script/errors.h"
#include "script/scripts.h"
#include "value/scoped_value.h"

int32_t EventObject = -1;
int32_t EventTypeCurrent = 0;
int32_t EventNumber = 0;
int32_t EventDepth = 0;
bool RelativeFlag = false;
int32_t EventDataMap = -1;
int64_t EventPassCounter = 0;

namespace {

constexpr int DEEPEST_EVENT = 32;

class DepthScope {
  public:
    DepthScope() { ++EventDepth; }
    ~DepthScope() { --EventDepth; }
};

// The Clean Up events that are running, one within the other.
class CleanUpScope {
  public:
    explicit CleanUpScope(const CInstance* self) : self(self) { innermost = this; }
    ~CleanUpScope() { innermost = outer; }
    CleanUpScope(const CleanUpScope&) = delete;
    CleanUpScope& operator=(const CleanUpScope&) = delete;

    static bool IsOpenFor(const CInstance* self) {
        const CleanUpScope* scope = innermost;
        while (scope && scope->self != self)
            scope = scope->outer;
        return scope;
    }

  private:
    static inline const CleanUpScope* innermost = nullptr;

    const CInstance* const self;
    const CleanUpScope* const outer = innermost;
};

} // namespace

// --- what a request for a change of rooms holds back -------------------------------------------------------

bool Events_AreHeldBack() {
    if (RoomChangeRequest == ROOM_CHANGE_NONE) return false;
    return RoomChangeRequest < 0 || !Room_IsBeginningOrEnding();
}

// On the way to another room only what stays alive beyond it goes on, and only with events that must not get
// lost. Cleaning up is always due, with all that it performs on its own instance, unless it would hide an
// error.
bool Event_IsHeldBack(CInstance* self, int type) {
    constexpr uint32_t RUN_WHILE_LEAVING = 1u << EVENT_CREATE | 1u << EVENT_DESTROY | 1u << EVENT_ALARM |
                                           1u << EVENT_OTHER | 1u << EVENT_PRE_CREATE;
    if (type == EVENT_CLEAN_UP) return ErrorPending;
    if (!Events_AreHeldBack() || CleanUpScope::IsOpenFor(self)) return false;
    const CInstance* instance = Caller_AsInstance(self);
    const bool stays = CurrentInstances->persistent || (instance && instance->Has(INSTANCE_PERSISTENT));
    return !stays || type < 0 || type >= EVENT_TYPES || !(RUN_WHILE_LEAVING >> type & 1);
}

// --- one event on one instance -----------------------------------------------------------------------------

void ObjectEvent_Run(const ObjectEvent& event, CInstance* self, CInstance* other) {
    if (!event.code) return;
    CHECK_RULE(Host_IsMainThread(), "events run on the main thread");
    CHECK_RULE(!CheckScope<CInstanceIterator>::IsOpen(),
               "no game code runs while targets are being looked up");
    const ScopedChange relative(RelativeFlag, false);
    ScopedValue result;
    Code_RunChecked(self, other, event.code.get(), result);
}

void PerformEvent(CInstance* self, CInstance* other, int32_t objectIndex, int type, int subtype) {
    if (!CurrentInstances || Event_IsHeldBack(self, type)) return;
    if (type == EVENT_CLEAN_UP) {
        const CleanUpScope scope(self);
        return PerformEventDirect(self, other, objectIndex, type, subtype);
    }
    if (CInstance* instance = type == EVENT_CREATE ? Caller_AsInstance(self) : nullptr)
        instance->Set(INSTANCE_AWAITS_CREATE, false);
    PerformEventDirect(self, other, objectIndex, type, subtype);
}

void PerformEventDirect(CInstance* self, CInstance* other, int32_t objectIndex, int type, int subtype) {
    const CObject* object = Object_Get(objectIndex);
    const ObjectEvent* event = object ? object->GetEvent(type, subtype) : nullptr;
    if (!event) return;
    DepthScope depth;
    if (EventDepth > DEEPEST_EVENT) {
        Error_Raise(
            "PerformEvent recursion depth failure - check for infinite loops, check objects for parenting");
        return;
    }
    EventScope scope(event->owner, type, subtype);
    ObjectEvent_Run(*event, self, other);
}

void Instance_PerformEvent(CInstance* self, CInstance* other, int type, int subtype) {
    if (!self) return;
    try {
        PerformEvent(self, other, self->object_index, type, subtype);
    } catch (const WZZVLException& exception) {
        Exception_ReportUncaught(exception.Value());
    }
}

void PerformEventInherited(CInstance* self, CInstance* other) {
    if (const CObject* object = Object_Get(EventObject))
        PerformEvent(self, other, object->parentIndex, EventTypeCurrent, EventNumber);
}

void PerformTimelineMoment(CInstance* self, CInstance* other, int timeline, int moment) {
    if (Events_AreHeldBack()) return;
    const CTimeLine* running = TimeLine_Get(timeline);
    const CTimeLine::Moment* at = running ? running->GetMoment(moment) : nullptr;
    if (!at) return;
    EventScope scope(timeline, EVENT_TIMELINE, at->step);
    if (at->event) {
        ObjectEvent_Run(*at->event, self, other);
    } else if (at->script >= 0) {
        ScopedValue result;
        ArgumentList none{0, nullptr};
        Script_Perform(at->script, self, other, 0, result, none);
    }
}

// --- one event on many instances ---------------------------------------------------------------------------

void PerformEventAll(int type, int subtype) {
    if (Events_AreHeldBack() || !CurrentInstances) return;
    for (CInstance* instance : CurrentInstances->active)
        if (instance->IsAlive()) PerformEvent(instance, instance, instance->object_index, type, subtype);
}

void HandleAlarm() {
    ProfilerMark mark(PROFILER_ENGINE, PROFILE_HANDLE_ALARM);
    const EventPass pass;
    for (int number = 0; number < ALARM_COUNT; ++number) {
        pass.ForEach(EVENT_ALARM, number, [=](CInstance* instance) {
            int32_t& alarm = instance->alarm[number];
            if (alarm >= 0 && --alarm == 0) Instance_PerformEvent(instance, instance, EVENT_ALARM, number);
        });
    }
}

// --- who answers what --------------------------------------------------------------------------------------

namespace {

constexpr int LISTED_SUBTYPES = 256;

// The last number for which a type has lists, -1 for types without. Collisions have their own pairs.
constexpr int LAST_LISTED[EVENT_TYPES] = {
    0,   // create
    0,   // destroy
    12,  // alarm
    16,  // step
    -1,  // collision
    128, // keyboard
    128, // mouse
    128, // other
    77,  // draw
    128, // key press
    128, // key release
    -1,
    -1,  // clean up
    128, // gesture
    0,   // pre-create
};

std::vector<int32_t> ObjectEventLists[EVENT_TYPES][LISTED_SUBTYPES];

bool IsListed(int type, int subtype) {
    return type >= 0 && type < EVENT_TYPES && subtype >= 0 && subtype <= LAST_LISTED[type];
}

} // namespace

const std::vector<int32_t>& ObjectEventLists_Get(int type, int subtype) {
    static const std::vector<int32_t> none;
    return IsListed(type, subtype) ? ObjectEventLists[type][subtype] : none;
}

void ObjectEventLists_Build() {
    for (auto& type : ObjectEventLists)
        for (std::vector<int32_t>& objects : type)
            objects.clear();
    for (int32_t index = 0; index < ObjectCount; ++index) {
        const CObject* object = Object_Get(index);
        if (!object) continue;
        for (const auto& event : object->events) {
            const int type = static_cast<int>(event.key >> 32), subtype = static_cast<int32_t>(event.key);
            if (IsListed(type, subtype)) ObjectEventLists[type][subtype].push_back(index);
        }
    }
    CollisionEvents_Prepare();
    CreateColPairs();
}

void ObjectEventLists_Free() {
    for (auto& type : ObjectEventLists)
        for (std::vector<int32_t>& objects : type)
            objects = {};
    CollisionEvents_Free();
    FreeColPairs();
}

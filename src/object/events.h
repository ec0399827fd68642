// Events: how the engine runs a game's code. An event has a type and a number; the object of an instance
// answers it with code of its own or of an ancestor. Whoever wants an event to happen calls one of the
// routines here, never the code itself: they keep what event_type and its like tell, and hold events back
// while the game is on its way to another room.
#pragma once

#include <cstdint>
#include <vector>

#include "core/event_numbers.h"
#include "core/scoped_change.h"
#include "object/instance.h"
#include "object/objects.h"
#include "script/reports/running_part.h"

// --- what is running, as game code can read it ---
extern int32_t EventObject; // the object that defined the event; event_inherited climbs from there
extern int32_t EventTypeCurrent;
extern int32_t EventNumber;
extern int32_t EventDepth;   // events within events
extern bool RelativeFlag;    // argument_relative
extern int32_t EventDataMap; // the map behind event_data while an event brings one, else -1

// Sets the first three for a scope.
class EventScope {
  public:
    EventScope(int32_t object, int32_t type, int32_t number)
        : object(EventObject, object), type(EventTypeCurrent, type), number(EventNumber, number) {}

  private:
    const ScopedChange<int32_t> object, type, number;
};

// The same for code that belongs to no object but to a layer or a camera. Its owner's id stands in place of
// the object's, as game code expects; a report that took it for an object would accuse a stranger.
class PartScope {
  public:
    PartScope(const char* part, int32_t owner, int32_t type, int32_t number)
        : event(owner, type, number), part(part) {}

    static bool IsInnermost() { return depth == EventDepth; } // no event has begun inside

  private:
    static inline int32_t depth = -1;

    const EventScope event;
    const RunningPart part;
    const ScopedChange<int32_t> innermost{depth, EventDepth};
};

// --- what a request for a change of rooms holds back ---

bool Events_AreHeldBack();                        // not by a request for a room while one begins or ends
bool Event_IsHeldBack(CInstance* self, int type); // some are due all the same

// --- one event on one instance ---

// An event of any object, run with these as self and other. Leaves runtime errors to the caller. No event
// starts while an exception is on its way to a handler.
void PerformEvent(CInstance* self, CInstance* other, int32_t objectIndex, int type, int subtype);
// The same with no regard to rooms: asynchronous events come also while there is none.
void PerformEventDirect(CInstance* self, CInstance* other, int32_t objectIndex, int type, int subtype);
// The event of self's own object, as the engine asks for it: nobody above could deal with an error, so it is
// reported at once. Null does nothing.
void Instance_PerformEvent(CInstance* self, CInstance* other, int type, int subtype);
// What the parent of the running event's object does on the event. Compiled games call it for
// event_inherited.
void PerformEventInherited(CInstance* self, CInstance* other);
// The code of a timeline's moment.
void PerformTimelineMoment(CInstance* self, CInstance* other, int timeline, int moment);
void ObjectEvent_Run(const ObjectEvent& event, CInstance* self, CInstance* other);

// --- one event on many instances ---

// For every instance of the room, whatever its object.
void PerformEventAll(int type, int subtype);

// The objects that answer an event, in ascending order. Kept for the types and numbers that a frame walks.
const std::vector<int32_t>& ObjectEventLists_Get(int type, int subtype);
void ObjectEventLists_Build(); // after any change of events or parents
void ObjectEventLists_Free();

// Counts the passes over instances. An instance that is made during a pass waits for the next one.
extern int64_t EventPassCounter;

// One pass: every stage of a frame takes a new one. Several events can share a pass, as the alarms do.
class EventPass {
  public:
    EventPass() : number(EventPassCounter++) {}

    bool Reaches(const CInstance& instance) const {
        return instance.IsAlive() && instance.creationPass <= number;
    }

    // Calls `visit` with each instance that the pass reaches and whose object answers the event. Game code
    // may change anything meanwhile, the lists included.
    template<class Visit> void ForEach(int type, int subtype, Visit visit) const {
        const std::vector<int32_t>& objects = ObjectEventLists_Get(type, subtype);
        for (size_t position = 0; position < objects.size(); ++position) {
            const CObject* object = Object_Get(objects[position]);
            if (!object) continue;
            ObjectWalk walk(*object);
            while (CInstance* instance = walk.Next())
                if (Reaches(*instance)) visit(instance);
        }
    }
    // Runs the event, with each instance as self and other.
    void Perform(int type, int subtype) const {
        ForEach(type, subtype,
                [=](CInstance* instance) { Instance_PerformEvent(instance, instance, type, subtype); });
    }

  private:
    const int64_t number;
};

void HandleAlarm(); // the frame's alarm stage

// How asynchronous events reach the game's instances.
#include "network/upcalls.h"
#include "object/events.h"
#include "room/live_room.h"
#include "sequence/playback/sequence_events.h"

void Run_DispatchAsyncEvent(int kind) {
    constexpr int NEVER_USED = 65;
    if (kind < OTHER_ASYNC_FIRST || kind > OTHER_ASYNC_LAST || kind == NEVER_USED) return;
    SequenceInstances_PerformEvent(Room_Current(), EVENT_OTHER, kind);
    EventPass().ForEach(EVENT_OTHER, kind, [=](CInstance* instance) {
        PerformEventDirect(instance, instance, instance->object_index, EVENT_OTHER, kind);
    });
}

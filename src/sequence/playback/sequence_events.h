// How sequences reach game code: by the functions in their event members, by moments, and by messages, which
// go to every playing sequence and every instance that listens. What the heads pass is queued and delivered
// later in the same step; the collector knows nothing of the queues, so they are emptied before they are
// filled.
#pragma once

#include <cstdint>

class CRoom;
class CSequence;
class CSequenceInstance;
struct HeadTravel;

void SequenceInstance_PerformEvent(CSequenceInstance& instance, int type, int number);
// For all sequences of the room that neither rest nor have finished. They know the three step events, the
// asynchronous system event and the broadcast message; any other does nothing.
void SequenceInstances_PerformEvent(CRoom* room, int type, int number);

// The messages and moments of a step.
void Sequence_QueueEvents(CSequenceInstance& instance, const CSequence& sequence, const HeadTravel& travel);
void Sequence_QueueAnimationEnd(int32_t actor); // of an instance whose frames a sequence leads
void Sequence_DispatchMessageEvents();
void Sequence_RunMoments();
void Sequence_EndAnimations();
void Sequence_ClearQueuedEvents();

// The messages of sprites have a queue of their own.
void Sequence_DispatchSpriteEvents();
void Sequence_ClearSpriteEvents();

// How sequences reach game code: by the functions in their event members, by moments, and by messages, which
// go to every playing sequence and every instance that listens. What the heads pass is queued and delivered
// later in the same step; the collector knows nothing of the queues, so they are emptied before they are
// filled.
#pragma once

class CRoom;
class CSequence;
class CSequenceInstance;

void SequenceInstance_PerformEvent(CSequenceInstance& instance, int type, int number);
// For all sequences of the room that neither rest nor have finished. They know the three step events, the
// asynchronous system event and the broadcast message; any other does nothing.
void SequenceInstances_PerformEvent(CRoom* room, int type, int number);

// The messages and moments of the instance's last step, in which it was to move by `stride` frames.
void Sequence_QueueEvents(CSequenceInstance& instance, const CSequence& sequence, float stride);
void Sequence_DispatchMessageEvents();
void Sequence_RunMoments();
void Sequence_ClearQueuedEvents();

// The messages of sprites have a queue of their own.
void Sequence_DispatchSpriteEvents();
void Sequence_ClearSpriteEvents();

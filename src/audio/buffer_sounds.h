// Sounds that game code makes from the bytes of its buffers, which are played where they lie; and play
// queues, which play such chunks one after the other on one voice and tell of each that is done. A queue's
// voice is the one that has the queue's id as its sound, so it has none once that is taken for another.
#pragma once

#include <cstdint>

struct CAudioVoice;

// Formats are buffer_u8 and buffer_s16. Both answer -1 when they fail.
int32_t Audio_CreateBufferSound(int32_t buffer, int32_t format, int32_t rate, int32_t offset, int32_t length,
                                int32_t channelKind);
int32_t Audio_CreatePlayQueue(int32_t format, int32_t rate, int32_t channelKind);
bool Audio_FreeBufferSound(int32_t id);
bool Audio_FreePlayQueue(int32_t queueId);

// Answers the id of the queue's voice, or -1. Never starts it.
int32_t Audio_QueueSound(int32_t queueId, int32_t buffer, int32_t offset, int32_t length);

// Frees the chunks that the voice is done with, each with an event.
void Audio_ProcessQueueBuffers(const CAudioVoice& voice, bool shutdown);
void Audio_UpdatePlayQueues();

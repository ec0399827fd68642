// Microphones, for game code. What they hear arrives in byte buffers, with an event about ten times a second:
// one channel of 16 bits at 16,000 Hz. Failures answer -1 after a line in the log.
#pragma once

#include <cstdint>

// Looks for devices, which nothing else does: their numbers hold until it is called again.
int32_t Audio_GetRecorderCount();
int32_t Audio_GetRecorderInfo(int32_t device); // a new map
int32_t Audio_StartRecording(int32_t device);  // the recorder's id
int32_t Audio_StopRecording(int32_t recorder);

void Audio_UpdateRecorders();
void Audio_FreeRecorders();

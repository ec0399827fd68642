// Sound and the async events stand on one floor, so it is here that the one reaches the other.
#include "audio/upcalls.h"
#include "network/async_events.h"

void Run_PostAudioEvent(AudioEvent event, int map, int buffer) {
    constexpr int KINDS[] = {ASYNC_SAVE_LOAD, ASYNC_AUDIO_RECORDING, ASYNC_AUDIO_PLAYBACK, ASYNC_SYSTEM};
    AsyncEvent_PostWithBuffer(map, buffer, KINDS[static_cast<int>(event)]);
}

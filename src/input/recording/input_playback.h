// The recorder that game code runs: it keeps chosen parts of each frame's input together with the state of
// the random generator, and plays them again over the player's own input. What it refuses goes to the log and
// changes nothing.
#pragma once

#include <cstdint>

enum InputPlaybackFlags : int32_t {
    RECORD_MOUSE = 1,
    RECORD_ALL_DEVICES = 2,
    RECORD_KEYBOARD = 4,
};

void InputPlayback_Record(int32_t flags);
void InputPlayback_Save(const char* fileName); // ends the recording
void InputPlayback_Play(const char* fileName); // game code is told when it is over

void InputPlayback_Update(); // in the input step: records or plays one frame
void InputPlayback_Shutdown();

// Sound as the runner sees it: its start, its step in every frame, and its end. Everything in this folder
// belongs to the main thread; only `mixer` and `streams` have threads of their own.
#pragma once

#include <cstdint>

extern bool AudioSwitchedOff; // by the command line
extern bool AudioEnabled;     // the game wants sound and may have it; false outside of a game

void Audio_Init(bool switchedOff, bool wantedByGame); // after the data file has been read
void Audio_Prepare();                                 // makes the sounds of the data file playable
void Audio_PostSystemStatus();                        // with or without sound
void Audio_Tick();
void Audio_PollStreams(); // between the frame's stages, for streams that have got no thread

// Ends all threads and forgets everything. Before the data file and the byte buffers go, as sounds play from
// them in place.
void Audio_Shutdown();

// Both take the mixer's pending error, log it if there is one, and answer it. The second takes a format with
// one number.
int32_t Audio_CheckError(const char* label);
int32_t Audio_LogError(const char* format);

// What the audio folder expects of the floors above it, and of its own.
#pragma once

#include <cstdint>

// --- runner, which hands it on to the async events of `network`

enum class AudioEvent { groupLoaded, recording, playback, systemStatus };
// The event takes over the map, and the buffer unless that is -1.
void Run_PostAudioEvent(AudioEvent event, int map, int buffer = -1);

// --- debug: the overlay

extern uint32_t DebugOverlayFlags; // what the overlay shows
extern float DebugText_LineHeight;
int32_t DebugText_Width(const char* text, int32_t mostCharacters);
int32_t DebugText_PrintfOutlined(int32_t x, int32_t y, uint32_t outlineColour, uint32_t colour,
                                 const char* format, ...) __attribute__((format(printf, 5, 6)));
void DebugDraw_Rect(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t colour);

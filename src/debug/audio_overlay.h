// Two tables for the developer, drawn over the game: the mixer's sources, and one sync group. The debug
// overlay draws each of them while its bit is set in the overlay's flags.
#pragma once

#include <cstdint>

// Both take the place of whatever the overlay has shown.
void Audio_SetDebug(int32_t on);
void Audio_SyncGroupDebug(int32_t group); // -1: off

void Audio_DrawDebug();
void Audio_SyncGroupDebugDraw();

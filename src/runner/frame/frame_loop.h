// One frame after the other: wait for its moment, read the input, step, draw, show, and act on what the game
// has asked for. Everything runs on the main thread and, except for the waiting, under g_pBufferMutex.
#pragma once

#include <cstdint>

extern bool GameRunning;      // from the first room to the end of the game
extern int64_t Run_StepDelta; // microseconds between the beginnings of the last two steps
extern bool Run_IsPaused;     // for the one step after the player has turned to another program

void Run_Start(); // enters the first room
int Run_Frame();  // answers how many frames a second the game wants
void Run_EndGame();

// --- the parts of a frame ---
void DoAStep();
void Run_Step();
void Run_Draw();
bool Run_HandleRoomChange(); // true when the game has ended

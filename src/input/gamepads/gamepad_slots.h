// The slots by which game code knows the pads, and the devices that fill them. Slots 0 to 3 take the pads
// that the host knows, in one fixed layout; slots 4 to 11 take all others, raw or through a mapping. Whoever
// asks a pad turns the codes of game code into its indices first, with Gamepad_MapButton and Gamepad_MapAxis.
#pragma once

#include "input/gamepads/gamepad.h"

extern bool RawGamepadsOff; // by the command line: there are only the first four slots

void Gamepad_Init(bool gameReadsStandardPads); // as the game's header says
void Gamepad_Shutdown();
void Gamepad_Rescan();          // when a device came or went
void Gamepad_Update();          // in the input step
void Gamepad_RepostConnected(); // a restarted game learns of the pads that are there already

bool Gamepad_IsSupported();
void Gamepad_WarnIfUnsupported(); // once

int Gamepad_Count();
CGamepad* Gamepad_Get(int slot); // null when there is no such slot

// The standard codes. Smaller numbers are indices already.
constexpr int GAMEPAD_FIRST_BUTTON = 32769, GAMEPAD_BUTTONS = 16;
constexpr int GAMEPAD_FIRST_AXIS = 32785, GAMEPAD_AXES = 4;
int Gamepad_MapButton(int slot, int code);
int Gamepad_MapAxis(int slot, int code);

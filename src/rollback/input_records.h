// What players send each other instead of the game's state: for each frame a few bytes, in which the keys,
// buttons, axes and mouse positions that the game has named follow each other bit by bit. Every machine packs
// and unpacks them by the same definition, and game code reads them only from here, its own player's too.
#pragma once

#include <cstdint>
#include <span>

#include "value/rvalue.h"

// --- the definition. Each variable of the struct is a label with a constant, or with an array of them ---
void RollbackInput_Define(const WZObjectBase& labels);
// In a sync test these are read from this machine's devices in place of the player's record.
void RollbackInput_DefineMock(int player, const WZObjectBase& labels);
void RollbackInput_SetDefaults(); // unless the game has defined something
void RollbackInput_ForgetDefinition();
int RollbackInput_Size(); // of one player's record, in bytes

// --- the records. Those of all players lie one after the other ---
// By what is defined now: these stay readable while the game defines its next session.
void RollbackInput_Allocate(int playerCount);
void RollbackInput_Clear();
std::span<const uint8_t> RollbackInput_ReadLocal(); // good until the next call
std::span<uint8_t> RollbackInput_FrameInputs();     // for the session to fill
void RollbackInput_ShiftFrames();                   // game code sees them from now on
// Of the frame that was played last. They belong to a saved state: presses and releases are told against
// them.
std::span<uint8_t> RollbackInput_LastInputs();

// A new struct with a number for each label, and label_pressed and label_released for keys and buttons.
WZObjectBase* RollbackInput_GetPlayer(int player, bool syncTest);

// What a saved game holds, in this order: the header with the game's own state, the globals, the cameras, the
// live rooms, the virtual keys, the names of variables that have no fixed ids, and the arrangement of each
// room. It holds no structs, methods, data structures, buffers, time sources or state of the random
// generator.
#pragma once

#include <cstdint>
#include <span>

class SaveWriter;

void GameSave_Write(SaveWriter& writer);
// Takes the place of the running game, and so must not be called from game code. All is read before anything
// is changed: false, with a line in the log and the game untouched, when the save is not sound.
bool GameSave_Load(std::span<const uint8_t> bytes);

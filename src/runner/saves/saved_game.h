// What a saved game holds, in this order: the header with the game's own state, the globals, the cameras, the
// live rooms, the virtual keys, the names of the variables, the arrangement of each room, the references to
// instances, and which numbers are used up. It holds no structs, methods, data structures, buffers, time
// sources or state of the random generator. What stands behind the virtual keys is the engine's own, and
// saves from before it grew are still read (SaveReader::Added).
#pragma once

#include <cstdint>
#include <span>

class SaveWriter;

void GameSave_Write(SaveWriter& writer);
// Takes the place of the running game, and so must not be called from game code. All is read before anything
// is changed: false, with a line in the log and the game untouched, when the save is not sound. A room that
// was saved while it began gets the rest of its first events at once.
bool GameSave_Load(std::span<const uint8_t> bytes);

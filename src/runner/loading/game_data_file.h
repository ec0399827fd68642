// The game's data file: a row of chunks, each with a reader of its own. Two passes walk it in file order. The
// first takes what everything else needs (header, texts, code, variables) and registers the built-in
// functions; the second hands every chunk to the folder that knows what to do with it. The file stays in
// memory for the whole run, and resources point into it.
//
// A reader has the form
//     bool Sprite_Load(ByteReader chunk, const ByteReader& file);
// where `chunk` stands at the chunk's contents and `file` sees all of the file, with the same offsets. It
// answers false when the game cannot run without what it failed to read; damaged data may leave as
// DamagedData.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// First pass. False when this is no whole data file.
bool Code_Load(uint8_t* image, size_t size);
// Second pass. False when the game cannot start.
bool LoadGameChunks(uint8_t* image, size_t size);
// In place of the second pass, for whoever looks at a game's code and does not play it.
bool LoadCodeChunks(uint8_t* image, size_t size);
// Why the last of them failed, for the player; empty when the log has said it.
extern std::string GameDataFault;

// Whole files, at the places where a game may keep them. A file that is written is either there completely or
// not at all: when the disk is full, the old one stays.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// --- by name, as game code gives it ---

// Into the save area, replacing the file; missing folders are made. False, with the old file intact and a
// message on the console, when that fails.
bool LoadSave_WriteFile(const char* name, const void* data, size_t length);
// The same without waiting for the disk, which can take as long as several frames. A crash of this program
// takes nothing, but one of the whole system may take what was written moments before. For what can be made
// again.
bool LoadSave_WriteQuickly(const char* name, const void* data, size_t length);
bool LoadSave_DeleteFile(const char* name); // from the save area only

// From the save area, and from wherever games may read. Nothing when there is no such file.
std::optional<std::vector<uint8_t>> LoadSave_ReadSaveFile(const char* name);
std::optional<std::vector<uint8_t>> LoadSave_ReadFile(const char* name);
bool LoadSave_SaveFileExists(const char* name);
bool LoadSave_FileExists(const char* name);

// The path of the file that a game means when it reads: the one it has written, else the one that came with
// it. Empty when there is neither.
std::string LoadSave_FindFile(const char* name);

// --- by path, which is taken as it is ---

std::optional<std::vector<uint8_t>> LoadSave_ReadWholeFile(const std::string& path);
bool LoadSave_CanOpen(const std::string& path);

// Whether a file is one that a save writes into before it takes its real name. Games are not told of them.
bool LoadSave_IsUnfinished(const std::string& fileName);

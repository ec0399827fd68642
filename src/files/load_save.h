// Whole files, at the places where a game may keep them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

// Into the save area, replacing the file. False, with the old file intact, when that fails.
bool LoadSave_WriteFile(const char* name, const void* data, size_t length);

// From the save area, and from wherever games may read. Nothing when there is no such file.
std::optional<std::vector<uint8_t>> LoadSave_ReadSaveFile(const char* name);
std::optional<std::vector<uint8_t>> LoadSave_ReadFile(const char* name);

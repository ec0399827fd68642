// Whole files, at the places where a game may keep them.
#pragma once

#include <cstddef>

// Into the save area, replacing the file. False, with the old file intact, when that fails.
bool LoadSave_WriteFile(const char* name, const void* data, size_t length);

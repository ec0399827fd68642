// Reads the header of the data file: first of all, before any function is registered or any resource loaded.
// What it says stands in core/game_format.h and stays as it is for the whole run.
#pragma once

#include "core/game_format.h"

class ByteReader;

extern bool Runner_InAWindow; // "-inawindow" wins over the header

// Fills what core/game_format.h has of the header. A damaged header leaves as DamagedData.
void Header_Read(ByteReader chunk, const ByteReader& file);

// Reads the header of the data file: first of all, before any function is registered or any resource loaded.
// What it says stands in core/game_format.h and stays as it is for the whole run.
#pragma once

#include <cstdint>

#include "core/game_format.h"

class ByteReader;

// Bits of the header's info flags.
enum HeaderFlags : uint32_t {
    HEADER_FULL_SCREEN = 0x1, // graphics/device/device.h has the others that the display reads
    HEADER_SHOW_CURSOR = 0x20,
    HEADER_STORE = 0x1000,             // sold through a store that checks the program
    HEADER_ROAMING_SAVE_AREA = 0x2000, // saved games follow the player to other machines
    HEADER_BUILT_IN_SPLASH = 0x10000,
};

extern bool Runner_InAWindow; // "-inawindow" wins over the header

// Fills what core/game_format.h has of the header. A damaged header leaves as DamagedData.
void Header_Read(ByteReader chunk, const ByteReader& file);
// The project's name becomes a folder in the player's home, and must not lead out of it.
bool Header_CanNameFolder();

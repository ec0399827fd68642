// What the header of the data file says about the game. It is read first, before any function is registered
// or any resource loaded, and stays as it is for the whole run.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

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

struct GameHeader {
    int bytecodeVersion = 0;
    std::string configuration = "Default";
    std::string projectName; // the folder of the save area
    std::string displayName = "Made with Zorvane";
    int lastInstanceId = 0; // the next instance takes the one after it
    int nextTileId = 0;
    int gameId = 0;
    uint32_t gameIdWords[4] = {};
    int windowWidth = 0; // 0 where the header has none
    int windowHeight = 0;
    uint32_t infoFlags = 0;
    bool fromStore = false; // or started as if
    std::vector<int> roomOrder;
    float frameRate = 0; // 0: the game's rooms have speeds of their own
};
extern GameHeader Header;

extern bool GameHeader_DebuggerDisabled; // debug events and the profiler are off
extern uint64_t g_HeaderFeatureMask;

extern bool Runner_InAWindow; // "-inawindow" wins over the header

// Fills all of the above. A damaged header leaves as DamagedData.
void Header_Read(ByteReader chunk, const ByteReader& file);
// The project's name becomes a folder in the player's home, and must not lead out of it.
bool Header_CanNameFolder();
GameWindowHeader Runner_GetWindowHeader();

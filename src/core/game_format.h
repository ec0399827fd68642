// What the game's data file says about the game itself, for code on every floor. The runner fills it in.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Newer games have rooms made of layers, cameras, and a speed of their own for the whole game. Set from the
// data file's header, before anything else of it is read.
extern bool LayersEnabled;

enum HeaderFlag : uint32_t { // bits of the header's info flags
    HEADER_FULL_SCREEN = 0x1,
    HEADER_VSYNC = 0x2,
    HEADER_INTERPOLATE = 0x8,
    HEADER_KEEP_ASPECT = 0x10,
    HEADER_SHOW_CURSOR = 0x20,
    HEADER_RESIZABLE = 0x40,
    HEADER_BUILD_MODE_1 = 0x200, // with the next one: build mode 4
    HEADER_BUILD_MODE_2 = 0x400,
    HEADER_BUILD_MODE_3 = 0x800,
    HEADER_STORE = 0x1000,             // sold through a store that checks the program
    HEADER_ROAMING_SAVE_AREA = 0x2000, // saved games follow the player to other machines
    HEADER_NO_CAPTION = 0x4000,
    HEADER_BUILT_IN_SPLASH = 0x10000,
};

// What the header of the data file says, see runner/loading/game_header.h.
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
extern uint64_t g_HeaderFeatureMask;     // all bits where the header has none

// What the game's header says of its window. The build mode is 1 to 4, 2 where the header has none.
struct GameWindowHeader {
    int width = 640, height = 480;
    uint32_t flags = 0;
    int buildMode = 2;
};
GameWindowHeader Header_GetWindow();

extern bool GameOptions_ShowCursor; // one of the developer's choices, see runner/loading/game_options.h

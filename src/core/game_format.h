// What the game's data file says about the kind of game, for code on every floor.
#pragma once

#include <cstdint>

// Newer games have rooms made of layers, cameras, and a speed of their own for the whole game. Set from the
// data file's header, before anything else of it is read.
extern bool LayersEnabled;

// What the game's header says of its window. The build mode is 1 to 4, 2 where the header has none.
struct GameWindowHeader {
    int width = 640, height = 480;
    uint32_t flags = 0;
    int buildMode = 2;
};

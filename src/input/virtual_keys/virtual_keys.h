// Rectangles of the GUI that act as keys while they are touched; on a desktop, while the left mouse button is
// held in them. Game code knows one by a handle, which is its place in the table plus 1. They stay through
// room changes and are part of a saved game.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "host/desktop/window.h"

class SaveReader;
class SaveWriter;

struct VirtualKey {
    enum Flags : int16_t { IN_USE = 1, VISIBLE = 2 };

    int16_t flags = 0;
    int32_t x = 0, y = 0, right = 0, bottom = 0; // the last two lie outside
    int32_t width = 0, height = 0;
    int32_t carried[2] = {}; // from one saved game to the next
    int32_t key = 0;
    int32_t button = 0; // of the mouse, where the key is 0
};
using VirtualKeyTable = std::array<VirtualKey, 128>;
extern VirtualKeyTable VirtualKeys;

// Answers the handle, -1 when all are taken.
int VirtualKeys_Add(int32_t x, int32_t y, int32_t width, int32_t height, int32_t key);
void VirtualKeys_Update(std::optional<HostPoint> touch); // in the window
void VirtualKeys_Draw();
void VirtualKeys_ResetPressed(); // when a room ends
void VirtualKeys_FreeAll();

void VirtualKeys_Save(SaveWriter& writer);
VirtualKeyTable VirtualKeys_Load(SaveReader& reader);

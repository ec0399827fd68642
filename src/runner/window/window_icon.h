// The picture that the desktop shows for the game's window: two bats and a ball, on a dark field.
#pragma once

#include <array>
#include <cstdint>

struct WindowIcon {
    static constexpr int SIZE = 64;
    std::array<uint32_t, SIZE * SIZE> pixels{}; // 0xAABBGGRR
};
WindowIcon WindowIcon_Paint();

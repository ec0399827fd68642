#include "runner/window/window_icon.h"

#include <algorithm>

namespace {

constexpr uint32_t CLEAR = 0, FIELD = 0xFF402A1E, FIGURE = 0xFFFFFFFF;

uint32_t ColourAt(int x, int y) {
    constexpr int LAST = WindowIcon::SIZE - 1, CORNER = 6;
    const int fromSide = std::min(x, LAST - x), fromTop = std::min(y, LAST - y);
    if (fromSide + fromTop < CORNER) return CLEAR;
    const bool leftBat = x >= 10 && x < 17 && y >= 12 && y < 36;
    const bool rightBat = x >= 47 && x < 54 && y >= 28 && y < 52;
    const int ballX = x - 34, ballY = y - 28;
    const bool ball = ballX * ballX + ballY * ballY <= 5 * 5;
    return leftBat || rightBat || ball ? FIGURE : FIELD;
}

} // namespace

WindowIcon WindowIcon_Paint() {
    WindowIcon icon;
    for (int y = 0; y < WindowIcon::SIZE; ++y)
        for (int x = 0; x < WindowIcon::SIZE; ++x)
            icon.pixels[y * WindowIcon::SIZE + x] = ColourAt(x, y);
    return icon;
}

// Drawing without a game: a device, and a picture to draw into.
#pragma once

#include <memory>

#include "graphics/device/device.h"
#include "graphics/drawing/primitives.h"

inline void StartDisplay(std::unique_ptr<GpuDevice> device, HostWindow* window, int width, int height,
                         uint32_t flags) {
    GameDisplay = {};
    GameDisplay.firstPresent = false;
    GameDisplay.backBufferSize = GameDisplay.gameSize = {width, height};
    GamePacing = {};
    GamePacing.method = FrameTiming::sleep;
    GR_UseDevice(std::move(device));
    GR_Draw_InitCircleTable();
    GR_D3D_Setup(window, width, height, flags);
}

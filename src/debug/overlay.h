// What a developer can have drawn over the game: bars that show how the frame's time was spent, the frame
// rate, the sound's tables, and a title with a menu that a pattern of clicks opens. The display begins and
// draws it with every frame; core/profiler_marks.h marks the stages.
#pragma once

#include <cstdint>

// What it shows.
enum OverlayFlag : uint32_t {
    OVERLAY_TITLE = 1,
    OVERLAY_BARS = 2,
    OVERLAY_MENU = 8,
    OVERLAY_AUDIO = 16, // see audio_overlay.h
    OVERLAY_SYNC_GROUP = 32,
};
extern uint32_t DebugOverlayFlags;

// If frames took no more time than the work of the last one that was drawn. Also known while nothing is
// shown.
float DebugOverlay_FramesPerSecond();

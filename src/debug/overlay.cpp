#include "debug/overlay.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>
#include <vector>

#include "core/profiler_marks.h"
#include "core/time/timing.h"
#include "debug/audio_overlay.h"
#include "debug/debug_text.h"
#include "debug/debugger.h"
#include "debug/upcalls.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/upcalls.h"
#include "graphics/window/window_services.h"
#include "input/input_state.h"
#include "object/objects.h"
#include "room/live_room.h"
#include "value/conversions.h"

uint32_t DebugOverlayFlags = 0;

namespace {

constexpr uint32_t BLACK = 0xFF000000, WHITE = 0xFFFFFFFF;

struct DebugOverlaySection {
    int64_t start, end;
    uint32_t colour;
};

struct OverlayState {
    bool started = false;
    bool timesSections = false; // a game with much text would pay for the clock, and see nothing of it
    std::vector<DebugOverlaySection> sections; // the first is the whole frame
    std::vector<size_t> open;
    int ignored = 0; // open sections for which there was no room
    float framesPerSecond = 0;
    size_t taps = 0; // of the pattern that is being clicked
} State;

void OpenSection(uint32_t colour) {
    const int64_t now = Timing_Time();
    State.open.push_back(State.sections.size());
    State.sections.push_back({now, now, colour});
}

void CloseSection() {
    State.sections[State.open.back()].end = Timing_Time();
    State.open.pop_back();
}

} // namespace

// --- timing ------------------------------------------------------------------------------------------------

void DebugOverlay_Init() { State = {}; }
void DebugOverlay_Hook() { DebugText_FreeFont(); }
float DebugOverlay_FramesPerSecond() { return State.framesPerSecond; }

void DebugOverlay_StartFrame() {
    constexpr uint32_t TOTAL = 0xFF000080;
    State.started = true;
    State.timesSections = DebugOverlayFlags & OVERLAY_BARS;
    State.sections.clear();
    State.open.clear();
    State.ignored = 0;
    GR_FrameCounters = {};
    OpenSection(TOTAL);
}

void DebugOverlay_BeginSection(uint32_t colour, const char*) {
    constexpr size_t MOST_SECTIONS = 1024;
    if (!State.started) DebugOverlay_StartFrame();
    if (State.timesSections && State.sections.size() < MOST_SECTIONS)
        OpenSection(colour);
    else
        ++State.ignored;
}

void DebugOverlay_EndSection() {
    if (State.ignored > 0)
        --State.ignored;
    else if (State.open.size() > 1)
        CloseSection();
}

// --- clicks ------------------------------------------------------------------------------------------------

namespace {

// Cells of the picture, which has ten across and ten down.
struct Tap {
    int x, y, tolerance;
};
constexpr Tap TOP_LEFT{0, 0, 1}, TOP_RIGHT{9, 0, 1}, BOTTOM_LEFT{0, 9, 1}, BOTTOM_RIGHT{9, 9, 1},
    MIDDLE{5, 5, 2};
constexpr Tap TITLE_TAPS[] = {TOP_LEFT, TOP_RIGHT, BOTTOM_RIGHT, BOTTOM_LEFT, TOP_LEFT, BOTTOM_RIGHT, MIDDLE};
constexpr Tap MENU_TAPS[] = {TOP_LEFT,    TOP_LEFT,    MIDDLE,       MIDDLE,
                             BOTTOM_LEFT, BOTTOM_LEFT, BOTTOM_RIGHT, BOTTOM_RIGHT};

constexpr int CLOSE_FROM_RIGHT = 80, CLOSE_TOP = 80;
constexpr int MENU_LEFT = 10, MENU_BARS_TOP = 10, MENU_AUDIO_TOP = 30;

HostPoint FindPointer() {
    const HostSize window = GameDisplay.windowSize;
    float width = float(window.width), height = float(window.height);
    if (const CRoom* room = Room_Current()) {
        const RoomView& view = room->views[0];
        const bool throughView = room->view_enabled && view.view_visible;
        width = throughView ? view.view_wview : float(room->room_width);
        height = throughView ? view.view_hview : float(room->room_height);
    }
    return {Real_ToInt32(double(width) * Window_MouseGetX() / window.width),
            Real_ToInt32(double(height) * Window_MouseGetY() / window.height)};
}

// True with the last tap of the pattern.
bool DebugOverlay_DetectGesture(HostPoint pointer, std::span<const Tap> pattern) {
    constexpr int CELLS = 10;
    const int x = Real_ToInt32(double(pointer.x) * CELLS / Window_GetGameWidth());
    const int y = Real_ToInt32(double(pointer.y) * CELLS / Window_GetGameHeight());
    if (x < 0 || x >= CELLS || y < 0 || y >= CELLS) return false;
    const Tap& tap = pattern[State.taps];
    const bool hits = std::abs(x - tap.x) <= tap.tolerance && std::abs(y - tap.y) <= tap.tolerance;
    State.taps = hits ? (State.taps + 1) % pattern.size() : 0;
    return hits && State.taps == 0;
}

bool IsOnWord(HostPoint pointer, int left, int top) {
    constexpr int WIDTH = 64, HEIGHT = 16;
    return pointer.x > left && pointer.x < left + WIDTH && pointer.y > top && pointer.y < top + HEIGHT;
}

void TakeClick(HostPoint pointer) {
    // Game code can take the title away in the middle of the menu's pattern, which is the longer one.
    static bool titleWasShown = false;
    const bool titleIsShown = DebugOverlayFlags & OVERLAY_TITLE;
    if (std::exchange(titleWasShown, titleIsShown) != titleIsShown) State.taps = 0;

    if (!titleIsShown) {
        if (DebugOverlay_DetectGesture(pointer, TITLE_TAPS)) DebugOverlayFlags |= OVERLAY_TITLE;
    } else if (IsOnWord(pointer, Window_GetGameWidth() - CLOSE_FROM_RIGHT, CLOSE_TOP)) {
        DebugOverlayFlags &= ~(OVERLAY_TITLE | OVERLAY_MENU);
    } else if (!(DebugOverlayFlags & OVERLAY_MENU)) {
        if (DebugOverlay_DetectGesture(pointer, MENU_TAPS)) DebugOverlayFlags |= OVERLAY_MENU;
    } else if (IsOnWord(pointer, MENU_LEFT, MENU_BARS_TOP)) {
        DebugOverlayFlags ^= OVERLAY_BARS;
    } else if (IsOnWord(pointer, MENU_LEFT, MENU_AUDIO_TOP)) {
        DebugOverlayFlags ^= OVERLAY_AUDIO;
    }
}

// --- drawing -----------------------------------------------------------------------------------------------

void DrawVertices(int kind, std::initializer_list<ColourVertex> vertices) {
    void* room = VertexBuilder_Alloc(kind, nullptr, FORMAT_COLOUR, static_cast<int>(vertices.size()));
    std::ranges::copy(vertices, static_cast<ColourVertex*>(room));
}

void DebugOverlay_DrawBars() {
    constexpr float BUDGET = 66666.664f; // the whole width: a fifteenth of a second
    constexpr float TOP = 10, BOTTOM = 20, MARK_TOP = 8, BAR_DEPTH = 0.5f, MARK_DEPTH = 0.4f;
    if (DebuggerPause) return;
    const int width = Window_GetGameWidth();
    const auto placeOf = [&](int64_t time) { return float(time - State.sections[0].start) / BUDGET * width; };
    for (const auto& [start, end, colour] : State.sections) {
        const ColourVertex topLeft{placeOf(start), TOP, BAR_DEPTH, colour};
        const ColourVertex bottomRight{placeOf(end), BOTTOM, BAR_DEPTH, colour};
        DrawVertices(TRIANGLE_LIST, {topLeft,
                                     {bottomRight.x, TOP, BAR_DEPTH, colour},
                                     bottomRight,
                                     bottomRight,
                                     {topLeft.x, BOTTOM, BAR_DEPTH, colour},
                                     topLeft});
    }
    for (int quarter = 0; quarter <= 4; ++quarter) {
        const auto x = float(quarter * (width / 4));
        DrawVertices(LINE_LIST, {{x, MARK_TOP, MARK_DEPTH, WHITE}, {x, BOTTOM, MARK_DEPTH, WHITE}});
    }
}

void DebugOverlay_DrawTitle() {
    constexpr uint32_t SHADE = 0xC0000000;
    const int width = Window_GetGameWidth();
    const RunnerVersions versions = Runner_GetVersions();
    DebugDraw_Rect(0, 0, width, 100, SHADE);
    DebugText_PrintfCentred(40, width, WHITE, "Wuzu Games Runner v%d.%d(%d)[%s]%c", versions.major,
                            versions.minor, versions.build, versions.release, VersionMarker ? '*' : ' ');
    if (versions.gameName)
        DebugText_PrintfCentred(54, width, WHITE, "Game : %s v%d.%d", versions.gameName, versions.gameMajor,
                                versions.gameMinor);
    DebugText_Printf(width - CLOSE_FROM_RIGHT, CLOSE_TOP, WHITE, "CLOSE");
    if (!(DebugOverlayFlags & OVERLAY_MENU)) return;
    const auto stateOf = [](uint32_t flag) { return DebugOverlayFlags & flag ? "ON" : "OFF"; };
    DebugText_Printf(MENU_LEFT, MENU_BARS_TOP, WHITE, "FPS : %s", stateOf(OVERLAY_BARS));
    DebugText_Printf(MENU_LEFT, MENU_AUDIO_TOP, WHITE, "AUDIO : %s", stateOf(OVERLAY_AUDIO));
}

void DrawWhatIsShown() {
    VertexBuilder_Flush();
    const FrameCounters game = GR_FrameCounters; // without the overlay's own work
    const GpuRect viewport = CurrentViewport;
    GR_PushOverlayState();
    GR_SetViewport(0, 0, GameDisplay.windowSize.width, GameDisplay.windowSize.height);
    if (DebugOverlayFlags & OVERLAY_BARS) {
        DebugOverlay_DrawBars();
        DebugText_PrintfOutlined(0, 0, BLACK, WHITE, "%dfps\t\t(%d)(%d)", int(State.framesPerSecond),
                                 game.textureSwitches, game.drawCalls);
    }
    if (DebugOverlayFlags & OVERLAY_TITLE) DebugOverlay_DrawTitle();
    if (DebugOverlayFlags & OVERLAY_AUDIO) Audio_DrawDebug();
    if (DebugOverlayFlags & OVERLAY_SYNC_GROUP) Audio_SyncGroupDebugDraw();
    VertexBuilder_Flush();
    GR_PopOverlayState();
    GR_SetViewport(viewport.x, viewport.y, viewport.width, viewport.height);
}

} // namespace

void DebugOverlay_Draw() {
    if (!State.started) DebugOverlay_StartFrame();
    while (!State.open.empty())
        CloseSection();
    if (IO_ButtonReleased(1, 0)) TakeClick(FindPointer());
    if (DebugOverlayFlags != 0) DrawWhatIsShown();
    const DebugOverlaySection& total = State.sections[0];
    State.framesPerSecond = 1e6f / float(std::max<int64_t>(total.end - total.start, 1));
    State.started = false;
}

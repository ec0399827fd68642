// The frame from its beginning to the moment the player sees it.
#include <algorithm>
#include <array>

#include "core/consoles.h"
#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "core/time/timing.h"
#include "graphics/device/device.h"
#include "graphics/device/device_errors.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/upcalls.h"
#include "host/desktop/events.h"
#include "host/upcalls.h"

namespace {

// How long the last waits for the screen took. When too many of them were late, waiting is of no use.
class WaitHistory {
  public:
    void Clear() { *this = {}; }
    // False once there are too many.
    bool Add(int64_t duration, double period) {
        double late = 1.1 * period;
        size_t next = (head + 1) % waits.size();
        if (next == tail) {
            if (double(waits[tail]) > late) --lateCount;
            tail = (tail + 1) % waits.size();
        }
        waits[head] = duration;
        if (double(duration) > late) ++lateCount;
        head = next;
        return lateCount < 10;
    }

  private:
    std::array<int64_t, 60> waits{};
    size_t head = 0, tail = 0;
    int lateCount = 0;
};
WaitHistory waitHistory;

constexpr HostPoint UNKNOWN = {-1, -1};
HostPoint monitor = UNKNOWN; // where the screen begins that the window was last on

void FallBackToSleeping(const char* message) {
    OutputConsole.Output("%s", message);
    GamePacing.sleepFallback = true;
    waitHistory.Clear();
}

// The frame loop sees to it then.
bool PacesBySleeping() { return GamePacing.method == FrameTiming::sleep || GamePacing.sleepFallback; }

} // namespace

// --- begin and end ----------------------------------------------------------------------------------------

bool Start_Frame() {
    if (!GR_HasDevice()) return false;
    ProfilerMark mark(PROFILER_ENGINE, PROFILE_START_FRAME);
    if (!GameDisplay.frameOpen) {
        GR_D3D_UnbindAllTextures();
        GR_D3D_SetRenderTarget(0, GR_D3D_GetDisplayTarget());
        GameDisplay.frameOpen = true;
        DebugOverlay_StartFrame();
    }
    return true;
}

bool End_Frame(bool present) {
    if (!GR_HasDevice()) return false;
    ProfilerMark mark(PROFILER_ENGINE, PROFILE_END_FRAME);
    if (GameDisplay.frameOpen) {
        DebugOverlay_Draw();
        VertexBuilder_Flush();
        VertexBuilder_EndFrame();
        GameDisplay.frameOpen = false;
    }
    if (present)
        GR_Present();
    else if (!PacesBySleeping())
        GR_WaitForVsync();
    return true;
}

// --- showing the picture ----------------------------------------------------------------------------------

namespace {

void ShowWindowFirst() {
    if (!GameDisplay.firstPresent) return;
    GameDisplay.firstPresent = false;
    Host_ShowWindow(GameDisplay.window);
    // A window manager needs a few turns to put its frame around the window.
    int turns = GameDisplay.flags & HEADER_NO_CAPTION ? 1 : 10;
    for (int i = 0; i < turns; ++i)
        Runner_ProcessMessages();
    // A place means that of the picture, but as long as there was no frame, its corner has gone there.
    if (GameDisplay.placeAsked) Host_SetWindowPosition(GameDisplay.window, *GameDisplay.placeAsked);
}

void CopyToBackBuffer() {
    VertexBuilder_Flush();
    TextureD3D* picture = GR_D3D_GetDisplayTarget();
    if (!picture) return;
    TextureD3D_EnsureGPU(picture, true, -1);
    if (!picture->gpu) return;
    HostSize size = GameDisplay.swapChainSize;
    bool stretched = size != HostSize{picture->width, picture->height};
    GR_Device()->Blit(GpuTexture::none, {0, 0, size.width, size.height}, picture->gpu->texture,
                      {0, 0, picture->width, picture->height}, stretched && GR_GetTextureInterpolation());
}

int ChooseInterval() {
    if (PacesBySleeping()) return GameDisplay.vsync;
    bool presentWaits = GR_WaitForVsync();
    return !presentWaits || GamePacing.vsyncInterval != 0;
}

void HandlePresent(GpuResult result) {
    if (result == GpuResult::lost) {
        GR_D3D_RecreateDevice();
    } else if (result == GpuResult::occluded) {
        if (!GameDisplay.focused) return;
        HostSize size = GameDisplay.swapChainSize;
        GR_D3D_ResizeSwapChain(GameDisplay.window, size.width, size.height, GameDisplay.flags);
        GR_D3D_ResetDisplayTarget();
        Timing_Sleep(1000000, false);
    } else {
        GR_CHECK(result, "g_SwapChain->Present");
    }
}

void MeasureRefreshRate() {
    const std::optional<HostOutput> output = Host_OutputOf(GameDisplay.window);
    if (!output) return;
    const HostPoint found = {output->left, output->top};
    if (monitor != found && monitor != UNKNOWN) {
        GamePacing.sleepFallback = false;
        waitHistory.Clear();
    }
    monitor = found;
    float rate = output->refreshRate, known = GamePacing.refreshRate;
    if (rate > 0 && (known <= 0 || std::max(rate, known) / std::min(rate, known) > 1.01f))
        GamePacing.refreshRate = rate;
}

} // namespace

bool GR_Present() {
    ShowWindowFirst();
    CopyToBackBuffer();
    if (GameDisplay.resetCountdown != 1) HandlePresent(GR_Device()->Present(ChooseInterval()));
    MeasureRefreshRate();
    return true;
}

void Host_ShowPictureAgain() {
    if (!GR_HasDevice() || GameDisplay.firstPresent) return;
    CopyToBackBuffer();
    GR_Device()->Present(0);
}

// --- waiting for the moment -------------------------------------------------------------------------------

namespace {

// Sleeps until shortly before the frame is due, using the time to free what waits to be freed. The rest is
// waited out by the screen's next blank. False when there is none to wait for.
void WaitUntilDue(int64_t frameTime, double period) {
    int64_t now = Timing_Time();
    int64_t left = frameTime - 1500 - (now - GamePacing.lastTime) + GamePacing.timingError;
    left = std::clamp<int64_t>(left, 0, 1000000);
    Timing_Sleep(Run_DeferredFree(left), false);

    int64_t start = Timing_Time();
    if (!GR_Device()->WaitForVerticalBlank())
        FallBackToSleeping(
            "Vsync timing not supported in this output configuration - reverting to sleep-based "
            "timing\n");
    else if (!waitHistory.Add(Timing_Time() - start, period))
        FallBackToSleeping("Vsync wait times out of bounds - reverting to sleep based timing\n");
}

} // namespace

bool GR_WaitForVsync() {
    int64_t frameTime = 1000000 / std::max(GamePacing.targetRate, 1);
    double period = 1000000 / double(GamePacing.refreshRate > 0 ? GamePacing.refreshRate : 60);
    GamePacing.previousTime = GamePacing.lastTime;
    int64_t now = Timing_Time();
    if (GamePacing.lastTime == -1) GamePacing.lastTime = now;

    bool presentWaits = false;
    if (GameDisplay.resetCountdown != 1) {
        presentWaits =
            GamePacing.vsyncInterval <= 0 || now - GamePacing.lastTime - GamePacing.timingError >= frameTime;
        if (!presentWaits) WaitUntilDue(frameTime, period);
    }

    GamePacing.lastTime = Timing_Time();
    if (GamePacing.previousTime != -1) {
        int64_t error = GamePacing.previousTime + GamePacing.timingError + frameTime - GamePacing.lastTime;
        GamePacing.timingError = std::clamp(error, -int64_t(period), int64_t(period));
    }
    return presentWaits;
}

#include "runner/frame/frame_timing.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "core/time/game_speed.h"
#include "core/time/timing.h"
#include "debug/profiler.h"
#include "graphics/device/device.h"
#include "graphics/upcalls.h"
#include "object/time/time_sources.h"
#include "room/live_room.h"
#include "runner/frame/frame_loop.h"
#include "value/objects/script_object.h"

bool FrameLimiting = true;

namespace {

constexpr int DEFAULT_RATE = 60;
constexpr int64_t SECOND = 1'000'000;

int64_t Entered = 0;   // the last look at the clock before waiting
int64_t WorkBegan = 0; // when the last wait was over
int64_t Due = 0;       // when it should have been over; 0 when nobody waited
int64_t CountingSince = 0;
int FramesSoFar = 0;

struct TargetRate {
    int framesPerSecond = DEFAULT_RATE;
    bool fixed = true; // false: as fast as it goes
};

TargetRate ChooseRate() {
    if (!LayersEnabled) return {FrameTiming_WantedRate()};
    GameSpeed_Advance();
    if (GameSpeed.rate <= 0) return {DEFAULT_RATE, false};
    return {std::max(FrameTiming_WantedRate(), 1)};
}

// How many of the screen's own frames one of the game's lasts, when that comes out even; else 0.
int CountScreenFrames(int framesPerSecond) {
    constexpr float TOLERANCE = 0.1f;
    constexpr int TOO_MANY = 5;
    const float ratio = GamePacing.refreshRate / static_cast<float>(framesPerSecond);
    const float whole = std::round(ratio);
    return std::abs(ratio - whole) < TOLERANCE && whole < TOO_MANY ? static_cast<int>(whole) : 0;
}

int64_t TimeLeft(const TargetRate& rate, int64_t workTime) {
    if (!rate.fixed) return 0;
    const int64_t left = SECOND / rate.framesPerSecond - workTime;
    return std::clamp<int64_t>(left, 0, SECOND);
}

// True when showing the frame will wait for the screen.
bool LetScreenPace(const TargetRate& rate) {
    if (GamePacing.method == FrameTiming::sleep || GamePacing.sleepFallback) return false;
    GamePacing.vsyncInterval = GameDisplay.vsync;
    const int screenFrames = rate.fixed ? CountScreenFrames(rate.framesPerSecond) : 0;
    GamePacing.vsyncInterval = std::max(GamePacing.vsyncInterval, screenFrames);
    return screenFrames > 0;
}

} // namespace

int64_t Run_DeferredFree(int64_t budget) { return WZObjectBase_FreePools(budget); }

void FrameTiming_Start() {
    Entered = WorkBegan = CountingSince = Timing_Time(); // loading is no time of the game
    Run_FramesLastSecond = FramesSoFar = 0;
}

int FrameTiming_WantedRate() {
    if (LayersEnabled) return static_cast<int>(std::min<double>(GameSpeed_GetFPS(), INT32_MAX));
    CRoom* room = Room_Current();
    if (!room) return DEFAULT_RATE;
    room->room_speed = std::max(room->room_speed, 1);
    return room->room_speed;
}

void FrameTiming_WaitForFrame() {
    const int64_t now = Timing_Time();
    TimeSources_AddRealTime(now - Entered);
    Entered = now;
    WorkBegan = std::min(WorkBegan, now); // a clock that was set back
    const int64_t workTime = now - WorkBegan - Profiler::LastFrameOverhead();
    const TargetRate rate = ChooseRate();
    GamePacing.targetRate = rate.framesPerSecond;
    if (!FrameLimiting) return;

    const OverlaySection section(0xFF804040, "TimingWait");
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_ROOM_SPEED_SYNC);
    const int64_t left = LetScreenPace(rate) ? 0 : TimeLeft(rate, workTime);
    if (left == 0) return;
    Due = now + left;
    Timing_Sleep(Run_DeferredFree(left), true);
}

void FrameTiming_CountFrame() {
    constexpr int64_t MOST_TO_CATCH_UP = 15000;
    const int64_t now = Timing_Time();
    // A frame that woke a little late does not push back all those behind it.
    const int64_t due = std::exchange(Due, 0);
    WorkBegan = due <= now && now - due < MOST_TO_CATCH_UP ? due : now;
    CountingSince = std::min(CountingSince, now);
    if (now / SECOND > CountingSince / SECOND) {
        Run_FramesLastSecond = FramesSoFar;
        CountingSince = now;
        FramesSoFar = 0;
    }
    ++FramesSoFar;
}

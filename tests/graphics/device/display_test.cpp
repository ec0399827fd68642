#include <gmock/gmock.h>

#include "core/game_format.h"
#include "core/time/timing.h"
#include "graphics/upcalls.h"
#include "graphics/window/window_services.h"
#include "support/drawing_test.h"
#include "support/fake_clock.h"
#include "support/fake_dialogs.h"

namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The recorder in a real window.
class DisplayTest : public testing::Test {
  protected:
    void SetUp() override {
        auto device = std::make_unique<GpuRecorder>();
        recorder = device.get();
        Graphics_Start(std::move(device), window.window, 320, 200, HEADER_VSYNC);
        recorder->ClearRecord();
    }
    void TearDown() override {
        EXPECT_EQ(recorder->mistakes, std::vector<std::string>());
        Graphics_End();
    }
    // As the frame loop does between two frames.
    void RunFrames(int count) {
        for (int i = 0; i < count; ++i) {
            End_Frame(true);
            if (GameDisplay.resetCountdown > 1) {
                GR_ApplyPendingWindowSize();
                --GameDisplay.resetCountdown;
            } else if (GameDisplay.resetCountdown == 1) {
                GR_CheckDisplayReset();
                GameDisplay.resetCountdown = 0;
            }
            Start_Frame();
        }
    }
    HostSize TargetSize() {
        const TextureD3D* target = GR_D3D_GetDisplayTarget();
        return {target->width, target->height};
    }
    OffscreenWindow window{320, 200};
    GpuRecorder* recorder = nullptr;
};

TEST_F(DisplayTest, WithoutADevicePlayersReadWhatHelpsAndTheLogHasTheRest) {
    const HostFakeDialogs dialogs;
    recorder->refuseToOpen = true;
    testing::internal::CaptureStdout();
    GR_D3D_CreateDevice();
    const std::string log = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, HasSubstr("HRESULT: 0x80004005\n\nCall: "));
    ASSERT_EQ(dialogs.asked.size(), 1u);
    EXPECT_THAT(dialogs.asked[0], AllOf(HasSubstr("OpenGL 4.5"), Not(HasSubstr("HRESULT"))));
}

TEST_F(DisplayTest, ShowsTheFrameByACopyAndNothingRightBeforeAReset) {
    GamePacing.vsyncInterval = 1;
    End_Frame(true);
    EXPECT_THAT(recorder->calls, Contains(StartsWith("blit")));
    EXPECT_THAT(recorder->calls, Contains("present 1"));
    EXPECT_EQ(recorder->drawCount, 0u);
    Start_Frame();
    recorder->ClearRecord();
    GameDisplay.resetCountdown = 1;
    End_Frame(true);
    EXPECT_THAT(recorder->calls, Not(Contains(StartsWith("present"))));
}

TEST_F(DisplayTest, ANewSizeArrivesWithTheReset) {
    Window_SetSize(0, 100);
    Window_SetSize(320, 200); // has it already
    EXPECT_EQ(GameDisplay.resetCountdown, 0);
    Window_SetSize(400, 300);
    EXPECT_EQ(GameDisplay.resetCountdown, 10);
    RunFrames(1);
    EXPECT_EQ(Window_GetWidth(), 400);
    EXPECT_EQ(TargetSize(), (HostSize{320, 200}));
    RunFrames(9);
    EXPECT_EQ(TargetSize(), (HostSize{400, 300}));
    EXPECT_EQ(GameDisplay.renderSize, (HostSize{400, 300}));
    EXPECT_EQ(GameDisplay.pendingSize, NO_SIZE);
    EXPECT_THAT(recorder->calls, Contains("resize 400x300"));
    EXPECT_EQ(Window_GetX(), (Host_ScreenSize().width - 400) / 2);
}

TEST_F(DisplayTest, TheWindowStaysWithinWhatDesktopsAndTexturesCanHold) {
    GameDisplay.focused = true;
    for (auto [asked, place] : {std::pair(INT32_MAX, INT16_MAX), {INT32_MIN, INT16_MIN}}) {
        Window_SetPosition(asked, asked);
        EXPECT_EQ(Window_GetX(), place);
        EXPECT_EQ(Window_GetY(), place);
        Window_MouseSet(asked, asked); // these two add to the place, which the sanitizer would tell
        RunFrames(1);
    }
    Window_SetRectangle(0, 0, INT32_MAX, 2);
    RunFrames(10);
    EXPECT_EQ(TargetSize(), (HostSize{MaxTextureSize, 2}));
    Window_SetMinWidth(MaxTextureSize + 1);
    EXPECT_EQ(Window_GetWidth(), MaxTextureSize);
    GameWindowLimits = {};
}

TEST_F(DisplayTest, ThePictureFitsAWindowThatDoesNotGetItsSize) {
    Window_SetMinWidth(400);
    Window_SetSize(320, 240);
    RunFrames(10);
    EXPECT_EQ(TargetSize(), (HostSize{400, 240}));
    EXPECT_EQ(GameDisplay.windowSize, TargetSize());
    GameWindowLimits = {};
}

TEST_F(DisplayTest, APlaceIsThatOfThePictureAlsoBeforeThereIsAFrame) {
    GameDisplay.firstPresent = true;
    Window_SetPosition(30, 50);
    // A window manager puts its frame around the picture. Without a display, newer libraries move a window
    // only while it is hidden.
    const SDL_EventFilter manager = [](void* shown, SDL_Event* event) {
        if (event->type != SDL_WINDOWEVENT || event->window.event != SDL_WINDOWEVENT_SHOWN) return 0;
        SDL_HideWindow(static_cast<SDL_Window*>(shown));
        SDL_SetWindowPosition(static_cast<SDL_Window*>(shown), 34, 72);
        return 0;
    };
    SDL_AddEventWatch(manager, window.window);
    RunFrames(1);
    SDL_DelEventWatch(manager, window.window);
    EXPECT_EQ(Host_GetWindowPosition(window.window), (HostPoint{30, 50}));
}

TEST_F(DisplayTest, FullScreenAndBack) {
    HostSize screen = Host_ScreenSize();
    Window_SetFullscreen(true);
    RunFrames(10);
    EXPECT_EQ(TargetSize(), screen);
    Window_SetFullscreen(false);
    RunFrames(10);
    EXPECT_EQ(TargetSize(), (HostSize{320, 200}));
    EXPECT_EQ(Window_GetWidth(), 320);
    EXPECT_EQ(GameDisplay.savedSize, NO_SIZE);
}

TEST_F(DisplayTest, TheWindowIsAsLargeAsBeforeHoweverOftenItWentFullScreen) {
    const auto switchTimes = [this](int times, int frames) {
        for (; times > 0; --times) {
            Window_SetFullscreen(!Window_GetFullscreen());
            RunFrames(frames);
        }
    };
    for (int frames : {0, 3, 9, 10}) {
        switchTimes(1, 10);
        switchTimes(4, frames);
        switchTimes(1, 10);
        EXPECT_EQ(TargetSize(), (HostSize{320, 200})) << frames;
        switchTimes(4, frames);
        RunFrames(10);
        EXPECT_EQ(TargetSize(), (HostSize{320, 200})) << frames;
    }
    Window_SetSize(400, 300); // which it does not get before the screen is covered
    switchTimes(2, 10);
    EXPECT_EQ(TargetSize(), (HostSize{400, 300}));
}

TEST_F(DisplayTest, AntialiasingTakesSupportedCountsOnly) {
    struct Case {
        int asked, level;
    };
    for (Case test : {Case{3, 0}, {4, 4}, {16, 0}, {0, 0}, {8, 8}}) {
        Display_SetAntialias(test.asked);
        EXPECT_EQ(GameDisplay.antialiasLevel, test.level) << test.asked;
    }
    GameDisplay.resetCountdown = 1;
    RunFrames(1);
    recorder->ClearRecord();
    End_Frame(true);
    EXPECT_THAT(recorder->calls, Contains(StartsWith("resolve")));
}

TEST_F(DisplayTest, ClearsTheWholeTargetOrWhatTheViewportShows) {
    GR_Clear(0x80112233, 0, 0, CLEAR_ALL);
    EXPECT_THAT(recorder->calls, ElementsAre(StartsWith("clear colour 0: 0.2 0.133333 0.0666667 0.5"),
                                             "clear depth 1 stencil 0"));
    TextureD3D* second = TextureD3D_Create(320, 200, 0, CREATE_TARGET, TEXTURE_RGBA8);
    GR_D3D_SetRenderTarget(1, second);
    GR_SetViewport(10, 20, 30, 40);
    RenderStates.SetRenderState(RS_COLOUR_MASK, 1);
    RenderStates.SetRenderState(RS_BLEND, 1);
    recorder->ClearRecord();
    GR_Clear(0x80112233, 0.5f, 0, CLEAR_COLOUR);
    ASSERT_EQ(recorder->draws.size(), 2u);
    for (const GpuRecordedDraw& draw : recorder->draws) {
        EXPECT_FALSE(draw.blend.enabled);
        EXPECT_EQ(draw.blend.writeMask, 15);
        EXPECT_EQ(draw.viewport, (GpuRect{10, 20, 30, 40}));
        EXPECT_EQ(draw.As<ColourVertex>()[0].colour, 0x80112233);
    }
    EXPECT_NE(recorder->draws[0].targets.colour[0], recorder->draws[1].targets.colour[0]);
    GR_Draw_Point(0, 0);
    VertexBuilder_Flush();
    EXPECT_EQ(recorder->draws.back().blend.writeMask, 1);
    GR_D3D_SetRenderTarget(1, nullptr);
    TextureD3D_Free(second);
}

// --- pacing -----------------------------------------------------------------------------------------------

class Pacing : public DisplayTest {
  protected:
    void SetUp() override {
        DisplayTest::SetUp();
        GamePacing.vsyncInterval = 1;
        GamePacing.targetRate = 50;
        recorder->onVerticalBlank = [] { return true; };
        GR_WaitForVsync();
        start = Timing_Time();
    }
    HostFakeClock clock;
    int64_t start = 0;
};

TEST_F(Pacing, SleepsUntilShortlyBeforeTheNextBlank) {
    int64_t sleptUntil = 0;
    recorder->onVerticalBlank = [&] {
        sleptUntil = Timing_Time();
        clock.Advance(1500);
        return true;
    };
    clock.Advance(5000); // the frame's work
    EXPECT_FALSE(GR_WaitForVsync());
    EXPECT_EQ(sleptUntil - start, 20000 - 1500);
    clock.Advance(25000); // a frame that took too long: the present waits, and the next frame makes up for it
    EXPECT_TRUE(GR_WaitForVsync());
    EXPECT_FALSE(GamePacing.sleepFallback);
    EXPECT_EQ(GamePacing.timingError, -5000);
    clock.Advance(1000);
    GR_WaitForVsync();
    EXPECT_EQ(Timing_Time() - start, 60000);
}

TEST_F(Pacing, FallsBackToSleepingWhereTheScreenIsNoHelp) {
    recorder->onVerticalBlank = nullptr;
    testing::internal::CaptureStdout();
    GR_WaitForVsync();
    EXPECT_THAT(
        testing::internal::GetCapturedStdout(),
        HasSubstr(
            "Vsync timing not supported in this output configuration - reverting to sleep-based timing\n"));
    EXPECT_TRUE(GamePacing.sleepFallback);
    testing::internal::CaptureStdout();
    End_Frame(false); // of a game that draws nothing
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");

    GR_CheckDisplayReset();
    EXPECT_FALSE(GamePacing.sleepFallback) << "a reset tries again";
    recorder->onVerticalBlank = [&] {
        clock.Advance(30000);
        return true;
    };
    testing::internal::CaptureStdout();
    int waits = 0;
    for (; !GamePacing.sleepFallback && waits < 100; ++waits) {
        GamePacing.lastTime = Timing_Time();
        GamePacing.timingError = 0;
        GR_WaitForVsync();
    }
    EXPECT_EQ(waits, 10);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                HasSubstr("Vsync wait times out of bounds - reverting to sleep based timing\n"));
}

// --- the mouse in the room --------------------------------------------------------------------------------

TEST_F(DisplayTest, MapsWindowPointsThroughOldStyleViews) {
    ApplicationSurface = {.width = 320, .height = 200};
    Window_SetViewPort(2, {.portX = 160, .portWidth = 160, .portHeight = 200, .view = {100, 50, 80, 100, 0}});
    int x = -1, y = -1;
    Window_ViewMouseToRoom(2, 200, 20, x, y);
    EXPECT_THAT(std::pair(x, y), testing::Pair(120, 60));
    Window_RoomToViewPort(2, 120, 60, x, y);
    EXPECT_THAT(std::pair(x, y), testing::Pair(200, 20));

    Window_SetViewPort(2, {.portWidth = 320, .portHeight = 200, .view = {0, 0, 320, 200, 90}});
    Window_ViewMouseToRoom(2, 160 + 50, 100, x, y);
    EXPECT_THAT(std::pair(x, y), testing::Pair(160, 150));
    Window_RoomToViewPort(2, 160, 150, x, y);
    EXPECT_THAT(std::pair(x, y), testing::Pair(210, 100));

    Window_SetViewPort(2,
                       {.portX = -0x1p31f, .portWidth = 320, .portHeight = 200, .view = {0, 0, 80, 100, 0}});
    Window_ViewMouseToRoom(2, 200, 20, x, y);
    EXPECT_EQ(y, 10) << "a port far away";

    Window_ClearViewPort(2);
    x = y = -1;
    Window_ViewMouseToRoom(2, 200, 20, x, y);
    EXPECT_THAT(std::pair(x, y), testing::Pair(-1, -1));
}

TEST_F(DisplayTest, KeepsThePictureInProportion) {
    struct Case {
        int width, height;
        bool keep;
        WindowRectangle place;
    };
    for (const Case& test : {Case{100, 100, true, {60, 0, 260, 200}},
                             {320, 100, true, {0, 50, 320, 150}},
                             {100, 100, false, {0, 0, 320, 200}}}) {
        GameDisplay.keepAspect = test.keep;
        ApplicationSurface = {.width = test.width, .height = test.height};
        WindowRectangle place = AppSurface_GetPosition();
        EXPECT_THAT((std::vector{place.left, place.top, place.right, place.bottom}),
                    ElementsAre(test.place.left, test.place.top, test.place.right, test.place.bottom));
    }
    GameDisplay.keepAspect = true;
    for (int width = 1; width <= 1000; ++width)
        for (int height = 1; height <= 1000; ++height) {
            GameDisplay.windowSize = {width, height};
            ApplicationSurface = {.width = width, .height = height};
            const WindowRectangle place = AppSurface_GetPosition();
            ASSERT_TRUE(place.left == 0 && place.top == 0 && place.right == width && place.bottom == height)
                << "a picture as large as its window fills it: " << width << " x " << height;
        }
    ApplicationSurface = {};
}

TEST_F(DisplayTest, CursorsThatNobodyKnowsAreOnlyRemembered) {
    Window_SetCursor(-20);
    EXPECT_EQ(Window_GetCursor(), -20);
}

} // namespace

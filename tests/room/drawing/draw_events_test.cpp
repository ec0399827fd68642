#include <gmock/gmock.h>

#include "graphics/surfaces/surfaces.h"
#include "room/cameras/gui_transform.h"
#include "room/drawing/frame_drawing.h"
#include "room/drawing/room_drawing.h"
#include "room/room_world.h"
#include "script/methods.h"
#include "support/drawing_test.h"

namespace {

class DrawEvents : public RoomWorld {
  protected:
    DrawEvents() {
        auto device = std::make_unique<GpuRecorder>();
        recorder = device.get();
        Graphics_Start(std::move(device), nullptr, 640, 480);
        ApplicationSurface = {};
        packer::GameBuilder game;
        game.objects = {{.name = "obj"}, {.name = "obj_other"}};
        packer::Room room{.name = "room"};
        room.layers = {{.name = "Near", .depth = 0, .instances = {{.object = "obj", .id = 100001}}},
                       {.name = "Far",
                        .depth = 20000,
                        .instances = {{.object = "obj", .id = 100002}, {.object = "obj", .id = 100003}}}};
        game.rooms = {room};
        Load(game);
        live = &Enter(0);
        Log(0, EVENT_DRAW, DRAW_NORMAL);
    }
    ~DrawEvents() override { Graphics_End(); }

    std::string Frame() {
        DrawRoom();
        return TakeLog();
    }
    static CInstance* Instance(int number) { return CInstance_FindById(FIRST_INSTANCE_ID + number); }

    // A method that notes the layer or camera that it runs for.
    ScopedValue Noting(const char* what) {
        static DrawEvents* running;
        running = this;
        ScopedValue method;
        Method_NewValue(method);
        static_cast<CScriptRef*>(method.object)->builtin = [](RValue&, CInstance*, CInstance*, int, RValue*) {
            running->log += " script" + std::to_string(EventNumber);
        };
        return method;
    }

    GpuRecorder* recorder = nullptr;
    CRoom* live = nullptr;
};

TEST_F(DrawEvents, ComeInTheOrderOfTheFrame) {
    for (int event : {DRAW_PRE, DRAW_BEGIN, DRAW_END, DRAW_POST, DRAW_GUI_BEGIN, DRAW_GUI, DRAW_GUI_END})
        Log(0, EVENT_DRAW, event);
    Instance(3)->Set(INSTANCE_VISIBLE, false);
    EXPECT_EQ(Frame(),
              "2:8.76 1:8.76 2:8.72 1:8.72 2:8.0 1:8.0 2:8.73 1:8.73 2:8.77 1:8.77 2:8.74 1:8.74 2:8.64 "
              "1:8.64 2:8.75 1:8.75");
    // Once for every view that can be seen.
    live->view_enabled = true;
    live->views[0].view_visible = live->views[5].view_visible = true;
    std::string views;
    On(0, EVENT_DRAW, DRAW_BEGIN, [&](CInstance*) { views += std::to_string(CurrentViewNumber); });
    Frame();
    EXPECT_EQ(views, "0055");
    EXPECT_EQ(CurrentViewNumber, 0);
}

TEST_F(DrawEvents, LayersDecideWhatIsDrawn) {
    EXPECT_EQ(Frame(), "2:8.0 3:8.0 1:8.0");
    Instance(2)->Deactivate(); // and still stands in front of the other one
    EXPECT_EQ(Frame(), "3:8.0 1:8.0");
    EndStage();
    EXPECT_EQ(Frame(), "3:8.0 1:8.0");
    live->layers.Last()->visible = false;
    EXPECT_EQ(Frame(), "1:8.0");
}

TEST_F(DrawEvents, ReachInstancesBehindOtherElements) {
    On(0, EVENT_DRAW, DRAW_NORMAL, [](CInstance*) {});
    Log(0, EVENT_DRAW, DRAW_GUI);
    Layer_AddElementAtDepth(*live, 50, std::make_unique<LayerSpriteElement>(), true, true);
    CInstance* diver = Create(0, 49);
    diver->SetDepth(50);
    EndStage();
    ASSERT_THAT(Describe(*live), testing::HasSubstr("@50[sprite i11]"));
    EXPECT_EQ(Frame(), "2:8.64 3:8.64 11:8.64 1:8.64");

    // What is made while somebody falls asleep does not come between the others.
    RoomLayer& far = *live->layers.Last();
    Instance(2)->Deactivate();
    Layer_AddElement(*live, far, std::make_unique<LayerSpriteElement>(), true);
    EXPECT_THAT(Describe(*live), testing::HasSubstr("[i2 i3 sprite]"));
    EXPECT_EQ(Frame(), "3:8.64 11:8.64 1:8.64");
}

TEST_F(DrawEvents, LayersAreDrawnAtTheirDepth) {
    std::string depths;
    On(0, EVENT_DRAW, DRAW_NORMAL, [&](CInstance*) { depths += std::to_string(int(GR_Depth)) + " "; });
    Frame();
    LayerForcedDepth = {true, -7};
    Frame();
    LayerForcedDepth = {};
    EXPECT_EQ(depths, "16000 16000 0 -7 -7 -7 ");
}

TEST_F(DrawEvents, LayerScriptsSurroundTheirLayer) {
    RoomLayer& far = *live->layers.Last();
    far.SetBeginScript(Noting("begin"));
    far.SetEndScript(RValue::Real(-1));
    Log(1, EVENT_DRAW, DRAW_GUI);
    Instance_CreateOnLayer(1, 0, 0, live->layers.First()->id);
    EXPECT_EQ(Frame(), " script0 2:8.0 3:8.0 1:8.0 11:8.64")
        << "only the layer of the one GUI event takes part";
    Layer_MakeScriptInstance();
    EXPECT_THAT(Frame(), testing::EndsWith(" script64 11:8.64 script75"))
        << "but with scripts by number, all do";
}

// Game code may destroy what is being drawn, and make new things.
TEST_F(DrawEvents, MayDestroyTheirLayer) {
    On(0, EVENT_DRAW, DRAW_NORMAL, [&](CInstance* self) {
        Note(self);
        if (self->id == 100002) Layer_Destroy(*live, self->layer);
        if (self->id == 100001) Instance_CreateAtDepth(0, 0, 0, 50);
    });
    EXPECT_EQ(Frame(), "2:8.0 1:8.0");
    EndStage();
    EXPECT_EQ(Frame(), "11:8.0 1:8.0");
}

TEST_F(DrawEvents, UnbalancedSurfacesEndTheFrameOnce) {
    const int surface = GR_Surface_Create(8, 8);
    bool balanced = false;
    On(0, EVENT_DRAW, DRAW_POST, [&](CInstance* self) {
        if (!balanced && self->id == 100001) GR_Surface_SetTarget(0, surface);
    });
    Log(0, EVENT_DRAW, DRAW_GUI);
    EXPECT_EQ(ErrorOf([] { DrawRoom(); }),
              "Unbalanced surface stack. You MUST use surface_reset_target() for each set.");
    EXPECT_EQ(GR_Surface_StackDepth(), 0);
    TakeLog();
    balanced = true;
    EXPECT_THAT(Frame(), testing::EndsWith("2:8.64 3:8.64 1:8.64"));
}

TEST_F(DrawEvents, TheApplicationSurfaceComesAndGoes) {
    Frame();
    const int first = ApplicationSurface.surface;
    EXPECT_TRUE(GR_Surface_Exists(first));
    EXPECT_EQ(ApplicationSurface.width, 640);
    ApplicationSurface.resizePending = true;
    ApplicationSurface.pendingWidth = 100;
    ApplicationSurface.pendingHeight = 50;
    Frame();
    EXPECT_EQ(GR_Surface_GetWidth(first), 100);
    ApplicationSurface.enabled = false;
    ApplicationSurface.restoreWidth = 100;
    ApplicationSurface.restoreHeight = 50;
    EXPECT_EQ(Frame(), "2:8.0 3:8.0 1:8.0");
    EXPECT_FALSE(GR_Surface_Exists(first));
    EXPECT_EQ(ApplicationSurface.surface, NO_APPLICATION_SURFACE);
    ApplicationSurface.enabled = true;
    Frame();
    EXPECT_EQ(GR_Surface_GetWidth(ApplicationSurface.surface), 100);
}

TEST_F(DrawEvents, TheGuiLiesOverTheWindow) {
    GameDisplay.windowSize = {1280, 720};
    const struct {
        const char* what;
        GuiSettings settings;
        float x, y, windowX, windowY; // a point of the GUI, and where it is to be seen
    } cases[] = {
        {"follows the window without an application surface", {}, 320, 180, 320, 180},
        {"has a size of its own", {.guiWidth = 640, .guiHeight = 360}, 320, 180, 640, 360},
        {"a size of 0 is none", {.guiWidth = 0, .guiHeight = 0}, 320, 180, 320, 180},
        {"fills the window at its own scale",
         {.guiMaximise = true, .guiScaleX = 2, .guiScaleY = 2},
         100,
         50,
         200,
         100},
        {"from a point on", {.guiMaximise = true, .guiOffsetX = 100, .guiOffsetY = 50}, 0, 0, 100, 50},
    };
    for (const auto& test : cases) {
        Gui = test.settings;
        const GuiTransform transform = GUI_ComputeTransform();
        EXPECT_FLOAT_EQ(test.x * transform.view[0] + transform.view[12] + 640, test.windowX) << test.what;
        EXPECT_FLOAT_EQ(test.windowX * transform.inverse[0] + transform.inverse[12], test.x) << test.what;
        EXPECT_FLOAT_EQ(test.windowY * transform.inverse[5] + transform.inverse[13], test.y) << test.what;
    }
    EXPECT_EQ(GUI_ComputeTransform().window.left, -100);
    GameDisplay.windowSize = {1281, 721};
    Gui = {.guiMaximise = true};
    EXPECT_EQ(GUI_ComputeTransform().view[12], -640.5f) << "at the edge of a pixel, as otherwise it blurs";
    EXPECT_EQ(GUI_ComputeTransform().view[13], -360.5f);
    Gui = {};
}

} // namespace

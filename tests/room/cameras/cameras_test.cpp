#include "room/cameras/cameras.h"

#include <gmock/gmock.h>

#include "data/save_stream.h"
#include "room/builtin_tables.h"
#include "room/room_world.h"
#include "script/methods.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

TEST(Following, KeepsTheTargetInsideTheBorders) {
    const struct {
        const char* what;
        FollowingView view; // position, size, border, speed, room size
        float target, expected;
    } cases[] = {
        {"moves until the border is free", {0, 640, 32, -1, 2000}, 700.9f, 92},
        {"but not faster than it may", {0, 640, 32, 20, 2000}, 700, 20},
        {"backwards", {500, 640, 32, 20, 2000}, 100, 480},
        {"stays while the target is inside", {100, 640, 32, -1, 2000}, 400, 100},
        {"wide borders keep the target in the middle", {0, 640, 400, -1, 2000}, 1000, 680},
        {"ends at the room's edges", {0, 640, 32, -1, 2000}, 1990, 1360},
        {"and at its beginning", {50, 640, 32, -1, 2000}, 5, 0},
        {"is larger than the room", {0, 640, 400, -1, 600}, 300, -40},
        {"a speed of 0 never moves", {0, 640, 32, 0, 2000}, 1990, 0},
    };
    for (const auto& test : cases)
        EXPECT_EQ(View_Follow(test.view, test.target), test.expected) << test.what;
}

// Runs with graphics, because matrices are only kept while there is a device.
class CamerasInRoom : public RoomWorld {
  protected:
    CamerasInRoom() {
        Graphics_Start(std::make_unique<GpuRecorder>(), nullptr, 640, 480);
        packer::GameBuilder game;
        game.objects = {{.name = "obj"}};
        game.rooms = {{.name = "room", .width = 1000, .layers = {{.name = "a"}}, .views = {{}}}};
        Load(game);
        Enter(0);
    }
    ~CamerasInRoom() override { Graphics_End(); }

    // Where a point of the room comes to lie, from -1 to 1 across the picture, y upwards.
    static Vector3 Project(const CCamera& camera, float x, float y) {
        Matrix all;
        Matrix_Multiply(all, camera.GetViewMat(), camera.GetRendererProjection());
        const float w = all[3] * x + all[7] * y + all[15];
        return {(all[0] * x + all[4] * y + all[12]) / w, (all[1] * x + all[5] * y + all[13]) / w, w};
    }
};

TEST_F(CamerasInRoom, ShowTheirRectangleTheRightWayUp) {
    CCamera& camera = Cameras.CreateCamera();
    Matrix perspective;
    Matrix_BuildPerspective(perspective, 1, 1, 1, 32000);
    for (bool flat : {true, false}) {
        if (!flat) camera.SetProjMat(perspective);
        camera.SetRectangle({100, 50, 200, 100, 0});
        camera.Apply();
        EXPECT_EQ(camera.IsPerspective(), !flat) << "the kind of projection stays";
        EXPECT_EQ(camera.Is2D(), flat);
        const Vector3 upperLeft = Project(camera, 100, 50), lowerRight = Project(camera, 300, 150);
        EXPECT_NEAR(upperLeft.x, -1, 0.001);
        EXPECT_NEAR(upperLeft.y, 1, 0.001);
        EXPECT_NEAR(lowerRight.x, 1, 0.001);
        EXPECT_NEAR(lowerRight.y, -1, 0.001);
    }
    EXPECT_EQ(CurrentView.width, 1000) << "nothing is left out that a camera in space may see";
    CCamera& turned = Cameras.CreateCamera();
    turned.SetRectangle({100, 50, 200, 100, 30});
    turned.Apply();
    EXPECT_NEAR(CurrentView.x, 100, 0.01);
    EXPECT_NEAR(CurrentView.height, 100, 0.01);
    EXPECT_NEAR(CurrentView.angle, 30, 0.01);
}

TEST_F(CamerasInRoom, FollowUnlessTheyHaveAScript) {
    CCamera& camera = Cameras.CreateCamera();
    camera.SetRectangle({0, 0, 640, 480, 0});
    camera.speedX = camera.speedY = -1;
    camera.target = 0;
    CInstance* first = Create(0);
    Create(0)->x = 900;
    Cameras.Update(camera.id);
    EXPECT_EQ(camera.GetRectangle().x, 0);
    first->Destroy();
    Cameras.Update(camera.id);
    EXPECT_EQ(camera.GetRectangle().x, 260) << "the first one that lives";
    camera.SetRectangle({0, 0, 640, 480, 0});
    camera.updateScript.Set(RValue::Real(5)); // there is no such script, but that is the game's business
    Cameras.Update(camera.id);
    EXPECT_EQ(camera.GetRectangle().x, 0);
}

// Game code is free to destroy the very camera that it is called for.
TEST_F(CamerasInRoom, MayGoWhileTheirScriptRuns) {
    static int32_t seen;
    CCamera& camera = Cameras.CreateCamera();
    const int32_t id = camera.id;
    ScopedValue method;
    Method_NewValue(method);
    static_cast<CScriptRef*>(method.object)->builtin = [](RValue&, CInstance*, CInstance*, int, RValue*) {
        seen = EventObject;
        Cameras.DestroyCamera(EventObject);
    };
    camera.updateScript.Set(method);
    Cameras.Update(id);
    EXPECT_EQ(seen, id);
    EXPECT_FALSE(Cameras.GetCamera(id));
    EXPECT_EQ(Cameras.CreateCamera().id, id) << "free places are taken again";
}

TEST_F(CamerasInRoom, SurviveASavedGame) {
    CCamera& camera = Cameras.CreateCamera();
    camera.SetRectangle({1, 2, 3, 4, 5});
    camera.borderY = 6;
    camera.target = 7;
    camera.endScript.Set(RValue::Real(8));
    SaveWriter writer;
    Cameras.Serialize(writer);
    std::vector<uint8_t> bytes(writer.Bytes().begin(), writer.Bytes().end());
    const auto load = [&](size_t size) {
        SaveReader reader({std::span(bytes).first(size), "cameras"});
        Cameras.Deserialize(reader);
    };
    const int32_t id = camera.id;
    Cameras.ResetScripts();
    load(bytes.size());
    const CCamera* loaded = Cameras.GetCamera(id);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->GetRectangle().angle, 5);
    EXPECT_EQ(loaded->borderY, 6);
    EXPECT_EQ(loaded->target, 7);
    EXPECT_EQ(loaded->endScript.Get().real, 8);

    // Damaged ones change nothing: cut off anywhere, with too many cameras, or with a wrong id.
    for (size_t cut = 0; cut < bytes.size(); cut += 4)
        EXPECT_THROW(load(cut), DamagedData) << cut;
    for (int32_t place : {0, 8}) {
        const uint8_t before = std::exchange(bytes[place + 3], 0x7F);
        EXPECT_THROW(load(bytes.size()), DamagedData) << place;
        bytes[place + 3] = before;
    }
    EXPECT_EQ(Cameras.GetCamera(id), loaded);
}

TEST_F(CamerasInRoom, AnswerGameCode) {
    const BuiltinTable table = Camera_Builtins();
    const auto call = [&](const char* name, auto... numbers) {
        return CallBuiltin(table, name, ::Real(double(numbers))...);
    };
    const double camera = call("camera_create_view", 0, 0, 320, 240).real;
    EXPECT_EQ(call("camera_get_view_speed_x", camera).real, -1);
    call("camera_set_view_pos", camera, 10, 20);
    EXPECT_EQ(call("camera_get_view_x", camera).real, 10);
    EXPECT_FLOAT_EQ(RealsOf(call("camera_get_view_mat", camera))[12], -170) << "rebuilt for the new place";

    std::vector<double> matrix(16);
    for (int i = 0; i < 16; ++i)
        matrix[i] = i % 5 == 0 ? 2 : 0;
    CallBuiltin(table, "camera_set_proj_mat", ::Real(camera), ArrayOf(matrix));
    matrix[5] = -2;
    EXPECT_EQ(RealsOf(call("camera_get_proj_mat", camera)), matrix);
    EXPECT_THAT(ErrorOf(table, "camera_set_proj_mat", ::Real(camera), ArrayOf({1, 2})),
                testing::HasSubstr("must be 16 entries in array"));
    EXPECT_THAT(ErrorOf(table, "camera_set_view_pos", ::Real(camera)),
                testing::HasSubstr("wrong number of arguments"));
    EXPECT_THAT(ErrorOf(table, "camera_set_begin_script", ::Real(camera), ScopedValue("text")),
                testing::HasSubstr("invalid script reference"));

    call("camera_apply", camera);
    Cameras.SetActiveCamera(int(camera));
    call("camera_destroy", camera);
    EXPECT_EQ(call("camera_get_active").real, -1);
    EXPECT_EQ(call("camera_get_view_x", camera).real, -1);
    const double standard = call("camera_get_default").real;
    call("camera_set_default", 99);
    EXPECT_EQ(call("camera_get_default").real, standard);

    call("view_set_wport", 3, 77);
    EXPECT_EQ(call("view_get_wport", 3).real, 77);
    EXPECT_EQ(Room_Current()->views[3].view_wport, 77);
}

} // namespace

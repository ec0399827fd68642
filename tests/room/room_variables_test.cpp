#include <limits>

#include "object/object_world.h"
#include "room/layers/layers.h"
#include "room/live_room.h"

namespace {

constexpr double KEEPS = std::numeric_limits<double>::infinity(); // a case without anything to write

class RoomVariables : public ObjectWorld {
  protected:
    RoomVariables() { Room_SetCurrent(&current); }
    ~RoomVariables() override { Room_SetCurrent(nullptr); }

    static double Read(const char* name, int element = WHOLE_VALUE) {
        return Get(nullptr, name, element).real;
    }
    static void Write(const char* name, double number, int element = WHOLE_VALUE) {
        Set(nullptr, name, RValue::Real(number), element);
    }

    CRoom current;
};

TEST_F(RoomVariables, ReadAsTheyWereWrittenByTheirRules) {
    const struct {
        const char* name;
        double written, read, withoutRoom;
    } cases[] = {
        {"room_width", 800.5, 800, -1},
        {"room_height", 601.5, 602, -1},
        {"room_speed", 59.9, 59, -1},
        {"room_persistent", 1, 1, -1},
        {"view_enabled", -1, 0, -1},
        {"view_current", KEEPS, 0, -1},
        {"view_visible", 0.5, 0, -1},
        {"view_xview", 0.25, 0.25, -1},
        {"view_yview", -3, -3, -1},
        {"view_wview", 300, 300, -1},
        {"view_hview", 200, 200, -1},
        {"view_xport", 2.5, 2, -1},
        {"view_yport", 3.5, 4, -1},
        {"view_wport", 640, 640, -1},
        {"view_hport", 480, 480, -1},
        {"view_angle", 30, 30, -1},
        {"view_hborder", 16, 16, -1},
        {"view_vborder", 8, 8, -1},
        {"view_hspeed", 4, 4, -1},
        {"view_vspeed", 5, 5, -1},
        {"view_object", 100001, 100001, -1},
        {"view_surface_id", 3, 3, -1},
        {"view_camera", 2, 2, 0},
        {"background_color", KEEPS, 0xC0C0C0, -1},
        {"background_colour", 0xFF0000FF, 0xFF0000FF, -1},
        {"background_color", KEEPS, 0xFF0000FF, -1},
        {"background_showcolor", 0, 0, -1},
        {"background_showcolour", KEEPS, 0, -1},
        {"background_visible", 1, 1, -1},
        {"background_foreground", 1, 1, -1},
        {"background_index", 7, 7, -1},
        {"background_x", 0.5, 0.5, -1},
        {"background_y", 1.5, 1.5, -1},
        {"background_width", KEEPS, 0, 0},
        {"background_height", KEEPS, 0, 0},
        {"background_htiled", 0, 0, -1},
        {"background_vtiled", 0, 0, -1},
        {"background_xscale", 2, 2, -1},
        {"background_yscale", 3, 3, -1},
        {"background_hspeed", -1, -1, -1},
        {"background_vspeed", -2, -2, -1},
        {"background_blend", 0xFF00, 0xFF00, -1},
        {"background_alpha", 0.5, 0.5, -1},
    };
    for (const auto& test : cases) {
        if (test.written != KEEPS) Write(test.name, test.written);
        EXPECT_EQ(Read(test.name), test.read) << test.name << " = " << test.written;
    }
    Room_SetCurrent(nullptr);
    for (const auto& test : cases) {
        if (test.written != KEEPS) Write(test.name, test.written);
        EXPECT_EQ(Read(test.name), test.withoutRoom) << test.name << " without a room";
    }
}

TEST_F(RoomVariables, OfViewsAndBackgroundsAreListsOfEight) {
    Write("view_xview", 5, 3);
    Write("view_xview", 9, 8); // there is none: the first one is meant
    EXPECT_EQ(Read("view_xview", 3), 5);
    EXPECT_EQ(Read("view_xview"), 9);
    Write("background_x", 4, 7);
    EXPECT_EQ(Read("background_x", 7), 4);
    EXPECT_EQ(Read("background_x", -1), 0);
}

TEST_F(RoomVariables, HoldACaptionAndRefuseToStandStill) {
    EXPECT_STREQ(RValue_GetText(Get(nullptr, "room_caption")), "");
    Set(nullptr, "room_caption", ScopedValue("Level 1"));
    EXPECT_STREQ(RValue_GetText(Get(nullptr, "room_caption")), "Level 1");
    Write("room_caption", 5);
    EXPECT_STREQ(RValue_GetText(Get(nullptr, "room_caption")), "");

    for (double speed : {0.0, 0.4, -3.0})
        EXPECT_EQ(ErrorOf([=] { Write("room_speed", speed); }),
                  "Trying to set the room speed to a value <= 0.");
    EXPECT_EQ(Read("room_speed"), 30);
}

TEST_F(RoomVariables, InstancesKnowTheirLayer) {
    LayersEnabled = true;
    const RoomLayer* balls = Layer_Create(current, 50, "Balls");
    const RoomLayer* walls = Layer_Create(current, 70, "Walls");
    const int object = NewObject();
    CInstance* instance = Instance_CreateOnLayerName(object, 0, 0, "Balls");
    EXPECT_EQ(Get(instance, "layer").real, balls->id);
    EXPECT_EQ(instance->depth, 50);
    Set(instance, "layer", RValue::Real(walls->id + 0.9));
    EXPECT_EQ(Get(instance, "layer").real, walls->id);
    Set(instance, "layer", RValue::Real(9999));
    EXPECT_EQ(Get(instance, "layer").real, -1);
    EXPECT_EQ(Get(Create(object, 60), "layer").real, -1) << "its layer was made for the depth";
    EXPECT_EQ(ErrorOf([=] { Instance_CreateOnLayerName(object, 0, 0, "Nets"); }),
              "instance_create_layer :: specified layer \"Nets\" does not exist");
    EXPECT_EQ(Instance_CreateOnLayer(object, 0, 0, 9999), nullptr);
}

} // namespace

#include <cmath>
#include <limits>

#include "object/object_world.h"
#include "script/methods.h"
#include "script/reports/error_report.h"
#include "script/variables.h"
#include "sprite/sprite_masks.h"

namespace {

constexpr double KEEPS = std::numeric_limits<double>::infinity(); // a case without anything to write

class Variables : public ObjectWorld {
  protected:
    Variables() { instance = Create(NewObject()); }

    std::string ErrorOfSetting(const char* name) {
        return ErrorOf([=, this] {
            Variable_SetValue(instance, Variable_BuiltIn_Find(name), WHOLE_VALUE, RValue::Real(1));
        });
    }

    CInstance* instance;
};

TEST_F(Variables, ReadAsTheyWereWrittenByTheirRules) {
    const struct {
        const char* name;
        double written;
        double read;
    } cases[] = {
        {"x", 2.5, 2.5},
        {"y", 0.1, 0.1f},
        {"xprevious", 3, 3},
        {"ystart", 4, 4},
        {"friction", 0.5, 0.5},
        {"gravity", KEEPS, 0},
        {"gravity_direction", KEEPS, 270},
        {"gravity_direction", 725, 725},
        {"direction", 725, 5},
        {"direction", -90, 270},
        {"speed", 2, 2},
        {"hspeed", KEEPS, 0},
        {"vspeed", KEEPS, 2},
        {"hspeed", -2, -2},
        {"direction", KEEPS, 225},
        {"vspeed", 0, 0},
        {"direction", KEEPS, 180},
        {"id", KEEPS, 100001},
        {"object_index", KEEPS, 0},
        {"in_collision_tree", KEEPS, 0},
        {"managed", KEEPS, 0},
        {"in_sequence", KEEPS, 0},
        {"visible", 0, 0},
        {"visible", -1, 1},
        {"visible", 0.5, 0},
        {"persistent", -1, 1},
        {"solid", -1, 1},
        {"solid", 0, 0},
        {"depth", 12.5, 12.5},
        {"image_single", KEEPS, -1},
        {"image_single", 4, 4},
        {"image_speed", KEEPS, 0},
        {"image_index", KEEPS, 4},
        {"image_single", -1, -1},
        {"image_speed", KEEPS, 1},
        {"image_index", -7.5, -7.5},
        {"image_alpha", 0.5, 0.5},
        {"image_blend", 0xFFFFFF00, 0xFFFFFF00},
        {"image_xscale", -2, -2},
        {"image_yscale", 3, 3},
        {"image_angle", 400, 400},
        {"mask_index", 2.5, 2},
        {"path_index", KEEPS, -1},
        {"path_speed", KEEPS, 0},
        {"timeline_index", KEEPS, -1},
        {"timeline_position", KEEPS, -1},
        {"timeline_speed", KEEPS, -1},
        {"path_speed", 2, 2},
        {"timeline_speed", KEEPS, 1},
        {"timeline_position", KEEPS, 0},
        {"path_position", 1.5, 1},
        {"path_positionprevious", -1, 0},
        {"path_scale", 2, 2},
        {"path_orientation", 30, 30},
        {"path_endaction", 3.5, 4},
        {"timeline_index", 2.5, 2},
        {"timeline_running", -1, 0},
        {"timeline_running", 0.5, 0},
        {"timeline_running", 1, 1},
        {"timeline_loop", 2, 1},
        {"iap_data", KEEPS, -1},
        {"event_data", KEEPS, -1},
        {"async_load", KEEPS, -1},
        {"webgl_enabled", KEEPS, 1},

        {"score", 2.5, 2},
        {"score", -3.5, -4},
        {"score", 3e9, 2147483647},
        {"lives", KEEPS, -1},
        {"health", KEEPS, 100},
        {"health", 33.3, 33.3},
        {"show_score", KEEPS, 1},
        {"show_score", 0.5, 0},
        {"show_lives", 1, 1},
        {"show_health", -1, 0},
        {"cursor_sprite", KEEPS, -1},
        {"transition_kind", 3, 0},
        {"transition_steps", 3, 0},
        {"event_type", KEEPS, 0},
        {"event_number", KEEPS, 0},
        {"event_object", KEEPS, -1},
        {"event_action", KEEPS, 0},
        {"instance_count", KEEPS, 1},
        {"error_occurred", 0.4, 0},
        {"error_occurred", 0.5, 1},
        {"argument_relative", KEEPS, 0},
        {"argument_count", KEEPS, 0},
        {"os_type", KEEPS, 0},
        {"os_device", KEEPS, -1},
        {"os_browser", KEEPS, -1},
        {"application_surface", KEEPS, -17899859},
    };
    for (const auto& test : cases) {
        if (test.written != KEEPS) Set(instance, test.name, RValue::Real(test.written));
        EXPECT_EQ(Get(instance, test.name).real, test.read) << test.name << " = " << test.written;
    }
    EXPECT_TRUE(Game.showScoreWritten);
    ErrorOccurred = false;
}

TEST_F(Variables, HaveFixedIds) {
    EXPECT_EQ(BuiltIn_InstanceVarCount, 90);
    const std::pair<const char*, int> places[] = {
        {"x", 0},         {"async_load", 53},  {"sequence_instance", 89},
        {"argument", 91}, {"argument15", 107}, {"room_height", 133},
        {"os_type", 208}};
    for (const auto& [name, id] : places) {
        EXPECT_EQ(Variable_BuiltIn_Find(name), id) << name;
        EXPECT_STREQ(Variable_BuiltIn_GetName(id), name);
    }
    EXPECT_EQ(Variable_BuiltIn_Find("xyz"), -1);
    RValue out;
    for (int none : {-1, Variable_BuiltIn_Count()}) {
        EXPECT_STREQ(Variable_BuiltIn_GetName(none), "<unknown built-in variable>");
        EXPECT_FALSE(Variable_BuiltIn_Get(instance, none, WHOLE_VALUE, out));
        EXPECT_FALSE(Variable_BuiltIn_Set(instance, none, WHOLE_VALUE, RValue::Real(1)));
    }
}

TEST_F(Variables, OfInstancesBelongToInstancesAndMayBeReadOnly) {
    EXPECT_EQ(ErrorOfSetting("object_index"), "unable to set built in variable object_index\n");
    ScopedValue structure;
    Struct_NewValue(structure);
    EXPECT_EQ(Get(structure.object, "id").real, -1);
    EXPECT_EQ(Get(structure.object, "x").kind, VALUE_UNSET);
    Variable_SetValue(structure.object, Variable_BuiltIn_Find("x"), WHOLE_VALUE, RValue::Real(8));
    RValue own;
    EXPECT_TRUE(Variable_GetValue(structure.object, Variable_BuiltIn_Find("x"), WHOLE_VALUE, own));
    EXPECT_EQ(own.real, 8);
}

TEST_F(Variables, OfListsTakeTheirFirstElementForABadIndex) {
    Set(instance, "alarm", RValue::Real(2.9), 3);
    EXPECT_EQ(Get(instance, "alarm", 3).real, 2);
    for (int index : {-1, 12, WHOLE_VALUE}) {
        Set(instance, "alarm", RValue::Real(index & 31), index);
        EXPECT_EQ(instance->alarm[0], index & 31);
    }
    EXPECT_EQ(Get(instance, "instance_id", 0).real, 100001);
    EXPECT_EQ(Get(instance, "instance_id", 1).real, -4);
    EXPECT_EQ(Get(instance, "instance_id").real, -4);
}

TEST_F(Variables, TellWhereTheBoxEnds) {
    instance->bbox_left = instance->bbox_right = 32;
    instance->Set(INSTANCE_BBOX_DIRTY, false);
    EXPECT_EQ(Get(instance, "bbox_left").real, 32);
    EXPECT_EQ(Get(instance, "bbox_right").real, 32 - static_cast<double>(1e-5f));
    InclusiveBBoxCollision = true;
    EXPECT_EQ(Get(instance, "bbox_right").real, 32);
    InclusiveBBoxCollision = false;
}

TEST_F(Variables, ThatStayTheSameDisturbNothing) {
    instance->Set(INSTANCE_BBOX_DIRTY, false);
    for (const char* name : {"x", "y", "image_xscale", "image_angle", "mask_index", "hspeed", "speed"})
        Set(instance, name, Get(instance, name));
    EXPECT_FALSE(instance->Has(INSTANCE_BBOX_DIRTY));
    EXPECT_TRUE(instance->Has(INSTANCE_SIMPLE_DRAW));
    Set(instance, "image_angle", RValue::Real(std::nan("")));
    EXPECT_TRUE(instance->Has(INSTANCE_BBOX_DIRTY));
    EXPECT_FALSE(instance->Has(INSTANCE_SIMPLE_DRAW));

    Set(instance, "depth", RValue::Real(3));
    Set(instance, "depth", RValue::Real(4));
    EXPECT_EQ(DepthChangeList.Count(), 1);
}

TEST_F(Variables, CallTheEventsOfLostLivesAndHealthOnce) {
    Log(0, EVENT_OTHER, OTHER_NO_MORE_LIVES);
    Log(0, EVENT_OTHER, OTHER_NO_MORE_HEALTH);
    for (double lives : {-5, 3, 0, 0, -2})
        Set(instance, "lives", RValue::Real(lives));
    EXPECT_EQ(TakeLog(), "1:7.6");
    for (double health : {0.5, 0.0, -1.0})
        Set(instance, "health", RValue::Real(health));
    EXPECT_EQ(TakeLog(), "1:7.9");
}

TEST_F(Variables, HoldTextsAndNothingElse) {
    EXPECT_STREQ(RValue_GetText(Get(instance, "caption_health")), "Health: ");
    for (const char* name : {"caption_score", "caption_lives", "caption_health", "error_last"}) {
        Set(instance, name, ScopedValue("text"));
        EXPECT_STREQ(RValue_GetText(Get(instance, name)), "text");
        Set(instance, name, RValue::Real(5));
        const ScopedValue left = Get(instance, name);
        EXPECT_EQ(RValue_GetKind(left), VALUE_STRING);
        EXPECT_STREQ(RValue_GetText(left), "");
    }
}

TEST_F(Variables, GiveScriptsTheirArguments) {
    RValue arguments[] = {RValue::Real(7), RValue::Real(8)};
    VM_ArgumentArea = arguments;
    VM_ArgumentCount = 2;
    EXPECT_EQ(Get(instance, "argument1").real, 8);
    EXPECT_EQ(Get(instance, "argument", 1).real, 8);
    EXPECT_EQ(Get(instance, "argument2").kind, VALUE_UNDEFINED);
    for (int index : {2, -1, WHOLE_VALUE})
        EXPECT_EQ(ErrorOf([=, this] { Get(instance, "argument", index); }),
                  "illegal access of argument, argument is not provided to script");
    Set(instance, "argument0", RValue::Real(1));
    Set(instance, "argument5", RValue::Real(1));
    Set(instance, "argument", RValue::Real(2), 1);
    EXPECT_EQ(arguments[0].real, 1);
    EXPECT_EQ(arguments[1].real, 2);
    VM_ArgumentArea = nullptr;
    VM_ArgumentCount = 0;
}

TEST_F(Variables, KnowConstantsAndTheClock) {
    EXPECT_TRUE(std::isnan(Get(instance, "NaN").real));
    EXPECT_EQ(Get(instance, "infinity").real, std::numeric_limits<double>::infinity());
    EXPECT_EQ(Get(instance, "undefined").kind, VALUE_UNDEFINED);
    EXPECT_EQ(Get(instance, "pointer_null").pointer, nullptr);
    EXPECT_EQ(Get(instance, "pointer_invalid").int64, -1);
    EXPECT_GE(Get(instance, "current_year").real, 2024);
    EXPECT_LE(Get(instance, "current_month").real, 12);
}

} // namespace

// A struct that is passed as a number or a text is converted by game code, which may take away the very thing
// that the function is about. Much of what goes wrong here is found by the sanitizers.
#include <functional>

#include "support/function_cases.h"
#include "support/played_game.h"
#include "value/objects/properties.h"

namespace {

std::function<void()> Meddling;

// Stands for 0.
Value Meddler(std::function<void()> meddling) {
    Meddling = std::move(meddling);
    const auto convert = [](RValue& result, CInstance*, CInstance*, int, RValue*) {
        Meddling();
        result = RValue::Real(0);
    };
    WZObjectBase* object = JS_NewFunctionObject(convert, 0, false);
    for (const char* name : {"valueOf", "toString"})
        object->AddObject(name, JS_NewFunctionObject(convert, 0, false), PROPERTY_NORMAL);
    return RValue::Object(object);
}

class MeddlingArguments : public testing::Test {
    static packer::GameBuilder TwoRooms() {
        packer::GameBuilder game;
        game.sprites = {{.name = "spr", .frames = {packer::DrawPicture({"#"})}}};
        game.rooms = {{.name = "first", .views = {{}}}, {.name = "second"}};
        return game;
    }
    PlayedGame played{TwoRooms()};
};

TEST_F(MeddlingArguments, DestroyTheCamera) {
    Value camera = 0;
    const Value meddler = Meddler([&] { Call("camera_destroy", {camera}); });
    for (Case one : std::vector<Case>{{"camera_set_view_pos", {1, meddler}, "-1"},
                                      {"camera_set_view_speed", {meddler, 1}, "-1"},
                                      {"camera_set_view_angle", {meddler}, "-1"},
                                      {"camera_set_view_target", {meddler}, "-1"},
                                      {"camera_set_view_mat", {ArrayOf(std::vector(16, meddler))}, "-1"}}) {
        camera = Call("camera_create");
        one.arguments.insert(one.arguments.begin(), camera);
        Check({one, {"camera_get_view_x", {camera}, "-1"}});
    }
}

TEST_F(MeddlingArguments, CutTheMatrixShort) {
    Value matrix = 0;
    matrix = ArrayOf(std::vector(16, Meddler([&] { Call("array_resize", {matrix, 1}); })));
    Check({{"camera_set_proj_mat",
            {Call("camera_create"), matrix},
            "error: camera_set_proj_mat() - must be 16 entries in array"}});
}

TEST_F(MeddlingArguments, DeleteWhatTheOtherArgumentsName) {
    Call("vertex_format_begin");
    Call("vertex_format_add_custom", {1, 1});
    const Value format = Call("vertex_format_end");
    const std::string noBuffer = "error: VERTEX BUILDER: Illegal vertex buffer specified.",
                      noFixture = "error: The physics fixture does not exist",
                      noSprite = "error: Trying to draw non-existing sprite.";
    const Case sprite{"sprite_duplicate", {0}}, fixture{"physics_fixture_create"},
        buffer{"vertex_create_buffer"};
    const struct {
        Case make;
        const char* remove;
        const char* function;
        int othersBehind;
        std::string answer;
    } cases[] = {
        {sprite, "sprite_delete", "draw_sprite", 2, noSprite},
        {sprite, "sprite_delete", "draw_sprite_stretched", 4, noSprite},
        {sprite, "sprite_delete", "sprite_set_offset", 1, "undefined"},
        {sprite, "sprite_delete", "sprite_merge", 0, "error: Cannot merge to or from non-existing sprite"},
        {fixture, "physics_fixture_delete", "physics_fixture_set_density", 0, noFixture},
        {buffer, "vertex_delete_buffer", "vertex_float1", 0, noBuffer},
    };
    for (const auto& c : cases) {
        const Value made = Call(c.make.function, c.make.arguments);
        if (c.make.function == buffer.function) Call("vertex_begin", {made, format});
        std::vector<Value> arguments = {made, Meddler([&] { Call(c.remove, {made}); })};
        arguments.resize(arguments.size() + c.othersBehind, 0);
        Check({{c.function, arguments, c.answer}});
    }
}

TEST_F(MeddlingArguments, CutTheListOfValuesShort) {
    const struct {
        size_t count;
        Case call;
    } cases[] = {
        {16, {"matrix_stack_set", {}, "error: matrix_stack_set() - Illegal matrix"}},
        {4, {"gpu_set_colourwriteenable", {}, "undefined"}},
        {4, {"shader_set_uniform_f_array", {0}, "error: Illegal array count"}},
    };
    for (auto [count, call] : cases) {
        Value list = 0;
        list = ArrayOf(std::vector(count, Meddler([&] { Call("array_resize", {list, 0}); })));
        call.arguments.push_back(list);
        Check({call});
    }
}

TEST_F(MeddlingArguments, DeleteThePathOrReplaceTheRoom) {
    for (const auto& [function, answer] : {std::pair{"path_get_point_x", "-1"},
                                           {"path_get_x", "-1"},
                                           {"path_append", "error: Appending to non-existing path."}}) {
        const Value path = Call("path_add");
        Check({{function, {path, Meddler([&] { Call("path_delete", {path}); })}, answer}});
    }
    const Value meddler = Meddler([] { Call("room_assign", {0, 1}); });
    Check({{"room_get_camera", {0, meddler}, "-1"}, {"room_set_caption", {0, meddler}, "undefined"}});
}

} // namespace

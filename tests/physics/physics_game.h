// A room with a physics world of 0.1 metres to the pixel, and objects for it. Tests make the instances.
#pragma once

#include <gmock/gmock.h>

#include "object/instances/instance_services.h"
#include "script/builtin_variables.h"
#include "support/function_cases.h"
#include "support/played_game.h"

class PhysicsGame : public testing::Test {
  protected:
    // Boxes are 20 pixels wide, the ground 2,000; all of these collide, but for the ghost. The bare one has
    // no body until it is bound one.
    enum Kind { BOX, GROUND, BALL, GHOST, BARE };

    static packer::GameBuilder Describe(const std::string& boxOnGround = "exit.i") {
        const auto box = [](float width, float density) {
            return packer::ObjectPhysics{
                .points = {{-width / 2, -10}, {width / 2, -10}, {width / 2, 10}, {-width / 2, 10}},
                .density = density,
                .restitution = 0,
                .linearDamping = 0,
                .angularDamping = 0};
        };
        packer::GameBuilder game;
        game.sprites = {{.name = "dot", .frames = {packer::DrawPicture({"##", "##"})}}};
        game.objects = {
            {.name = "box",
             .sprite = "dot",
             .events = {{"Collision ground", boxOnGround}, {"Collision box", "exit.i"}},
             .physics = box(20, 0.5f)},
            {.name = "ground",
             .sprite = "dot",
             .events = {{"Collision box", Note("ground")}},
             .physics = box(2000, 0)},
            {.name = "ball",
             .sprite = "dot",
             .events = {{"Collision ground", "exit.i"}, {"Collision bare", "exit.i"}},
             .physics = packer::ObjectPhysics{.shape = 0, .points = {{4, 0}, {8, 8}}}},
            {.name = "ghost", .sprite = "dot", .physics = box(20, 1)},
            {.name = "bare", .events = {{"Collision ground", "exit.i"}}},
        };
        game.rooms = {{.name = "first", .layers = {{.name = "Things"}}, .physics = packer::RoomPhysics{}},
                      {.name = "second", .layers = {{.name = "Things"}}, .physics = packer::RoomPhysics{}},
                      {.name = "plain", .layers = {{.name = "Things"}}}};
        return game;
    }
    void Start(packer::GameBuilder description = Describe(), std::unique_ptr<GpuDevice> device = nullptr) {
        game.emplace(std::move(description), std::move(device));
    }

    static CInstance* Make(Kind kind, float x, float y) { return Instance_CreateAtDepth(kind, x, y, 0); }
    static double Get(CInstance* instance, const char* variable) {
        ScopedValue value;
        Variable_BuiltIn_Get(instance, Variable_BuiltIn_Find(variable), WHOLE_VALUE, value);
        return value.kind == VALUE_REAL ? value.real : NAN;
    }
    // These two answer the error, if there is one.
    static std::string Set(CInstance* instance, const char* variable, double value) {
        try {
            Variable_BuiltIn_Set(instance, Variable_BuiltIn_Find(variable), WHOLE_VALUE, RValue::Real(value));
        } catch (const WZZVLException& error) {
            return error.what();
        }
        return "";
    }
    static std::string CallAs(CInstance* self, const char* function, const std::vector<Value>& arguments) {
        std::string error;
        const Value answer = CallFunction(function, arguments, error, self);
        return error.empty() ? Show(answer) : error;
    }
    static Value BoxFixture(double halfWidth, double halfHeight, double density) {
        const Value fixture = Call("physics_fixture_create");
        Call("physics_fixture_set_box_shape", {fixture, halfWidth, halfHeight});
        Call("physics_fixture_set_density", {fixture, density});
        return fixture;
    }
    static CInstance* MakeChain(const std::vector<std::pair<double, double>>& points) {
        const Value fixture = Call("physics_fixture_create");
        Call("physics_fixture_set_chain_shape", {fixture, false});
        for (const auto& [x, y] : points)
            Call("physics_fixture_add_point", {fixture, x, y});
        CInstance* chain = Make(BARE, 0, 0);
        Call("physics_fixture_bind", {fixture, chain->id});
        return chain;
    }

    std::optional<PlayedGame> game;
};

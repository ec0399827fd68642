// A little game with all that a saved frame holds: players with structs, arrays and methods, shots that
// bounce, collide, sort themselves by depth, take to a path, fall asleep and end in several ways. Each event
// stirs something into the referee's trail, so two runs agree on it only when all events came in the same
// order.
#pragma once

#include <string>
#include <vector>

#include "runner/saves/eventful_game.h"

namespace skirmish {

using Code = std::string;
using eventful::Do, eventful::Number, eventful::Set;

enum Object { REFEREE, PLAYER, SHOT, SPARK, BULLET, WALL };
constexpr int VERDICT_FRAME = 600;

inline Code Get(const Code& variable) { return "push.v " + variable + "\n"; }
inline Code Put(const Code& variable, const Code& value) { return value + "pop.v.v " + variable + "\n"; }
inline Code Text(const Code& text) { return "push.s \"" + text + "\"\nconv.s.v\n"; }
inline Code Op(const Code& left, const Code& name, const Code& right) {
    return left + right + name + ".v.v\n";
}
inline Code Ask(const Code& function, const std::vector<Code>& arguments = {}) {
    Code code;
    for (const Code& argument : arguments)
        code = argument + code;
    return code + "call.i " + function + " " + std::to_string(arguments.size()) + "\n";
}
inline Code Tell(const Code& function, const std::vector<Code>& arguments) {
    return Ask(function, arguments) + "popz.v\n";
}
inline Code When(const Code& left, const Code& right, const Code& then) {
    static int labels = 0;
    const Code end = "end" + std::to_string(++labels);
    return left + right + "set.v.v ==\nbf " + end + "\n" + then + end + ":\n";
}
inline Code Every(int frames, int offset, const Code& then) {
    return When(Op(Get("builtin.rollback_current_frame"), "mod", Number(frames)), Number(offset), then);
}
inline Code Stir(const Code& value) {
    const Code grown = Op(Op(Get("0.trail"), "mul", Number(31)), "add", value);
    return Put("0.trail", Op(Ask("abs", {grown}), "mod", Number(1000003)));
}

inline packer::Object Player() {
    const Code create =
        Put("self.x", Op(Op(Get("self.player_id"), "mul", Number(20)), "add", Number(20))) +
        Set("self.y", 40) +
        Put("self.list", Ask("@@NewZVLArray@@", {Number(1), Text("two"), Ask("int64", {Number(3)})})) +
        Put("self.bag", Ask("@@NewObject@@", {Text("count"), Number(0), Text("list"), Get("self.list"),
                                              Text("owner"), Ask("@@This@@")})) +
        Tell("variable_struct_set", {Get("self.bag"), Text("itself"), Get("self.bag")}) +
        Put("self.same", Get("self.bag")) +
        Put("self.count", Ask("method", {Ask("@@This@@"), "push.i function count_up\nconv.i.v\n"}));
    const auto input = [](const Code& label) { return Ask("rollback_get_input") + Get("value." + label); };
    const auto fire = [](int object) {
        return Tell("instance_create_depth", {Get("self.x"), Get("self.y"), Number(5), Number(object)});
    };
    const Code step =
        Put("self.x", Ask("clamp", {Op(Get("self.x"), "add", Op(input("right"), "sub", input("left"))),
                                    Number(10), Number(80)})) +
        When(input("space_pressed"), Number(1), fire(SPARK)) +
        When(input("z_released"), Number(1), fire(BULLET)) + Ask("@@This@@") + Get("self.count") +
        "call.v 0\npopz.v\n" + Stir(Get("self.same") + Get("value.count")) + Stir(Get("self.x"));
    return {.name = "obj_player",
            .sprite = "spr",
            .managed = true,
            .events = {{"Create", create}, {"Step", step}}};
}

inline packer::Object Shot() {
    const Code create = Put("self.direction", Ask("random", {Number(360)})) + Set("self.speed", 2) +
                        Put("self.luck", Ask("irandom", {Number(1000)})) + Do("alarm_set", {0, 40}) +
                        Tell("alarm_set", {Number(1), Ask("irandom", {Number(90)})});
    return {.name = "obj_shot",
            .sprite = "spr",
            .managed = true,
            .events = {
                {"Create", create},
                {"Step", Stir(Get("self.depth")) + Put("self.depth", Op(Get("self.y"), "div", Number(-3)))},
                {"Collision obj_wall", Do("move_bounce_solid", {0})},
                {"Collision obj_shot", Stir(Get("other.luck"))},
                {"Alarm 0", Do("instance_destroy")},
                {"Alarm 1", Do("path_start", {0, 1, 1, 0})},
                {"Draw", Do("random", {1}) + Do("draw_self")}}};
}

// `start` is the room's code.
inline packer::GameBuilder Skirmish(const Code& start, bool layers = true) {
    packer::GameBuilder game{.layers = layers};
    const packer::Picture square(8, 8, 0xFF8040FF);
    game.sprites = {{.name = "spr", .frames = {square, square, square}}};
    game.paths = {{.name = "pth", .points = {{0, 0}, {20, 10}, {-10, 20}}}};
    game.scripts = {{"count_up", Tell("variable_struct_set",
                                      {Get("self.bag"), Text("count"),
                                       Op(Get("self.bag") + Get("value.count"), "add", Number(1))})}};
    const Code refereeStep = Every(3, 0, Do("instance_create_depth", {50, 30, 5, SPARK})) +
                             Every(17, 3, Do("instance_deactivate_object", {SPARK})) +
                             Every(17, 6, Do("instance_activate_object", {SPARK})) +
                             Every(11, 0, Do("position_destroy", {55, 22})) +
                             When(Get("builtin.rollback_current_frame"), Number(VERDICT_FRAME),
                                  Put("self.verdict", Get("self.trail")));
    game.objects = {
        {.name = "obj_referee",
         .managed = true,
         .events = {{"Create", Set("self.trail", 1) + Set("self.verdict", 0)}, {"EndStep", refereeStep}}},
        Player(),
        Shot(),
        {.name = "obj_spark", .sprite = "spr", .parent = "obj_shot", .managed = true},
        {.name = "obj_bullet", .sprite = "spr", .parent = "obj_shot", .managed = true},
        {.name = "obj_wall", .sprite = "spr", .solid = true}};

    std::vector<packer::Instance> placed = {{"obj_referee"}};
    for (int place = 0; place < 96; place += 8)
        placed.insert(placed.end(),
                      {{"obj_wall", place, 0}, {"obj_wall", place, 72}, {"obj_wall", 0, place}});
    packer::Room room{.name = "room", .width = 100, .height = 80};
    room.creationCode = Do("rollback_define_player", {PLAYER}) + start;
    if (layers)
        room.layers = {{.name = "Instances", .instances = placed}};
    else
        room.instances = placed;
    game.rooms = {room};
    return game;
}

} // namespace skirmish

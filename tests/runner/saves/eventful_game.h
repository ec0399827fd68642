// A little game with something of everything that a save holds. Its movers bounce, collide, sort themselves
// by depth, multiply and die, and each event stirs the mover's id into global.trail: two runs agree on it
// only when all events came in the same order.
#pragma once

#include <string>

#include "data/save_stream.h"
#include "packer/game_builder.h"
#include "runner/saves/saved_game.h"

namespace eventful {

constexpr int MOVER = 1, WALKER = 2;
constexpr int KEPT_ROOM = 0, OTHER_ROOM = 1;

inline std::string Number(int number) { return "push.i " + std::to_string(number) + "\nconv.i.v\n"; }
inline std::string Set(const std::string& variable, int number) {
    return Number(number) + "pop.v.v " + variable + "\n";
}
inline std::string Do(const std::string& function, const std::vector<int>& arguments = {}) {
    std::string code;
    for (size_t left = arguments.size(); left > 0; --left)
        code += Number(arguments[left - 1]);
    return code + "call.i " + function + " " + std::to_string(arguments.size()) + "\npopz.v\n";
}
inline std::string Stir(int factor) {
    return "push.v global.trail\n" + Number(factor) + "mul.v.v\npush.v self.id\nadd.v.v\n" + Number(1000003) +
           "mod.v.v\npop.v.v global.trail\n";
}

inline packer::GameBuilder EventfulGame(bool layers) {
    packer::GameBuilder game{.layers = layers};
    const packer::Picture square(8, 8, 0xFF8040FF);
    game.sprites = {{.name = "spr", .frames = {square, square, square}}};
    game.backgrounds = {
        {.name = "tiles", .picture = square, .tiles = packer::TileGrid{.width = 4, .height = 4}}};
    game.paths = {{.name = "pth", .points = {{0, 0}, {50, 10}, {20, 40}}}};
    game.timelines = {{.name = "tml", .moments = {{3, Stir(7)}, {17, Stir(11)}}}};
    game.globalCode = {{"start", Set("global.trail", 1) + Set("global.health", 3)}};
    const std::string age = "push.v self.age\n" + Number(1) + "add.v.v\npop.v.v self.age\n";
    const std::string sort = "push.v self.y\nneg.v\npop.v.v self.depth\n";
    const std::string turn = "push.v self.direction\n" + Number(170) + "add.v.v\npop.v.v self.direction\n";
    const std::string drift = "push.v global.trail\npop.v.v self.direction\n" + Set("self.speed", 2);
    const std::string breed = Do("instance_create_depth", {40, 30, 5, MOVER});
    game.objects = {
        {.name = "obj_base", .events = {{"BeginStep", Stir(3)}}},
        {.name = "obj_mover",
         .sprite = "spr",
         .parent = "obj_base",
         .events = {{"Create", Stir(37) + drift + Set("self.age", 0) + Do("alarm_set", {0, 70})},
                    {"Step", age + sort + Stir(31)},
                    {"Boundary", turn},
                    {"Collision obj_walker", age},
                    {"Alarm 0", breed + Do("instance_destroy")}}},
        {.name = "obj_walker",
         .sprite = "spr",
         .parent = "obj_base",
         .events = {{"Create", Do("path_start", {0, 1, 1, 0}) + Set("self.timeline_index", 0) +
                                   Set("self.timeline_loop", 1) + Set("self.timeline_running", 1)},
                    {"Draw", Stir(13) + Do("draw_self")}}}};

    packer::Room room{.name = "room_kept", .caption = "Kept", .width = 100, .height = 80, .persistent = true};
    room.views = {{.width = 64, .height = 48, .portWidth = 64, .portHeight = 48, .follow = "obj_walker"}};
    const std::vector<packer::Instance> crowd = {{"obj_walker", 20, 20}, {"obj_mover", 30, 30},
                                                 {"obj_walker", 25, 20}, {"obj_mover", 60, 10},
                                                 {"obj_walker", 30, 25}, {"obj_mover", 10, 60}};
    if (layers) {
        room.layers = {
            {.name = "Actors", .instances = crowd},
            {.name = "Assets",
             .sprites = {{.sprite = "spr", .name = "Tree", .speed = 0.25f}, {.sprite = "spr", .x = 4}},
             .tiles = {{.picture = "spr", .x = 2}, {.picture = "spr", .x = 6}}},
            {.name = "Map", .speedX = 0.125f, .tilemap = packer::Tilemap{"tiles", 2, {1, 0, 3, 2}}},
            {.name = "Sky", .background = packer::BackgroundElement{.sprite = "spr"}}};
    } else {
        room.instances = crowd;
        room.backgrounds = {{.background = "tiles", .speedX = 1}};
        room.tiles = {{.picture = "tiles", .x = 2}, {.picture = "tiles", .x = 6, .depth = -50}};
    }
    game.rooms = {room, room};
    game.rooms[OTHER_ROOM].name = "room_other";
    game.rooms[OTHER_ROOM].persistent = false;
    return game;
}

using Bytes = std::vector<uint8_t>;

inline Bytes Save() {
    SaveWriter writer;
    GameSave_Write(writer);
    return {writer.Bytes().begin(), writer.Bytes().end()};
}

} // namespace eventful

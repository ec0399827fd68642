// A game of two travellers who know each other. It has what most games have and a save cannot simply copy:
// structs, functions in variables, timers, and the numbers of a tilemap and a sprite.
#pragma once

#include "packer/game_builder.h"
#include "support/script_pieces.h"

namespace journey {

using namespace pieces;

inline const Expression SELF = Call("@@This@@");

// What the hero sees: of the map, the tree and the friend, how often the timer and the alarm have rung, and
// what is in the belt.
inline Statement NoteSights() {
    const Place friendly = Self("friendly");
    const Expression sights =
        Array({Call("tilemap_get", {Self("map"), 1, 0}), Call("layer_sprite_get_sprite", {Self("tree")}),
               friendly("age"), friendly("hero")("rung"), friendly("company")[1]("age"), Self("ticks"),
               Self("rung"), Self("belt")("name")});
    return Set(Global("notes"), Global("notes") + Call("string", {sights}) + " ");
}

inline packer::GameBuilder Game() {
    packer::GameBuilder game;
    game.sprites = {{.name = "spr", .frames = {packer::Picture(8, 8, 0xFF8040FF)}}};
    game.backgrounds = {{.name = "tiles",
                         .picture = packer::Picture(8, 8, 0xFF8040FF),
                         .tiles = packer::TileGrid{.width = 4, .height = 4}}};
    game.scripts = {{"item", Body(1, {Set(Self("name"), Argument(0))}), true},
                    {"tick", Body(0, {Increase(Self("ticks"), 1)})}};
    const Expression timer = Call(
        "time_source_create", {1, 1, 1, Call("method", {SELF, Function("tick")}), Array({}), Expression(-1)});
    game.objects = {
        {.name = "obj_hero",
         .events = {{"Create",
                     Joined({Set(Global("hero"), SELF), Set(Self("belt"), New("item", {"rope"})),
                             Set(Self("map"), Call("layer_tilemap_get_id", {"Map"})),
                             Set(Self("tree"), Call("layer_sprite_get_id", {"Art", "Tree"})),
                             Set(Self("ticks"), 0), Set(Self("rung"), 0), Do(Call("alarm_set", {0, 2})),
                             Do(Call("time_source_start", {timer}))})},
                    {"Alarm 0", Increase(Self("rung"), 1) + Do(Call("alarm_set", {0, 2}))},
                    {"Step", If(Equal(Self("belt"), UNDEFINED), {Set(Self("belt"), New("item", {"new"}))})},
                    {"EndStep", NoteSights()}}},
        {.name = "obj_friend",
         .events = {{"Create", Joined({Set(Self("age"), 0), Set(Self("hero"), Global("hero")),
                                       Set(Self("company"), Array({Global("hero"), SELF})),
                                       Set(Global("hero")("friendly"), SELF)})},
                    {"Step", Increase(Self("age"), 1)}}}};
    game.rooms = {{.name = "room_title"}, {.name = "room_road"}};
    game.rooms[1].layers = {{.name = "Actors", .instances = {{"obj_hero", 20, 10}, {"obj_friend"}}},
                            {.name = "Art", .sprites = {{.sprite = "spr", .name = "Tree"}}},
                            {.name = "Map", .tilemap = packer::Tilemap{"tiles", 2, {1, 3}}}};
    return game;
}

constexpr int TITLE = 0, ROAD = 1;

} // namespace journey

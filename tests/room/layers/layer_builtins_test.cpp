// The functions on layers, elements and tilemaps, called in a little game that runs.
#include <gmock/gmock.h>

#include "room/layers/layers.h"
#include "room/live_room.h"
#include "support/function_cases.h"
#include "support/played_game.h"
#include "value/objects/properties.h"

namespace {

constexpr int PARENT = 0, CHILD = 1, PHOENIX = 2, FIRST = 100001, SECOND = 100002;

packer::GameBuilder LayeredGame() {
    packer::GameBuilder game;
    const packer::Picture dot = packer::DrawPicture({"#"});
    game.sprites = {{.name = "spr", .frames = {dot, dot, dot, dot}}};
    game.backgrounds = {{.name = "tiles",
                         .picture = packer::DrawPicture({"########", "########"}),
                         .tiles = packer::TileGrid{.width = 2, .height = 2}},
                        {.name = "wide_tiles",
                         .picture = packer::Picture(110, 55),
                         .tiles = packer::TileGrid{.width = 110, .height = 55}}};
    const std::string rise = "push.i 2\nconv.i.v\npush.s \"Actors\"\nconv.s.v\npush.i 0\nconv.i.v\n"
                             "push.i 0\nconv.i.v\ncall.i instance_create_layer 4\npopz.v\n";
    game.objects = {{.name = "obj_parent", .events = {{"Destroy", Note("destroyed")}}},
                    {.name = "obj_child", .parent = "obj_parent"},
                    {.name = "obj_phoenix", .events = {{"Destroy", rise}}}};
    game.scripts = {{"scr_begin", Note("begin")}};
    const std::vector<packer::Layer> layers = {
        {.name = "Actors",
         .depth = 0,
         .instances = {{.object = "obj_child", .id = FIRST}, {.object = "obj_child", .id = SECOND}}},
        {.name = "Assets", .depth = 100, .sprites = {{.sprite = "spr", .name = "Tree"}}},
        {.name = "Ground", .depth = 200, .x = 10, .tilemap = packer::Tilemap{"tiles", 3, {1, 2, 3, 0, 0, 1}}},
        {.name = "Sky", .depth = 300, .background = packer::BackgroundElement{"spr"}}};
    game.rooms = {{.name = "first", .layers = layers}, {.name = "second", .layers = {{.name = "Other"}}}};
    return game;
}

class LayerFunctions : public testing::Test {
  protected:
    // What the call writes to the console.
    static std::string Said(const char* function, const std::vector<Value>& arguments) {
        testing::internal::CaptureStdout();
        Call(function, arguments);
        return testing::internal::GetCapturedStdout();
    }
    static Value Id(const char* layer) { return Call("layer_get_id", {layer}); }

    PlayedGame played{LayeredGame()};
};

TEST_F(LayerFunctions, LayersAreMadeFoundAndChanged) {
    const Value made = Call("layer_create", {100}), named = Call("layer_create", {-5, "Front"});
    char name[32];
    std::snprintf(name, sizeof name, "_LAYER_%X", int(made.real));
    Call("instance_create_depth", {0, 0, 50, CHILD});
    Check({
        {"layer_get_id", {name}, Show(made)},
        {"layer_get_id", {made}, "-1"},
        {"layer_get_id_at_depth", {100}, Show(ArrayOf({Id("Assets"), made}))},
        {"layer_get_id_at_depth", {50}, "[-1]"},
        {"layer_get_all",
         {},
         Show(ArrayOf({named, Id("Actors"), Id("Assets"), made, Id("Ground"), Id("Sky")}))},
        {"layer_get_name", {named}, "'Front'"},
        {"layer_x", {"front", 2.5}, "-1"},
        {"layer_get_x", {named}, "2.5"},
        {"layer_get_x", {"nowhere"}, "0"},
        {"layer_get_shader", {named}, "-1"},
        {"layer_set_visible", {named, false}, "-1"},
        {"layer_get_visible", {named}, "0"},
        {"layer_depth", {"Actors", 250}, "-1"},
        {"layer_get_all",
         {},
         Show(ArrayOf({named, Id("Assets"), made, Id("Ground"), Id("Actors"), Id("Sky")}))},
        {"layer_destroy", {"Front"}, "-1"},
        {"layer_exists", {named}, "0"},
        {"layer_force_draw_depth", {true, 20000}, "undefined"},
        {"layer_get_forced_depth", {}, "16000"},
        {"layer_script_begin", {"Sky", 0}, "-1"},
        {"layer_get_script_begin", {"Sky"}, "0"},
        {"layer_get_script_end", {"Sky"}, "-1"},
    });
    EXPECT_THAT(played.FrameNotes(), testing::StartsWith("begin"));
    EXPECT_EQ(CInstance_FindById(FIRST)->depth, 250);
    EXPECT_EQ(CInstance_FindById(FIRST)->layer, Id("Actors").real);
}

TEST_F(LayerFunctions, MisuseIsToldAsEachFunctionHasIt) {
    const Value empty = Call("layer_tilemap_create", {"Sky", 0, 0, 0, 65536, 65536});
    const Value bare = Call("layer_tilemap_create", {"Sky", 0, 0, 7, 1, 1});
    const Value map = Call("layer_tilemap_get_id", {"Ground"});
    const std::string noLayer = "() - could not find specified layer in current room";
    Check({
        {"layer_create", {}, "error: layer_create() - must have at least 1 argument"},
        {"layer_x", {"Sky"}, "error: layer_x() - wrong number of arguments"},
        {"layer_depth", {}, "error: layer_depth() - wrong number of parameters"},
        {"layer_script_end", {"Sky", "text"}, "error: layer_script_end :: invalid script reference"},
        {"layer_background_create", {"nowhere", 0}, "error: layer_background_create" + noLayer},
        {"layer_sprite_create", {"nowhere", 0, 0, 0}, "error: layer_sprite_create" + noLayer + "\n"},
        {"layer_add_instance", {"Sky", 7}, "error: layer_add_instance() - could not find specified instance"},
        {"layer_tile_get_x", {}, "error: \"layer_tile_get_x\"() - wrong number of arguments"},
        {"layer_tile_exists", {}, "error: layer_tile_exists() - takes one or two parameters"},
        {"tile_get_flip", {}, "error: tilemap_tile_get_flip() - wrong number of arguments"},
        {"tilemap_set", {}, "error: tilemap_set() - wrong number of arguments\n"},
        {"tilemap_get", {empty, 0, 0}, "error: tilemap_get() - tilemap element corrupted"},
        {"tilemap_set_at_pixel",
         {bare, 0, 0, 0},
         "error: tilemap_set_at_pixel() - could not find tileset for this map\n"},
        {"tileset_get_uvs", {7}, "error: Trying to get texture from non-existing background."},
        {"layer_sprite_x", {map, "not looked at"}, "-1"},
    });
    const Case lines[] = {
        {"layer_destroy", {"nowhere"}, "layer not found in current room"},
        {"layer_get_all_elements", {"nowhere"}, "can't find specified layer"},
        {"layer_has_instance", {"Sky", 999999}, "could not find specified instance"},
        {"layer_get_element_type", {-1}, "can't find specified element"},
        {"layer_element_move", {map, -1}, "can't find target layer"},
        {"layer_tilemap_get_id", {"nowhere"}, "specified tilemap not found"},
        {"tilemap_get", {-1, 0, 0}, "couldn't find specified tilemap"},
        {"tilemap_set", {empty, 1, 0, 0}, "tilemap is 0 by 0, not setting anything"},
        {"tilemap_set", {map, 4, 0, 0}, "tile index outside tile set size"},
        {"draw_tile", {0, 4, 0, 0, 0}, "tile index outside tile set count"},
    };
    for (const Case& line : lines)
        EXPECT_EQ(Said(line.function, line.arguments), line.function + ("() - " + line.answer) + "\n");
    EXPECT_EQ(Said("tilemap_get_width", {-1}) + Said("layer_get_y", {"nowhere"}), "");
}

TEST_F(LayerFunctions, ElementsKeepWhatIsSet) {
    const Value background = Call("layer_background_create", {"Assets", 0});
    const Value sprite = Call("layer_sprite_create", {"Assets", 3, 4, 0});
    const Value tile = Call("layer_tile_create", {"Assets", 3, 4, 0, 5, 6, 7, 8});
    const struct {
        std::string family;
        Value element;
        std::vector<std::string> fields;
    } families[] = {
        {"layer_background_", background, {"xscale", "yscale", "blend", "alpha", "speed", "sprite"}},
        {"layer_sprite_",
         sprite,
         {"index", "speed", "xscale", "yscale", "angle", "blend", "alpha", "x", "y"}},
        {"layer_tile_", tile, {"x", "y", "xscale", "yscale", "blend", "alpha"}},
    };
    EXPECT_EQ(Show(Call("layer_background_get_blend", {background})), "4294967295");
    Check({{"layer_background_index", {background, 5.9}, "-1"},
           {"layer_background_get_index", {background}, "1"}});
    for (const auto& [family, element, fields] : families) {
        for (size_t field = 0; field < fields.size(); ++field)
            Call((family + fields[field]).c_str(), {element, 10.0 + double(field)});
        for (size_t field = 0; field < fields.size(); ++field)
            Check({{(family + "get_" + fields[field]).c_str(), {element}, std::to_string(10 + field)}});
    }
    const Value tree = Call("layer_sprite_get_id", {"Assets", "TREE"});
    Check({
        {"layer_get_all_elements", {"Assets"}, Show(ArrayOf({tile, sprite, background, tree}))},
        {"layer_sprite_index", {sprite, 5.5}, "0"},
        {"layer_sprite_get_index", {sprite}, "5.5"},
        {"layer_sprite_get_xscale", {tile}, "1"},
        {"layer_background_get_visible", {-1}, "1"},
        {"layer_background_get_id", {"Assets"}, "-1"},
        {"layer_get_element_type", {Call("layer_background_get_id", {"Sky"})}, "1"},
        {"layer_tile_get_region", {tile}, "[5 6 7 8]"},
        {"layer_tile_exists", {sprite}, "1"},
        {"layer_tile_exists", {"Assets", sprite}, "0"},
        {"layer_element_move", {sprite, Id("Sky")}, "-1"},
        {"layer_sprite_exists", {"Assets", sprite}, "0"},
        {"layer_sprite_exists", {"Sky", sprite}, "1"},
        {"layer_sprite_destroy", {background}, "-1"},
        {"layer_background_exists", {"Assets", background}, "0"},
    });
}

TEST_F(LayerFunctions, TilemapsAnswerByCellAndByPixel) {
    const Value map = Call("layer_tilemap_get_id", {"Ground"});
    const Value huge = Call("layer_tilemap_create", {"Sky", 0, 0, 0, 65536, 65536});
    const Value wide = Call("layer_tilemap_create", {"Sky", 0, 0, 1, 3, 3});
    Check({
        {"tile_set_index", {0x30000000, 7}, "805306375"},
        {"tile_set_mirror", {0x10000001, 0.5}, "1"},
        {"tile_set_rotate", {2147483649.0, 1}, "-1073741823"},
        {"tile_get_flip", {805306375}, "1"},
        {"tile_get_empty", {0x40000000}, "1"},

        {"tilemap_get", {map, 2, 0}, "3"},
        {"tilemap_get", {map, 3, 0}, "-1"},
        {"tilemap_set", {map, 1, 3, 0}, "false"},
        {"tilemap_set", {map, -2147483646, 0, 1}, "true"},
        {"tilemap_get", {map, 0, 1}, "2147483650"},
        {"tilemap_x", {map, 100}, "-1"},
        {"tilemap_get_at_pixel", {map, 110, 0}, "1"},
        {"tilemap_get_at_pixel", {map, 109.9, 0}, "-1"},
        {"tilemap_get_at_pixel", {map, 116, 0}, "-1"},
        {"tilemap_get_at_pixel", {map, NAN, 0}, "-1"},
        {"tilemap_get_cell_x_at_pixel", {map, 115.9, 3}, "2"},
        {"tilemap_get_cell_y_at_pixel", {map, 115.9, 3}, "1"},
        {"tilemap_get_cell_x_at_pixel", {wide, 109.9, 0}, "0"},
        {"tilemap_get_cell_x_at_pixel", {wide, 110, 0}, "1"},
        {"tilemap_get_cell_y_at_pixel", {wide, 0, 55}, "1"},
        {"tilemap_set_mask", {map, 3}, "-1"},
        {"tilemap_set_at_pixel", {map, 0x102, 112, 2}, "true"},
        {"tilemap_set_width", {map, 2}, "-1"},
        {"tilemap_get", {map, 1, 1}, "258"},
        {"tilemap_clear", {map, 3}, "-1"},
        {"tilemap_get", {map, 1, 1}, "3"},
        {"tilemap_get_tile_height", {map}, "2"},
        {"tilemap_set_width", {huge, 2}, "-1"},
        {"tilemap_get", {huge, 1, 65535}, "0"},
        {"tileset_get_uvs", {0}, Show(Call("texture_get_uvs", {Call("tileset_get_texture", {0})}))},
    });
}

TEST_F(LayerFunctions, InstancesSleepMoveAndGoWithTheirLayer) {
    const auto living = [] { return Call("instance_number", {PARENT}).real; };
    Call("instance_deactivate_object", {FIRST}); // stands in front until the stage ends
    Call("instance_deactivate_layer", {"Actors"});
    EXPECT_EQ(living(), 0);
    played.Frames(1);
    Call("instance_activate_layer", {"Actors"});
    EXPECT_EQ(Call("instance_find", {PARENT, 0}).real, FIRST) << "already in the event that wakes them";
    Call("instance_deactivate_layer", {"Actors"});
    Call("instance_activate_object", {SECOND});
    Call("instance_activate_layer", {"Actors"});
    played.Frames(1);
    EXPECT_EQ(living(), 2);

    const Value alone = Call("instance_create_depth", {0, 0, 50, CHILD});
    const int32_t managed = CInstance_FindById(int32_t(alone.real))->layer;
    Check({
        {"layer_add_instance", {managed, alone}, "-1"},
        {"layer_has_instance", {managed, alone}, "1"},
        {"layer_add_instance", {"Sky", FIRST}, "-1"},
        {"layer_has_instance", {"Actors", FIRST}, "-1"},
        {"layer_has_instance", {"Sky", PARENT}, "1"},
        {"layer_has_instance", {"Sky", PHOENIX}, "-1"},
        {"layer_instance_get_instance", {Call("layer_background_get_id", {"Sky"})}, "-4"},
    });
    Check({{"layer_instance_get_instance",
            {Call("layer_get_all_elements", {"Sky"}).array->items[0]},
            "100001"}});
    Call("instance_create_layer", {0, 0, "Actors", PHOENIX});
    Call("layer_destroy_instances", {"Actors"});
    EXPECT_EQ(played.FrameNotes(), "destroyed");
    EXPECT_EQ(Call("instance_number", {PHOENIX}).real, 1) << "what a Destroy event makes stays";
}

// Most of these would only write into freed memory, which it takes the sanitizer to see.
TEST_F(LayerFunctions, AStructThatIsReadAsANumberMayDestroyTheLayer) {
    const auto destroyLayer = [](RValue& result, CInstance*, CInstance*, int, RValue*) {
        Call("layer_destroy", {"Doomed"});
        result = RValue::Real(1);
    };
    RValue one;
    JS_NewPlainObject(one);
    one.object->AddObject("valueOf", JS_NewFunctionObject(destroyLayer, 0, false), PROPERTY_NORMAL);
    const Case layer{"layer_get_id", {"Doomed"}}, sprite{"layer_sprite_create", {"Doomed", 0, 0, 0}},
        tile{"layer_tile_create", {"Doomed", 0, 0, 0, 0, 0, 1, 1}},
        map{"layer_tilemap_create", {"Doomed", 0, 0, 0, 2, 2}};
    const std::string refusal = "() - could not find specified layer in current room\n";
    const std::pair<Case, Case> cases[] = {
        // what gives the first argument, and the call with the others
        {layer, {"layer_x", {one}, "-1"}},
        {layer, {"layer_depth", {one}, "-1"}},
        {layer, {"layer_sprite_create", {one, 0, 0}, "error: layer_sprite_create" + refusal}},
        {layer, {"layer_tile_create", {0, 0, 0, 0, 0, 1, one}, "-1"}},
        {sprite, {"layer_sprite_x", {one}, "-1"}},
        {sprite, {"layer_element_move", {one}, "-1"}},
        {tile, {"layer_tile_alpha", {one}, "-1"}},
        {map, {"tilemap_get", {one, 0}, "-1"}},
        {map, {"tilemap_set", {one, 0, 0}, "false"}},
        {map, {"tilemap_set_width", {one}, "-1"}},
    };
    for (auto [first, call] : cases) {
        Call("layer_create", {7, "Doomed"});
        call.arguments.insert(call.arguments.begin(), Call(first.function, first.arguments));
        Check({call, {"layer_exists", {"Doomed"}, "0"}});
    }
}

TEST_F(LayerFunctions, ATargetRoomLeavesTheRunningOneAlone) {
    Call("layer_set_target_room", {0});
    const Value sprite = Call("layer_sprite_create", {Call("layer_create", {5, "Later"}), 1, 2, 0});
    Check({
        {"layer_add_instance", {"Sky", FIRST}, "-1"},
        {"layer_add_instance", {"Later", FIRST}, "-1"},
        {"layer_get_all_elements", {"Sky"}, Show(ArrayOf({Call("layer_background_get_id", {"Sky"})}))},
        {"layer_destroy", {"Actors"}, "-1"},
        {"layer_set_target_room", {99}, "undefined"},
        {"layer_get_target_room", {}, "99"},
        {"layer_exists", {"Later"}, "0"},
        {"layer_has_instance", {"Actors", SECOND}, "1"},
    });
    EXPECT_EQ(played.FrameNotes(), "");
    Call("room_restart");
    played.Frames(1);
    Check({
        {"layer_exists", {"Actors"}, "0"},
        {"layer_has_instance", {"Later", FIRST}, "1"},
        {"layer_sprite_get_y", {sprite}, "2"},
    });
}

} // namespace

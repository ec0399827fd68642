// What games do in a frame, and must find as it was when the sync test has them play the frame again.
#include <gtest/gtest.h>

#include "object/objects.h"
#include "object/session_frame.h"
#include "rollback/rollback.h"
#include "support/function_cases.h"
#include "support/played_game.h"
#include "support/script_pieces.h"

namespace {

using namespace pieces;
using pieces::Call;

enum Object { KEEPER, OTHER };

struct Deed {
    const char* what;
    Statements create, step;    // of the keeper
    std::string result;         // of the keeper's variable of that name, after 70 frames
    Statements endOfOther = {}; // runs late
};

packer::GameBuilder GameOf(const Deed& deed) {
    packer::GameBuilder game;
    const packer::Picture square(8, 8, 0xFF8040FF);
    game.sprites = {{.name = "spr", .frames = {square}}};
    game.scripts = {{"fire", Body(0, {Increase(Self("ammo"), 1), Return(Self("ammo"))})},
                    {"load", Body(0, {Set(Local("belt")[0], 0), Return(Local("belt"))})},
                    {"Gun", Body(0, {Set(Self("ammo"), 0), StaticMethods({"fire", "load"})}), true}};
    game.objects = {{.name = "keeper",
                     .managed = true,
                     .events = {{"Create", Set(Self("result"), 0) + Joined(deed.create)},
                                {"EndStep", Joined(deed.step)}}},
                    {.name = "other",
                     .sprite = "spr",
                     .solid = true,
                     .managed = true,
                     .events = {{"Create", Set(Self("result"), 0)},
                                {"EndStep", Increase(Self("result"), 100)},
                                {"Destroy", Joined(deed.endOfOther) + "exit.i\n"}}}};
    game.rooms = {{.name = "room",
                   .creationCode = Do(Call("rollback_start_game", {1})),
                   .layers = {{.name = "Instances", .instances = {{"keeper"}}}}}};
    return game;
}

Statement InFrame(int frame, const Statements& then) {
    return If(Equal(Place("", "builtin.rollback_current_frame"), frame), then);
}
const Expression MakeOther = Call("instance_create_depth", {90, 90, 0, int(OTHER)});

TEST(FramesAgain, FindEverythingAsItWas) {
    const Place result = Self("result"), gun = Self("gun"), id = Self("id");
    const Expression names = Call("string", {Call("variable_struct_get_names", {gun})});
    const auto forNames = [](int count, int factor, const char* function, const Place& object) {
        const Expression name = Call("string", {Local("i") * factor % 256});
        return For(Local("i"), 0, count, {Do(Call(function, {object, name, 1}))});
    };
    const Deed deeds[] = {
        {"the methods of a constructor",
         {Set(gun, New("Gun"))},
         {Set(result, CallMethod(gun, "fire"))},
         "70"},
        {"undefined",
         {Set(Self("nothing"), pieces::UNDEFINED)},
         {Set(result, Call("is_undefined", {Self("nothing")}))},
         "1"},
        {"a weak reference",
         {Set(gun, New("Gun")), Set(Self("weak"), Call("weak_ref_create", {gun}))},
         {Do(CallMethod(gun, "fire")), Set(result, Self("weak")("ref")("ammo"))},
         "70"},
        {"the id of what it makes", {}, {Set(result, MakeOther)}, std::to_string((1 << 30) + 70)},
        {"a variable that was not there",
         {Set(gun, New("Gun"))},
         {Set(result,
              Call("variable_instance_exists", {id, "late"}) + Call("variable_struct_exists", {gun, "late"})),
          InFrame(69, {Set(Self("late"), 1), Set(gun("late"), 1)})},
         "0"},
        {"a variable that was removed",
         {Set(gun, New("Gun"))},
         {Set(result, Call("variable_struct_exists", {gun, "ammo"})),
          InFrame(69, {Do(Call("variable_struct_remove", {gun, "ammo"}))})},
         "true"},
        {"the order of variables that were removed", // which shows where their hashes are alike
         {Set(Self("first"), New("Gun")), forNames(256, 1, "variable_struct_set", Self("first")),
          Set(gun, New("Gun")), forNames(8, 96, "variable_struct_set", gun),
          Do(Call("variable_struct_remove", {gun, "ammo"})), Set(Self("order"), names)},
         {Set(result, Equal(names, Self("order"))),
          InFrame(69, {forNames(8, 32, "variable_struct_remove", gun)})},
         "true"},
        {"a method of another struct",
         {Set(gun, New("Gun")), Set(Self("count"), Call("method", {gun, Function("fire")}))},
         {Do(CallValue(Self("count"))), Set(result, gun("ammo"))},
         "70"},
        {"what it shares with a global",
         {Set(gun, New("Gun")), Set(Global("gun"), gun)},
         {Do(CallMethod(gun, "fire")), Set(result, Global("gun")("ammo"))},
         "70"},
        {"its object", {}, {InFrame(59, {Do(Call("instance_change", {int(OTHER), 0}))})}, "1000"},
        {"one that sleeps",
         {},
         {InFrame(1, {Do(MakeOther)}), InFrame(3, {Do(Call("instance_deactivate_object", {int(OTHER)}))}),
          InFrame(5, {Do(Call("instance_activate_object", {int(OTHER)})),
                      Do(Call("instance_deactivate_region", {0, 0, 9, 9, 1, 1}))})},
         "0"},
        {"its place on its layer",
         {},
         {InFrame(1, {Do(Call("instance_create_layer", {90, 90, "Instances", int(OTHER)}))}),
          Set(Local("elements"), Call("layer_get_all_elements", {"Instances"})),
          If(Equal(Call("layer_instance_get_instance", {Local("elements")[0]}), id), {Increase(result, 1)}),
          InFrame(30, {Set(Self("depth"), 50)})},
         "1"},
        {"an array that what was taken back still holds",
         {Set(gun, New("Gun")), Set(Self("belt"), CallMethod(gun, "load"))},
         {Set(Self("belt")[0], 1), Set(Self("other"), Self("belt")), Set(Self("belt")[0], 2),
          Set(result, Self("other")[0]), Set(Local("dropped"), New("Gun")),
          Set(Local("dropped")("belt"), Self("other")), Set(Self("belt"), CallMethod(gun, "load"))},
         "2"},
        {"what a late end changes",
         {Set(Global("keeper"), Call("@@This@@"))},
         {InFrame(1, {Do(MakeOther), Do(Call("instance_destroy", {int(OTHER)}))})},
         "1",
         {Increase(Global("keeper")("result"), 1)}},
        {"what a late end frees, which it does once",
         {Set(Global("ends"), 0)},
         {Set(result, Global("ends")),
          InFrame(1, {Do(MakeOther), Do(Call("instance_destroy", {int(OTHER)}))})},
         "1",
         {Increase(Global("ends"), 1)}},
    };
    for (const Deed& deed : deeds) {
        SCOPED_TRACE(deed.what);
        PlayedGame game(GameOf(deed));
        testing::internal::CaptureStdout();
        game.Frames(70);
        const std::string output = testing::internal::GetCapturedStdout();
        const size_t difference = std::min(output.find("= Diff ="), output.size());
        EXPECT_EQ(output.substr(difference, 200), "");
        CInstance* keeper = Object_Get(KEEPER)->instances.First();
        if (!keeper) keeper = Object_Get(OTHER)->instances.First();
        EXPECT_EQ(Show(keeper->GetVarByName("result")), deed.result);
        EXPECT_EQ(PlayedFrame.number, 70);
    }
}

// Even when only the second play comes to it, for a reason that lies outside the saved state.
TEST(FramesAgain, AGameThatEndsIsNoDifference) {
    for (int end : {4, 5}) {
        PlayedGame game(GameOf(
            {"",
             {Set(Global("plays"), 0)},
             {Increase(Global("plays"), 1), If(Equal(Global("plays"), end), {Do(Call("game_end"))})}}));
        testing::internal::CaptureStdout();
        game.Frames(3);
        const std::string output = testing::internal::GetCapturedStdout();
        EXPECT_NE(output.find("game_end"), output.npos);
        EXPECT_EQ(output.find("ERROR"), output.npos) << output;
        EXPECT_EQ(output.find("does not match"), output.npos) << output;
    }
}

} // namespace

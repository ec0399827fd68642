// Skeletons as games use them: played by instances, asked and changed by game code, drawn and collided with.
#include <gmock/gmock.h>

#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "graphics/drawing/vertex_batcher.h"
#include "object/events.h"
#include "skeleton/skeleton_instance.h"
#include "skeleton/walker.h"
#include "sprite/sprites.h"
#include "support/function_cases.h"
#include "support/shader_listings.h"
#include "support/shown_game.h"
#include "value/conversions.h"

using testing::HasSubstr;

namespace {

constexpr int WALKER = 0, RING = 1, BROKEN = 2;
constexpr int FIRST = 100001, SECOND = 100002, OBSTACLE = 100003;

std::string NoteEventData(const std::string& key) {
    return "push.s \"" + key + "\"\nconv.s.v\npush.v builtin.event_data\ncall.i ds_map_find_value 2\n" +
           "pop.v.v self.seen\n" + NoteValue("self.seen");
}

// Two walkers, and a ring of 30 x 40 pixels that is open at its left.
packer::GameBuilder WalkerGame(std::vector<packer::Event> events = {}) {
    packer::Picture ring(30, 40, 0xFFFFFFFF);
    for (int y = 2; y < 38; ++y)
        std::fill_n(&ring.At(0, y), 28, 0);
    packer::GameBuilder game;
    game.sprites = {WalkerSprite(),
                    {.name = "spr_ring", .frames = {ring}, .collision = packer::CollisionShape::precise},
                    {.name = "spr_broken", .skeleton = WalkerSprite().skeleton}};
    game.objects = {{.name = "obj_walker", .sprite = "spr_walker", .events = std::move(events)},
                    {.name = "obj_other", .sprite = "spr_walker"},
                    {.name = "obj_ring", .sprite = "spr_ring"}};
    game.rooms = {{.name = "room",
                   .width = 200,
                   .height = 100,
                   .layers = {{.name = "Instances",
                               .instances = {{"obj_walker", 20, 50, FIRST},
                                             {"obj_other", 150, 50, SECOND},
                                             {"obj_ring", 60, 15, OBSTACLE}}}}}};
    return game;
}

Value Ask(const char* function, const std::vector<Value>& arguments = {}, int id = FIRST) {
    std::string error;
    const Value answer = CallFunction(function, arguments, error, CInstance_FindById(id));
    return error.empty() ? answer : Value(("error: " + error).c_str());
}
void CheckOn(int id, const std::vector<Case>& cases) {
    for (const Case& one : cases)
        EXPECT_EQ(Show(Ask(one.function, one.arguments, id)), one.answer) << one.function;
}

double BoneValue(const char* bone, const char* key, int id = FIRST) {
    const Value map = DsMap_Create();
    Ask("skeleton_bone_state_get", {bone, map}, id);
    return Call("ds_map_find_value", {map, key}).real;
}

std::string Listed(const char* function, std::vector<Value> arguments) {
    const int list = DsList_Create();
    arguments.push_back(list);
    Ask(function, arguments);
    std::string text;
    for (const RValue& value : *DsList_Get(list))
        text += RValue_GetKind(value) == VALUE_STRING
                    ? Show(value)
                    : Show(Call("ds_map_find_value", {value, "attachment"}));
    return text;
}

} // namespace

TEST(Skeletons, WalkRaiseTheirEventsAndCollide) {
    PlayedGame game(WalkerGame({{"Create", "push.i.e 1\npop.v.i self.hspeed"},
                                {"Other 59", NoteEventData("name") + NoteEventData("integer") +
                                                 NoteEventData("float") + NoteEventData("string")},
                                {"AnimationEnd", Note("end")}}));
    EXPECT_EQ(game.FrameNotes(5), "");
    const int maps = DsMaps.CountLive();
    EXPECT_EQ(game.FrameNotes(1), "step 7 0 left");
    EXPECT_NEAR(BoneValue("tip", "angle"), 36, 0.01);
    EXPECT_EQ(game.FrameNotes(30), "step 7 0.50 right end step 7 0 left");
    EXPECT_NEAR(BoneValue("tip", "angle"), 36, 0.01) << "at the same point of the next round";
    EXPECT_EQ(DsMaps.CountLive(), maps + 2) << "those of the events are gone";
    EXPECT_EQ(EventDataMap, -1);

    CheckOn(FIRST, {{"place_meeting", {70, 50, OBSTACLE}, "0"}, // inside the ring's box
                    {"place_meeting", {84, 50, OBSTACLE}, "1"},
                    {"place_meeting", {137, 45, SECOND}, "0"},
                    {"place_meeting", {141, 45, SECOND}, "1"}});
    CInstance_FindById(SECOND)->image_angle = 45;
    game.Frames(1);
    for (const auto& [function, shape, touches] :
         std::vector<std::tuple<const char*, std::vector<Value>, bool>>{
             {"collision_point", {140, 40}, true},
             {"collision_point", {150, 28}, false},
             {"collision_line", {130, 50, 150, 30}, true},
             {"collision_line", {146, 26, 153, 33}, false},
             {"collision_rectangle", {140, 25, 150, 38}, true},
             {"collision_rectangle", {146, 22, 153, 26}, false},
             {"collision_ellipse", {137, 37, 143, 43}, true},
             {"collision_ellipse", {147, 25, 153, 31}, false}}) {
        std::vector<Value> arguments = shape;
        arguments.insert(arguments.end(), {SECOND, true, true});
        EXPECT_EQ(RValue_ToInt32(Ask(function, arguments)) == SECOND, touches) << function << shape[0].real;
    }
}

// None of them has moved since it was created.
TEST(Skeletons, AreTouchedWhereTheyStand) {
    PlayedGame game(WalkerGame());
    game.Frames(1);
    for (const auto& [function, shape] : std::vector<std::pair<const char*, std::vector<Value>>>{
             {"collision_rectangle", {18, 30, 22, 34}}, // inside
             {"collision_rectangle", {5, 5, 35, 60}},   // around
             {"collision_line", {0, 30, 20, 30}},       // ends inside, from either side
             {"collision_line", {40, 30, 20, 30}},
             {"collision_line", {18, 30, 22, 32}}}) {
        std::vector<Value> arguments = shape;
        arguments.insert(arguments.end(), {0, true, true});
        EXPECT_EQ(RValue_ToInt32(Ask(function, arguments, OBSTACLE)), FIRST) << function << shape[0].real;
    }
    CheckOn(OBSTACLE, {{"place_meeting", {-10, 15, 0}, "1"}});

    CInstance& small = *CInstance_FindById(SECOND);
    small.SetImageXScale(0.3f);
    small.SetImageYScale(0.3f);
    CheckOn(SECOND, {{"place_meeting", {20, 40, 0}, "1"}});
    CheckOn(FIRST, {{"place_meeting", {150, 60, 1}, "1"}, {"place_meeting", {170, 60, 1}, "0"}});
}

TEST(Skeletons, TurnFramesIntoTimeInTheDirectionOfTheLastStep) {
    PlayedGame game(WalkerGame());
    CSkeletonInstance skeleton(Sprite_Get(WALKER)->skeleton);
    skeleton.SetMix("walk", "wave", 1);
    const auto tail = [&](float frame) {
        skeleton.Pose({frame, 0, 0, 1, 1, 0}, nullptr, nullptr);
        return skeleton.skeleton.bones[3].local.rotation; // has come as far as the mix: one degree a frame
    };
    tail(4);
    EXPECT_TRUE(skeleton.SetAnimation("wave"));
    EXPECT_NEAR(tail(5), -1, 0.01);
    EXPECT_NEAR(tail(3), -29, 0.01) << "on through the end of the loop";
    EXPECT_NEAR(tail(1), -31, 0.01) << "now backwards";
    EXPECT_NEAR(skeleton.GetTrackFrame(0), 27, 0.01);

    EXPECT_FALSE(skeleton.SetAnimation("peek"));
    EXPECT_EQ(tail(2), 0) << "what the others have moved is back";
    EXPECT_NEAR(skeleton.GetTrackFrame(0), 2, 0.01);
    EXPECT_EQ(skeleton.FindSlot("head")->colour, rig::WHITE);
}

TEST(Skeletons, AnswerGameCode) {
    PlayedGame game(WalkerGame());
    game.Frames(3);
    CheckOn(FIRST,
            {
                {"skeleton_animation_get", {}, "'walk'"},
                {"skeleton_animation_get_frame", {0}, "3"},
                {"skeleton_animation_get_duration", {"wave"}, "0.5"},
                {"skeleton_animation_get_frames", {"wave"}, "30"},
                {"skeleton_animation_get_frames", {"fly"}, "0"},
                {"skeleton_animation_get_event_frames", {"walk", "step"}, "[6 21]"},
                {"skeleton_animation_get_event_frames", {"wave", "step"}, "[-1]"},
                {"skeleton_animation_set", {"fly"}, "1"},
                {"skeleton_animation_get", {}, "'walk'"},
                {"skeleton_animation_set_ext", {"wave", 2}, "1"},
                {"skeleton_animation_set_ext", {"wave", 2e9}, "1"},
                {"skeleton_animation_set_frame", {2, 45}, "0"},
                {"skeleton_animation_get_frame", {2}, "15"},
                {"skeleton_animation_get_ext", {2}, "'wave'"},
                {"skeleton_animation_clear", {2}, "0"},
                {"skeleton_animation_get_ext", {2}, "''"},
                {"skeleton_skin_get", {}, "'default'"},
                {"skeleton_skin_set", {"winter"}, "1"},
                {"skeleton_skin_get", {}, "'winter'"},
                {"skeleton_attachment_get", {"head"}, "'head'"},
                {"skeleton_attachment_set", {"head", RING}, "1"},
                {"skeleton_attachment_get", {"head"}, "'spr_ring'"},
                {"skeleton_attachment_set", {"head", -1}, "1"},
                {"skeleton_attachment_get", {"head"}, "''"},
                {"skeleton_attachment_create", {"hat", WALKER, 0, 0, 0, 1, 1, 0}, "-1"},
                {"skeleton_attachment_create_colour", {"hat", RING, 0, 0, 0, 0.1, 0.1, 0, 255, 1}, "1"},
                {"skeleton_attachment_set", {"head", "hat"}, "1"},
                {"skeleton_attachment_set", {"head", "cap"}, "1"},
                {"skeleton_attachment_get", {"head"}, "'hat'"},
                {"skeleton_slot_colour_set", {"body", 0x3311FF, 0.5}, "1"},
                {"skeleton_slot_colour_get", {"body"}, std::to_string(0xFF3311FFu)},
                {"skeleton_slot_colour_get", {"wing"}, std::to_string(0xFFFFFFFFu)},
                {"skeleton_slot_alpha_get", {"body"}, "0.5"},
                {"skeleton_get_minmax", {}, "[14 20 26 50]"},
                {"skeleton_get_num_bounds", {}, "1"},
                {"skeleton_get_bounds", {0}, "[4 'box' 14 50 26 50 26 20 14 20]"},
                {"skeleton_get_bounds", {1}, "[0 '']"},
                {"skeleton_bone_state_get", {"hip", 99}, "0"},
                {"skeleton_skin_list", {RING, 0}, "'error: skeleton_skin_list: Sprite is not a Skeleton'"},
                {"skeleton_slot_data_instance", {99}, "'error: Data structure with index does not exist.'"},
            });
    CheckOn(OBSTACLE, {{"skeleton_animation_set", {"walk"}, "0"},
                       {"skeleton_skin_set", {"winter"}, "-1"},
                       {"skeleton_skin_get", {}, "''"},
                       {"skeleton_get_minmax", {}, "[0 0 0 0]"}});
    EXPECT_EQ(Listed("skeleton_animation_list", {WALKER}), "'walk''wave''peek''rest'");
    Sprite_Get(BROKEN)->skeleton = nullptr; // as the first room finds one that could not be read
    EXPECT_EQ(Listed("skeleton_bone_list", {BROKEN}), "");
    EXPECT_EQ(Listed("skeleton_slot_data", {WALKER}), "'tail''(none)''body''head''box'");
    EXPECT_EQ(Listed("skeleton_slot_data_instance", {}), "'tail''(none)''body''hat''box'");
    EXPECT_EQ(Listed("skeleton_find_slot", {20, 45}), "'hit''body'");
    EXPECT_EQ(Listed("skeleton_find_slot", {30, 39}), "'tail'");
    CInstance_FindById(FIRST)->SetImageXScale(-1);
    EXPECT_EQ(Listed("skeleton_find_slot", {20, 45}), "'hit''body'");
    EXPECT_EQ(Listed("skeleton_find_slot", {10, 39}), "'tail'");
    CInstance_FindById(FIRST)->SetImageXScale(1);

    const int copy = RValue_ToInt32(Ask("instance_copy", {false}));
    CheckOn(copy, {{"skeleton_skin_get", {}, "'winter'"}, {"skeleton_attachment_get", {"head"}, "'hat'"}});

    const std::string info = RValue_GetText(Call("string", {Call("sprite_get_info", {WALKER})}));
    for (const char* part : {"num_atlas : 1", "\"winter\"", "dark_red : 0.50", "parent : \"tail\""})
        EXPECT_THAT(info, HasSubstr(part));
}

TEST(Skeletons, HaveBonesThatGameCodeMoves) {
    PlayedGame game(WalkerGame());
    game.Frames(1);
    const Value map = DsMap_Create();
    Ask("skeleton_bone_state_get", {"neck", map});
    Call("ds_map_replace", {map, "worldX", 25});
    Ask("skeleton_bone_state_set", {"neck", map});
    Ask("skeleton_bone_data_get", {"hip", map});
    Call("ds_map_replace", {map, "y", 12});
    Ask("skeleton_bone_data_set", {"hip", map});
    game.Frames(1);
    EXPECT_EQ(BoneValue("neck", "x"), 5);
    EXPECT_EQ(BoneValue("neck", "x", SECOND), 0);
    EXPECT_EQ(BoneValue("neck", "worldY", SECOND), 28) << "the data belongs to all of them";
}

// Found by the sanitizers, when it goes wrong.
TEST(Skeletons, SurviveWhatTheirEventsDo) {
    for (const std::string& code :
         {std::string("push.i spr_ring\npop.v.i self.sprite_index"), CallCode("sprite_delete", {"0"}),
          CallCode("instance_destroy"), CallCode("place_meeting", {"150", "50", "1"}), CallCode("draw_self"),

          CallCode("skeleton_animation_set", {"\"wave\""})})
        for (const char* event : {"Other 58", "Other 59"}) {
            PlayedGame game(WalkerGame({{event, Note("ran") + code}, {"Collision obj_other", "exit.i"}}));
            CInstance_FindById(FIRST)->SetPosition(145, 45);
            EXPECT_THAT(game.FrameNotes(8), HasSubstr("ran")) << code;
        }
}

// No code may run while the collision tree is walked.
TEST(Skeletons, MayMoveOthersWhileAPlaceIsTried) {
    for (const int caller : {FIRST, OBSTACLE}) {
        PlayedGame game(WalkerGame({{"Other 58", Note("ran") + CallCode("instance_destroy", {"100002"})}}));
        Ask("place_meeting", {20, 50, int(TARGET_ALL)}, caller);
        EXPECT_THAT(game.TakeNotes(), HasSubstr("ran"));
    }
}

// Like the one above: an instance dies in a pose that a planner asked for, and cleans up what that works on.
TEST(Skeletons, MayEndWhileAWayIsPlanned) {
    for (const Case& plan : std::vector<Case>{{"mp_linear_path", {0, 20, 90, 4, true}, "1"},
                                              {"mp_potential_path", {0, 40, 50, 4, 3, true}, "1"},
                                              {"mp_grid_add_instances", {0, FIRST, true}, "undefined"}}) {
        PlayedGame game(
            WalkerGame({{"Other 58", CallCode("instance_destroy")},
                        {"CleanUp", CallCode("path_delete", {"0"}) + CallCode("mp_grid_destroy", {"0"})}}));
        Call("path_add");
        Call("mp_grid_create", {0, 0, 20, 10, 10, 10});
        CheckOn(FIRST, {plan, {"path_exists", {0}, "0"}});
    }
}

TEST(Skeletons, MayDeleteTheirObjectDuringAQueryOverIt) {
    packer::GameBuilder walkers = WalkerGame({{"Other 58", Note("ran") + CallCode("object_delete", {"0"})}});
    walkers.rooms[0].layers[0].instances.push_back({"obj_walker", 100, 50, 100004});
    PlayedGame game(walkers);
    Call("instance_position", {-50, -50, 0});
    EXPECT_EQ(game.TakeNotes(), "ran");
    Check({{"object_exists", {0}, "0"}});
}

// An element that game code makes counts one frame a second, which a skeleton takes for its time.
TEST(Skeletons, PlayOnALayerAsFastAsOnAnInstance) {
    ShownGame game(WalkerGame());
    Call("layer_sprite_create", {"Instances", 110, 50, WALKER});
    for (int frames : {5, 10, 25}) {
        game.Frames(frames);
        const Picture picture = game.TakePicture();
        int different = 0;
        for (int y = 10; y < 60; ++y)
            for (int across = -8; across < 32; ++across)
                different += picture.At(110 + across, y) != picture.At(150 + across, y);
        EXPECT_LT(different, 10) << frames; // a few pixels are rounded the other way
    }
}

TEST(Skeletons, SetBlendModesOnlyWhenAsked) {
    PlayedGame game(WalkerGame());
    auto* recorder = static_cast<GpuRecorder*>(GR_Device());
    const auto countDraws = [&] {
        Ask("draw_self");
        VertexBuilder_Flush();
        return std::exchange(recorder->draws, {}).size();
    };
    recorder->recording = true;
    EXPECT_EQ(countDraws(), 1u);
    Call("draw_enable_skeleton_blendmodes", {true});
    Call("gpu_set_blendmode", {2});
    const std::string before = Show(Call("gpu_get_blendmode_ext"));
    EXPECT_EQ(countDraws(), 2u) << "the tail is added";
    EXPECT_EQ(Show(Call("gpu_get_blendmode_ext")), before);
}

TEST(Skeletons, AreShown) {
    const auto draw = [](const char* function, const char* animation, const char* skin, const char* frame,
                         const char* x, const char* scale = "2") {
        return CallCode(function, {"0", animation, skin, frame, x, "170", scale, "2", "0", "16777215", "1"});
    };
    packer::GameBuilder description = WalkerGame();
    description.objects.push_back(
        {.name = "obj_painter",
         .events = {
             {"Draw", CallCode("draw_sprite", {"0", "15", "190", "70"}) +
                          draw("draw_skeleton", "\"walk\"", "\"winter\"", "15", "20") +
                          draw("draw_skeleton_time", "\"peek\"", "\"default\"", "0.1", "90") +
                          draw("draw_skeleton", "\"wave\"", "\"default\"", "0", "210", "-2") +
                          CallCode("draw_skeleton_instance", {"100002", "\"rest\"", "\"winter\"", "0", "260",
                                                              "170", "2", "2", "0", "16777215", "0.5"}) +
                          CallCode("draw_skeleton_collision",
                                   {"0", "\"walk\"", "0", "300", "70", "1", "1", "30", "0"})}}});
    description.rooms[0] = {
        .name = "room",
        .width = 320,
        .height = 200,
        .layers = {{.name = "Instances",
                    .instances = {{"obj_walker", 20, 80, FIRST, 2, 2},
                                  {"obj_other", 100, 80, SECOND, 2, 2},
                                  {"obj_painter"}}},
                   {.name = "Sprites",
                    .sprites = {{.sprite = "spr_walker", .x = 240, .y = 70, .angle = -20, .speed = 0}}}}};
    ShownGame game(description);
    Ask("skeleton_animation_mix", {"walk", "wave", 0.5});
    Ask("skeleton_animation_set", {"wave"});
    Ask("skeleton_attachment_create_colour", {"hat", RING, 0, 0, 6, 0.5, 0.3, 0, 0xFFFF00, 1}, SECOND);
    Ask("skeleton_attachment_set", {"head", "hat"}, SECOND);
    game.Frames(15);
    EXPECT_TRUE(MatchesStored(game.TakePicture(), "walkers"));

    constexpr uint32_t BLACK = 0xFF000000;
    ASSERT_NE(game.TakePicture().At(114, 28), BLACK);
    Call("sprite_delete", {RING});
    game.Frames(1);
    EXPECT_EQ(game.TakePicture().At(114, 28), BLACK) << "the hat has gone with its sprite";
}

TEST(Skeletons, TellShadersTheDarkColourOfEachSlot) {
    packer::GameBuilder description = WalkerGame();
    description.shaders = {SpriteShader("sh_dark", "uniform zv_SpineTintBlackColour, float4, cb0[0]",
                                        "mov r0.xyzw, cb0[0].xyzw")};
    PicturedGame game(description);
    const Picture picture = game.Drawn(40, 40, [] {
        Call("draw_clear", {0xFFFFFF});
        Call("shader_set", {0});
        Call("draw_sprite", {WALKER, 0, 10, 35});
        Call("shader_reset");
    });
    EXPECT_LE(Pixel_Distance(picture.At(10, 30), 0xFF000080), 1);
    EXPECT_EQ(picture.At(10, 10), 0xFF000000) << "the head has none";
}

TEST(Skeletons, ComeFromFilesAndReplaceOtherSprites) {
    const OwnSaveArea files;
    PlayedGame game(WalkerGame());
    std::string json = WALKER_JSON;
    json.insert(1, R"("ik": [], )");
    json.replace(json.find("\"walk\""), 6, "\"trot\"");
    files.Put("v1.0/hero.json", json);
    const auto add = [] { return Show(Call("sprite_add", {"v1.0/hero.json", 1, 0, 0, 0, 0})); };
    EXPECT_EQ(add(), "-1") << "without its atlas";
    files.Put("v1.0/hero.atlas", std::string(WALKER_ATLAS));
    EXPECT_THAT(LogOf([&] { EXPECT_EQ(add(), "3"); }),
                HasSubstr("The page walker.png of a skeleton cannot be read"));
    files.Put("v1.0/walker.png", packer::EncodePng(WalkerPage()));
    EXPECT_EQ(LogOf(add), "First region name: body, x: 1, y: 1\nFirst page name: walker.png, size: 48, 32\n"
                          "Default skin name: default\n"
                          "Skeleton v1.0/hero.json: not played: \"ik\" of the skeleton\n");

    for (int sprite : {WALKER, RING})
        Call("sprite_replace", {sprite, "v1.0/hero.json", 1, 0, 0, 0, 0});
    game.Frames(2);
    for (int id : {FIRST, OBSTACLE})
        CheckOn(id, {{"skeleton_animation_get", {}, "'trot'"}});
    Call("sprite_replace", {WALKER, "v1.0/walker.png", 1, 0, 0, 0, 0});
    game.Frames(2);
    CheckOn(FIRST, {{"skeleton_animation_get", {}, "''"}});
}

// What sequences look like.
#include <gmock/gmock.h>

#include "graphics/device/render_state.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "object/instance.h"
#include "sequence/sequence_game.h"
#include "skeleton/walker.h"
#include "support/pictured_game.h"

namespace {

constexpr uint32_t RED = 0xFF0000FF, GREEN = 0xFF00FF00, BLUE = 0xFFFF0000, BLACK = 0xFF000000;

packer::GameBuilder PictureGame(std::vector<packer::Sequence> sequences) {
    packer::GameBuilder game = SequenceGame(std::move(sequences));
    packer::Picture disc(32, 32);
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 32; ++x)
            disc.At(x, y) = std::hypot(x - 15.5, y - 15.5) < 16 ? 0xFFFFFFFF : 0;
    using packer::DrawPicture;
    game.sprites.insert(game.sprites.end(),
                        {{.name = "spr_dot", .frames = {DrawPicture({"w"})}},
                         {.name = "spr_disc", .frames = {disc}, .originX = 16, .originY = 16},
                         {.name = "spr_flag",
                          .frames = {DrawPicture({"wrrrr", "wryyr", "wrrrr", "w....", "w...."})},
                          .originY = 5},
                         {.name = "spr_lights",
                          .frames = {DrawPicture({"r"}), DrawPicture({"g"}), DrawPicture({"b"})},
                          .speed = 30},
                         {.name = "spr_red", .frames = {DrawPicture({"r"})}},
                         {.name = "spr_blue", .frames = {DrawPicture({"b"})}},
                         {.name = "spr_panel",
                          .frames = {DrawPicture({"ywwy", "wbbw", "wbbw", "ywwy"})},
                          .nineSlice = packer::NineSlice{1, 1, 1, 1}}});
    const packer::Picture ring = DrawPicture({"wwwww", "w...w", "w...w", "w...w", "wwwww", "....."});
    const packer::Picture cross = DrawPicture({"w...w", ".w.w.", "..w..", ".w.w.", "w...w", "....."});
    game.fonts = {{.name = "fnt",
                   .glyphs = {{U' ', DrawPicture({"."}), 4}, {U'o', ring, 6}, {U'x', cross, 6}},
                   .ascender = 6}};
    return game;
}

Track Sprite(const char* name, double x, double y, std::vector<Track> more = {}) {
    more.push_back(Steady("position", {x, y}));
    return Showing(TrackKind::graphic, name, 0, 60, std::move(more));
}
Track Box(double x, double y, double width, double height, uint32_t colour = 0xFFFFFFFF) {
    return Sprite("spr_dot", x, y,
                  {Steady("scale", {width, height}), Steady("blend_multiply", {double(colour)})});
}
Track Clip(std::vector<Track> mask, std::vector<Track> subject) {
    return Grouping({Grouping(std::move(mask), TrackKind::mask), Steady("gain", {1}),
                     Grouping(std::move(subject), TrackKind::subject)},
                    TrackKind::clip);
}
Track Text(const char* text, double x, double y, double width, double height, int alignment = 0) {
    return {TrackKind::text,
            "",
            {{.length = 60, .resource = "fnt", .text = text, .wraps = true, .alignment = alignment}},
            {Steady("position", {x, y}), Steady("frame_size", {width, height}),
             Steady("blend_multiply", {0xFF00FFFF})}};
}

Picture Seen() {
    Picture picture = PicturedGame::PictureOf(ApplicationSurface.surface);
    for (uint32_t& pixel : picture.pixels)
        pixel |= BLACK;
    return picture;
}

TEST(SequenceDrawing, NestedTurnedAndColoured) {
    Track hidden = Box(0, 0, 160, 120);
    hidden.visible = false;
    Track disabled = Box(0, 0, 160, 120);
    disabled.enabled = false;
    packer::GameBuilder game = PictureGame(
        {{.name = "scene",
          .tracks = {Sprite("spr_panel", 4, 4, {Steady("scale", {10, 5})}),
                     Showing(TrackKind::sequence, "pair", 0, 60,
                             {Steady("position", {70, 40}), Steady("rotation", {90})}),
                     Grouping({Showing(TrackKind::sequence, "pair", 0, 60), Steady("position", {100, 50}),
                               Steady("rotation", {30}), Steady("blend_multiply", {0x80FFFFFF})}),
                     Showing(TrackKind::instance, "obj_actor", 0, 60,
                             {Steady("position", {20, 60}), Steady("scale", {8, 8}),
                              Steady("blend_multiply", {GREEN})}),
                     Sprite("spr_disc", 20, 95,
                            {Steady("blend_multiply", {BLACK}), Steady("blend_add", {0x0080FF})}),
                     hidden, disabled}},
         {.name = "pair",
          .tracks = {Sprite("spr_flag", 0, 0, {Steady("scale", {3, 3})}),
                     Sprite("spr_flag", 20, 0, {Steady("scale", {2, -2})})}}});
    game.rooms[0].layers[0].sequences = {
        {0}, {.sequence = 1, .x = 110, .y = 95, .scaleX = -2, .scaleY = 2, .colour = 0xFFFF8080}};
    PicturedGame played(game);
    played.Frames(2);
    EXPECT_TRUE(MatchesStored(Seen(), "nested"));
    EXPECT_EQ(GR_GetMatrix(MATRIX_WORLD), IDENTITY_MATRIX);
}

TEST(SequenceDrawing, MasksCutTheirSubjectsAlsoWithinEachOther) {
    const Track left = Sprite("spr_disc", 70, 20), right = Sprite("spr_disc", 86, 20);
    packer::GameBuilder game = PictureGame(
        {{.tracks = {Clip({Sprite("spr_disc", 20, 20)}, {Box(0, 0, 20, 40, RED), Box(10, 15, 40, 10, GREEN)}),
                     Clip({left}, {Box(50, 18, 60, 4, GREEN), Clip({right}, {Box(50, 0, 60, 40, RED)}),
                                   Box(50, 0, 60, 40, BLUE)}),
                     Clip({Clip({Sprite("spr_disc", 125, 20)}, {Sprite("spr_disc", 141, 20)})},
                          {Box(105, 0, 55, 40, GREEN)}),
                     Text("xox oo xxxx o ooo xo ox xxx ooooo x", 4, 44, 50, 14),
                     Text("xo xoxo", 4, 90, 30, 28, 0x202),
                     Clip({Sprite("spr_disc", 120, 80, {Steady("scale", {2, 2})})},
                          {Text("xoxoxoxoxoxo ooooooooooooo xxxxxxxxxxxx oooooooooooo xoxo", 80, 52, 80, 20),
                           Box(80, 40, 80, 80, BLUE)})}}});
    game.rooms[0].layers[0].sequences = {{0}};
    PicturedGame played(game);
    const auto statesBefore = RenderStates.DebugState();
    played.Frames(3);
    const Picture picture = Seen();
    EXPECT_EQ(picture.At(60, 12), BLUE);  // in the outer mask alone
    EXPECT_EQ(picture.At(78, 12), RED);   // in both
    EXPECT_EQ(picture.At(95, 12), BLACK); // in the inner mask alone
    EXPECT_EQ(picture.At(60, 20), GREEN); // after the inner clip the outer one goes on
    EXPECT_EQ(picture.At(95, 20), BLACK);
    EXPECT_TRUE(MatchesStored(picture, "clips"));
    EXPECT_EQ(RenderStates.DebugState(), statesBefore);
}

TEST(SequenceDrawing, AWrappedTextWithoutAFrameIsShownAsItIs) {
    Track text = Text("oo oo", 4, 4, 0, 0);
    std::erase_if(text.tracks, [](const Track& track) { return track.name == "frame_size"; });
    packer::GameBuilder game = PictureGame({{.tracks = {text}}});
    game.rooms[0].layers[0].sequences = {{0}};
    PicturedGame played(game);
    played.Frames(2);
    const Picture picture = Seen();
    EXPECT_NE(picture.At(4, 4), BLACK);
    EXPECT_NE(picture.At(20, 4), BLACK); // the second word, beside the first
}

TEST(SequenceDrawing, AMaskLeavesNoHoleForTheNextOne) {
    packer::GameBuilder game =
        PictureGame({{.tracks = {Clip({Box(0, 0, 10, 10)}, {Box(0, 0, 40, 10, RED)}),
                                 Clip({Box(20, 0, 10, 10)}, {Box(0, 0, 40, 10, BLUE)})}}});
    game.rooms[0].layers[0].sequences = {{0}};
    PicturedGame played(game);
    played.Frames(2);
    const Picture picture = Seen();
    EXPECT_EQ(picture.At(5, 5), RED);
    EXPECT_EQ(picture.At(25, 5), BLUE);
    EXPECT_EQ(picture.At(15, 5), picture.At(90, 90));
}

TEST(SequenceDrawing, ShapesCutAndAreCutLikePictures) {
    static constexpr int WIDTH = 12, HEIGHT = 8;
    const auto part = [](float left, float right, int masks = 0) {
        return packer::VectorShape{.corners = {{left, 0}, {right, 0}, {right, HEIGHT}, {left, HEIGHT}},
                                   .masks = masks};
    };
    const auto clip = [](Track mask, std::vector<Track> subject) {
        return Clip({std::move(mask)}, std::move(subject));
    };
    const Track picture = Box(2, 0, 4, HEIGHT), wide = Box(0, 0, WIDTH, HEIGHT),
                shape = Sprite("spr_shape", 2, 0), wideShape = Sprite("spr_wide", 0, 0),
                masked = Sprite("spr_masked", 2, 0);
    const std::pair<Track, const char*> cases[] = {
        {clip(picture, {wideShape}), "..####......"},
        {clip(shape, {wide}), "..####......"},
        {clip(shape, {wideShape}), "..####......"},
        // with a mask of their own, which leaves the third and fourth column
        {clip(masked, {wide}), "....##......"},
        {clip(Box(0, 0, 5, HEIGHT), {masked}), "....#......."},
        {clip(picture, {Sprite("spr_masked", 0, 0), Box(5, 0, 4, HEIGHT)}), "..##.#......"},
        {clip(picture, {clip(masked, {Sprite("spr_masked", 1, 0), wideShape})}), "....##......"},
        {clip(clip(wide, {masked}), {wideShape}), "....##......"},
    };
    std::vector<Track> tracks;
    for (const auto& [track, seen] : cases) {
        tracks.push_back(Grouping({track, Steady("position", {0, double(HEIGHT * tracks.size())})}));
    }
    packer::GameBuilder game = PictureGame({{.tracks = tracks}});
    game.sprites.push_back({.name = "spr_shape", .shapes = {{part(0, 4)}}});
    game.sprites.push_back({.name = "spr_wide", .shapes = {{part(0, WIDTH)}}});
    game.sprites.push_back({.name = "spr_masked", .shapes = {{part(2, 4, 1), part(0, WIDTH)}}});
    game.rooms[0].layers[0].sequences = {{0}};
    PicturedGame played(game);
    const auto statesBefore = RenderStates.DebugState();
    played.Frames(2);
    const Picture seen = Seen();
    for (int i = 0; i < int(std::size(cases)); ++i) {
        std::string row;
        for (int x = 0; x < WIDTH; ++x)
            row += seen.At(x, i * HEIGHT + HEIGHT / 2) == seen.At(150, 110) ? '.' : '#';
        EXPECT_EQ(row, cases[i].second) << i;
    }
    EXPECT_EQ(RenderStates.DebugState(), statesBefore);
}

TEST(SequenceDrawing, AllOfASceneScrollsWithItsLayer) {
    packer::GameBuilder game = PictureGame(
        {{.tracks = {
              Box(10, 10, 4, 4), Sprite("spr_flag", 30, 20, {Steady("rotation", {90})}),
              Sprite("spr_panel", 40, 20, {Steady("scale", {3, 3})}), Text("xo", 10, 40, 50, 14),
              Grouping({Box(1, 1, 2, 2, GREEN), Steady("position", {10, 60}), Steady("scale", {4, 4})}),
              Showing(TrackKind::instance, "obj_actor", 0, 60)}}});
    game.rooms[0].layers[0].sequences = {{.x = 5, .y = 5}};
    PicturedGame played(game);
    Call("layer_x", {"Stage", 1}); // which takes the actor to the scene
    played.Frames(2);
    const Picture before = Seen();
    for (const int scroll : {50, 0}) {
        Call("layer_x", {"Stage", scroll});
        played.Frames(1);
        const Picture after = Seen();
        for (int y = 0; y < 120; ++y)
            for (int x = 1; x < 100; ++x)
                ASSERT_EQ(after.At(x + scroll - 1, y), before.At(x, y)) << scroll << ": " << x << ", " << y;
    }
}

TEST(SequenceDrawing, SpritesShowTheFrameOfTheirTime) {
    packer::GameBuilder game = PictureGame(
        {{.tracks = {Sprite("spr_lights", 0, 0), Sprite("spr_lights", 1, 0, {Steady("image_speed", {2})}),
                     Sprite("spr_lights", 2, 0, {Steady("image_index", {12})}), Sprite("spr_timed", 3, 0)}},
         {.name = "timing",
          .length = 4,
          .playback = Playback::loop,
          .tracks = {{TrackKind::spriteFrames, "", {{0, 3, {2}}, {3, 1, {0}}}}}}});
    game.sprites.push_back({.name = "spr_timed", .frames = game.sprites[4].frames, .sequence = "timing"});
    game.rooms[0].layers[0].sequences = {{0}};
    PicturedGame played(game);
    std::string colours[4];
    for (int step = 0; step < 6; ++step) {
        played.Frames(1);
        const Picture picture = Seen();
        for (int x = 0; x < 4; ++x)
            colours[x] += picture.At(x, 0) == RED ? 'r' : picture.At(x, 0) == BLUE ? 'b' : 'g';
    }
    EXPECT_EQ(colours[0] + " " + colours[1] + " " + colours[2] + " " + colours[3],
              "rggbbr gbrgbr bbbbbb bbrbbb");
}

TEST(SequenceDrawing, SpeedsOfAllUnitsAgree) {
    const std::vector<Track> lights{
        Sprite("spr_lights", 0, 0), Sprite("spr_stepped", 1, 0), Sprite("spr_timed", 2, 0),
        Showing(TrackKind::sequence, "by_second", 0, 60, {Steady("position", {3, 0})}),
        Showing(TrackKind::sequence, "by_step", 0, 60, {Steady("position", {4, 0})})};
    const Track passing{TrackKind::graphic, "", {{0, 3, {}, "spr_red"}, {3, 30, {}, "spr_blue"}}};
    packer::GameBuilder game =
        PictureGame({{.speed = 60, .tracks = lights},
                     {.speed = 1, .speedPerGameFrame = true, .tracks = lights},
                     {.speed = 120, .tracks = lights},
                     {.speed = 2, .speedPerGameFrame = true, .tracks = lights},
                     {.name = "by_second", .speed = 30, .tracks = {passing}},
                     {.name = "by_step", .speed = 0.5, .speedPerGameFrame = true, .tracks = {passing}},
                     {.name = "timing",
                      .speed = 0.5,
                      .speedPerGameFrame = true,
                      .tracks = {{TrackKind::spriteFrames, "", {{0, 3, {0}}, {3, 30, {2}}}}}}});
    const std::vector<packer::Picture> frames = game.sprites[4].frames;
    game.sprites.push_back(
        {.name = "spr_stepped", .frames = frames, .speed = 0.5, .speedPerGameFrame = true});
    game.sprites.push_back({.name = "spr_timed", .frames = frames, .sequence = "timing"});
    for (int scene = 0; scene < 4; ++scene)
        game.rooms[0].layers[0].sequences.push_back({.sequence = scene, .y = scene});
    PicturedGame played(game);
    std::string colours[4][5];
    for (int step = 0; step < 7; ++step) {
        played.Frames(1);
        const Picture picture = Seen();
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 5; ++x)
                colours[y][x] += picture.At(x, y) == RED ? 'r' : picture.At(x, y) == BLUE ? 'b' : 'g';
    }
    for (int scene = 0; scene < 4; ++scene) {
        const char* stepped = scene < 2 ? "rggbbrr" : "gbrgbrg"; // goes by the frames of its scene
        EXPECT_THAT(colours[scene],
                    testing::ElementsAre("rggbbrr", stepped, "rrrrrbb", "rrrrrbb", "rrrrrbb"));
    }
}

TEST(SequenceDrawing, ANestedSequenceOfAnotherImageSpeedStaysTogether) {
    packer::GameBuilder game =
        PictureGame({{.tracks = {Showing(TrackKind::sequence, "inner", 0, 60, {Steady("image_speed", {2})})}},
                     {.name = "inner",
                      .tracks = {{TrackKind::graphic,
                                  "",
                                  {{0, 8, {}, "spr_red"}, {8, 52, {}, "spr_blue"}},
                                  {{TrackKind::real, "position", {{0, 8, {0, 0}}, {8, 52, {20, 0}}}}}}}}});
    game.rooms[0].layers[0].sequences = {{0}};
    PicturedGame played(game);
    for (int step = 1; step < 8; ++step) {
        played.Frames(1);
        const Picture picture = Seen();
        EXPECT_EQ(picture.At(0, 0) == RED, step < 4) << step;
        EXPECT_EQ(picture.At(20, 0) == BLUE, step >= 4) << step;
    }
}

TEST(SequenceDrawing, ATrackHasNothingOfTheLooksOfAnother) {
    const Track plain = Showing(TrackKind::graphic, "spr_red", 0, 60), gone = Box(20, 0, 8, 8, 0x00FFFFFF);
    packer::GameBuilder game = PictureGame(
        {{.tracks = {{TrackKind::sequence, "", {{0, 3, {}, "fading"}, {3, 57, {}, "plain"}}}}},
         {.name = "fading", .tracks = {gone}},
         {.name = "plain", .tracks = {plain}},
         {.name = "switched", .tracks = {plain, Box(20, 0, 8, 8, BLUE)}}}); // the box is the first one there
    game.rooms[0].layers[0].sequences = {{0}, {.sequence = 3, .y = 50}};
    PicturedGame played(game);
    played.Frames(5);
    EXPECT_EQ(Seen().At(0, 0), RED);

    const Value scene = Call("sequence_get", {"switched"}), box = Get(scene, "tracks", 0);
    const auto look = [&](bool boxed) {
        played.Frames(1);
        const Picture picture = Seen();
        EXPECT_EQ(picture.At(0, 50), RED);
        EXPECT_EQ(picture.At(24, 54) == BLUE, boxed);
    };
    look(true);
    Set(scene, "event_step", MethodOf([&](const Value&) { Set(box, "enabled", false); }));
    look(false); // already in the step in which it was evaluated
    look(false);
    Set(scene, "event_step", -1);
    Set(box, "enabled", true);
    look(true);
    Set(scene, "tracks", ArrayOf({Get(Call("sequence_get", {"plain"}), "tracks", 0)}));
    look(false);
}

TEST(SequenceDrawing, ASkeletonMovesWithTheHead) {
    const std::vector<Track> walker{Sprite("spr_walker", 20, 50)};
    packer::GameBuilder game = PictureGame({{.tracks = walker}, {.speed = 30, .tracks = walker}});
    game.sprites.push_back(WalkerSprite());
    game.rooms[0].layers[0].sequences = {{0}, {.sequence = 1, .y = 40}};
    PicturedGame played(game);
    for (const bool raised : {true, false}) { // the tip of its tail, at the middle and the end of a round
        played.Frames(15);
        const Picture picture = Seen();
        for (const int y : {0, 40}) { // whatever the pace of the scene
            EXPECT_EQ(picture.At(38, y + 30) != picture.At(90, 90), raised);
            EXPECT_EQ(picture.At(48, y + 40) != picture.At(90, 90), !raised);
        }
    }
}

TEST(SequenceDrawing, TheCopyOfItsInstanceIsSeenWithoutIt) {
    packer::GameBuilder game = PictureGame(
        {{.tracks = {Showing(TrackKind::instance, "obj_actor", 0, 60, {Steady("position", {7, 8})})}}});
    game.objects[ACTOR].sprite = "spr_lights";
    PicturedGame played(game);
    const Value element = Play(0);
    played.Frames(1);
    std::string error;
    CallFunction("instance_copy", {0}, error, CInstance_FindById(InstanceOf(element).firstNode->instanceID));
    Call("layer_sequence_destroy", {element});
    played.Frames(1);
    const Picture picture = Seen();
    EXPECT_NE(picture.At(7, 8), picture.At(90, 90));
}

} // namespace

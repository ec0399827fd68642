#include "packer/description/description.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

#include "packer/data_writer.h"
#include "packer/description/event_keys.h"
#include "packer/game_files.h"
#include "support/own_folder.h"
#include "support/wave_file.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// A folder with a description and the picture that it names.
class Description : public testing::Test {
  protected:
    void SetUp() override {
        const std::vector<uint8_t> png = packer::EncodePng(packer::DrawPicture({"r#..", "..gB"}));
        Write("dots.png", {png.begin(), png.end()});
    }

    void Write(const char* name, const std::string& bytes) {
        std::ofstream(folder / name, std::ios::binary) << bytes;
    }
    std::string Contents(const char* name) {
        std::ifstream stream(folder / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }

    packer::GameBuilder Read(const std::string& text) {
        std::ofstream(folder / "game.txt") << text;
        return packer::ReadDescription((folder / "game.txt").string());
    }
    std::string Fault(const std::string& text) {
        try {
            Read(text).Pack();
        } catch (const packer::PackError& fault) {
            std::string message = fault.what();
            return message.substr(message.find("game.txt"));
        }
        return "";
    }

    OwnFolder own;
    const std::filesystem::path& folder = own.path;
};

TEST_F(Description, DescribesAGame) {
    const packer::GameBuilder game = Read(R"(
# A little game
[game]
name = Dots
caption = Dots and "more"
window = 320 200
compiled-function = zvl_Object_obj_dot_Collision_obj_dot

[sprite spr_dot]
picture = dots.png 2
origin = centre
collision = precise

[tileset ts_dots]
picture = dots.png
tile = 2 2

[object obj_dot]
sprite = spr_dot
depth = -5
on = Collision obj_dot

[room room_first]
size = 640 480
colour = #102030

[layer Dots]
instance = obj_dot 10 20 scale 2 0.5 colour #ff000080
[layer Ground]
tilemap = ts_dots
row = 0 1mr
row = 1 0
)");
    EXPECT_EQ(game.caption, "Dots and \"more\"");
    ASSERT_EQ(game.sprites.size(), 1u);
    EXPECT_THAT(game.sprites[0].frames[0].pixels, ElementsAre(0xFF0000FF, 0xFFFFFFFF, 0u, 0u));
    EXPECT_THAT(game.sprites[0].frames[1].pixels, ElementsAre(0u, 0u, 0xFF00FF00, 0x80FF0000));
    EXPECT_EQ(game.sprites[0].originX, 1);
    EXPECT_EQ(game.objects[0].depth, -5);
    const packer::Room& room = game.rooms.at(0);
    EXPECT_EQ(room.colour, 0x302010u);
    const packer::Instance& instance = room.layers.at(0).instances.at(0);
    EXPECT_EQ(instance.scaleY, 0.5f);
    EXPECT_EQ(instance.colour, 0x800000FFu);
    EXPECT_THAT(room.layers[1].tilemap->cells,
                ElementsAre(0u, 1 | packer::TILE_MIRROR | packer::TILE_ROTATE, 1u, 0u));
    EXPECT_FALSE(game.Pack().empty());
}

TEST_F(Description, DescribesCurvesAndSequences) {
    const packer::GameBuilder game = Read(R"(
[curve crv_hop]
channel = y bezier 4
point = 0 1 0 0 0.5 2
[sequence seq_intro]
playback = bounce
message = 3 ready "set go"
[track title]
kind = text
key = 0 60 "Hello you" wrap align 1 2
[track title/position]
key = 0 1 4 5
key = 10 1 curve crv_hop stretch
[room a]
[layer Stage]
sequence = seq_intro 8 9 angle 45 head 2
)");
    EXPECT_EQ(game.curves.at(0).channels.at(0).points.at(0).outY, 2);
    EXPECT_THAT(game.sequences.at(0).messages.at(0).texts, testing::ElementsAre("ready", "set go"));
    const packer::Track& title = game.sequences[0].tracks.at(0);
    EXPECT_EQ(title.keys.at(0).alignment, 0x201);
    EXPECT_THAT(title.tracks.at(0).keys.at(0).values, testing::ElementsAre(4, 5));
    EXPECT_EQ(title.tracks[0].keys.at(1).resource.text, "crv_hop");
    EXPECT_EQ(game.rooms.at(0).layers.at(0).sequences.at(0).head, 2);
    EXPECT_NO_THROW(game.Pack());
    EXPECT_EQ(Fault("[sequence a]\n[track b/c]"), "game.txt:2: There is no track b");
}

// Frames and tiles are drawn alone, so each has the colours of its own.
TEST_F(Description, SmoothPicturesHaveNoDarkRims) {
    const std::string pictures =
        "[sprite a]\npicture = dots.png 2\n[tileset b]\npicture = dots.png\ntile = 2 2\n";
    const std::string code = "[script c]\ncode =\n    ";
    const std::vector<std::string> smoothings = {
        "[options]\nsmooth = yes", code + "call.i gpu_set_tex_filter 1", code + "push.s \"magfilter0\"",
        "[effect e]\ninfo =\n    {\"options\": \"repeat|filter\"}"};
    for (const std::string& smooth : smoothings) {
        const packer::GameBuilder game = Read(pictures + smooth);
        const std::vector<packer::Picture>& frames = game.sprites.at(0).frames;
        EXPECT_THAT(frames.at(0).pixels, ElementsAre(0xFF0000FF, 0xFFFFFFFF, 0x7F7FFF, 0x7F7FFF)) << smooth;
        EXPECT_THAT(frames.at(1).pixels, ElementsAre(0x7F7F00, 0x7F7F00, 0xFF00FF00, 0x80FF0000));
        for (int tile : {0, 1})
            EXPECT_EQ(game.backgrounds.at(0).picture.Part(2 * tile, 0, 2, 2).pixels, frames[tile].pixels);
    }
    for (const char* other : {"exit.i ; no gpu_set_tex_filter here", "push.s \"a coffee filter\""})
        EXPECT_EQ(Read(pictures + code + other).sprites.at(0).frames.at(0).At(0, 1), 0) << other;
}

TEST_F(Description, TakesFromTheSpriteWhatIsNotGiven) {
    const packer::GameBuilder game = Read(R"(
[sprite spr_crate]
picture = dots.png
origin = 1 0
[sprite spr_shape]
origin = centre
shape = 0 0 60 0 60 40 0 40
[object obj_crate]
sprite = spr_crate
physics = box
[object obj_ball]
sprite = spr_crate
density = 1
physics = circle
[object obj_wheel]
physics = circle 3 4 5
)");
    const auto pointsOf = [&](int object) { return game.objects.at(object).physics->points; };
    const auto point = [](float x, float y) { return std::pair(x, y); };
    EXPECT_THAT(pointsOf(0), ElementsAre(point(-1, 0), point(3, 0), point(3, 2), point(-1, 2)));
    EXPECT_THAT(pointsOf(1), ElementsAre(point(1, 1), point(1, 0)));
    EXPECT_THAT(pointsOf(2), ElementsAre(point(3, 4), point(5, 0)));
    EXPECT_EQ(game.sprites.at(1).originX, 30);
}

TEST_F(Description, EventsNeedNoCode) {
    const packer::GameBuilder game =
        Read("[object obj_dot]\non = Collision obj_dot\non = User 3\n[script hop]\n[room a]\n");
    EXPECT_NO_THROW(game.Pack());
    EXPECT_EQ(packer::ParseEvent(game.objects.at(0).events.at(1).on).number, 13);
}

TEST_F(Description, ColoursOfEffectsAreOrdinaryOnes) {
    const packer::GameBuilder game =
        Read("[room a]\n[layer b]\neffect = c\n"
             "property = colour tint #ff8000\nproperty = colour tint #12345678\n");
    const std::vector<packer::EffectProperty>& properties = game.rooms.at(0).layers.at(0).effect->properties;
    EXPECT_EQ(properties.at(0).value, "#ff0080ff");
    EXPECT_EQ(properties.at(1).value, "#12345678");
}

// A streamed sound is written under its own name, which may be that of another one's file.
TEST_F(Description, IsNeverWrittenOver) {
    Write("my theme.ogg", "OggS\1vorbis theme");
    Write("menu.ogg", "OggS\1vorbis menu");
    const auto pack = [&](const std::string& sounds, const char* dataFile) {
        packer::WriteGameFiles(Read(sounds + "[room a]\n"), folder / dataFile);
    };
    const std::string crossed = "[sound boss]\nfile = \"menu.ogg\"\nkind = streamed\n"
                                "[sound menu]\nfile = my theme.ogg\nkind = streamed\n";
    EXPECT_THROW(pack(crossed, "game.win"), packer::PackError);
    EXPECT_EQ(Contents("menu.ogg"), "OggS\1vorbis menu");
    EXPECT_FALSE(exists(folder / "boss.ogg"));
    EXPECT_THROW(pack("", "game.txt"), packer::PackError);

    std::filesystem::create_directory(folder / "packed");
    pack(crossed, "packed/game.win");
    EXPECT_EQ(Contents("packed/menu.ogg"), "OggS\1vorbis theme");
    pack("[sound menu]\nfile = menu.ogg\nkind = streamed\n", "game.win");
    EXPECT_TRUE(exists(folder / "game.win")) << "its sound is the very file that it is made from";
}

TEST_F(Description, LeavesNoLinesOfAnOlderGame) {
    const auto pack = [&](const std::string& game, const char* dataFile) {
        packer::WriteGameFiles(Read(game + "[room a]\n"), folder / dataFile);
    };
    Write("other.wzdebug", "lines");
    pack("", "game.win");
    EXPECT_TRUE(exists(folder / "game.wzdebug"));
    pack("[game]\ndebug-information = no\n", "game.win");
    EXPECT_FALSE(exists(folder / "game.wzdebug"));
    pack("", "game.wzdebug");
    EXPECT_TRUE(exists(folder / "game.wzdebug")) << "this is the game";
    EXPECT_EQ(Contents("other.wzdebug"), "lines");

    create_directory(folder / "stuck.wzdebug");
    EXPECT_THROW(pack("", "stuck.win"), packer::PackError);
}

TEST_F(Description, AFullDiskLeavesTheOldGame) {
    Write("game.win", "old");
    std::filesystem::create_symlink("/dev/full", folder / "game.win.part");
    try {
        packer::WriteGameFiles(Read("[room a]\n"), folder / "game.win");
        FAIL() << "written to a full disk";
    } catch (const packer::PackError& fault) {
        EXPECT_THAT(fault.what(), testing::EndsWith("game.win: No space left on device"));
    }
    EXPECT_EQ(Contents("game.win"), "old");
    EXPECT_FALSE(is_symlink(folder / "game.win.part"));
}

TEST_F(Description, KeepsTheLinesOfCode) {
    const packer::GameBuilder game =
        Read("[object obj_dot]\non = Step\n    push.i 1\n\n    # why\n    ret.v\ndepth = 1\n");
    const packer::Listing& code = game.objects.at(0).events.at(0).code;
    EXPECT_EQ(code.text, "push.i 1\n\n\nret.v\n");
    EXPECT_EQ(code.line, 2);
    EXPECT_EQ(game.objects[0].depth, 1);
}

// The game would play without them, and say so only in its log.
TEST_F(Description, TakesNoSoundThatWouldStaySilent) {
    std::vector<uint8_t> wave = WaveFile({1, 2, 3, 4}, 22050);
    Write("sound", {wave.begin(), wave.end()});
    EXPECT_EQ(Fault("[room a]\n[sound b]\nfile = sound"), "");
    wave[34] = 24; // bits
    for (const std::string& content : {std::string(wave.begin(), wave.end()), std::string("ID3 of an MP3"),
                                       std::string("OggS with an OpusHead")}) {
        Write("sound", content);
        EXPECT_EQ(
            Fault("[room a]\n[sound b]\nfile = sound"),
            "game.txt:2: The sound b would stay silent: it is neither a WAV file of 8 or 16 bits nor Ogg "
            "Vorbis, or it is damaged");
    }
}

TEST_F(Description, SaysWhichLineIsWrong) {
    const std::pair<const char*, const char*> cases[] = {
        {"name = x", "game.txt:1: The first section has not begun"},
        {"[game]\nhello", "game.txt:2: This is neither a [section] nor 'key = value'"},
        {"[gem]", "game.txt:1: There is no section [gem]"},
        {"[game]\nspeed = fast", "game.txt:2: 'speed' needs a number, not 'fast'"},
        {"[game]\nwindow = 320", "game.txt:2: 'window' needs another value"},
        {"[game]\nid = 1 2", "game.txt:2: 'id' has more values than it can take: '2'"},
        {"[game]\nlayers = maybe", "game.txt:2: 'layers' is one of yes, no, not 'maybe'"},
        {"[path a]\ncolour = #ffffff",
         "game.txt:2: [path] has no 'colour'; it may have closed, point, precision, smooth"},
        {"[path a]\n[path a]", "game.txt:2: The path a is there already"},
        {"[layer Dots]", "game.txt:1: A layer belongs to the room above it, but there is none"},
        {"[room a]\ncolour = red", "game.txt:2: 'colour' needs a colour such as #ff8000, not 'red'"},
        {"[room a]\nsize = 3 4\n    ret.v", "game.txt:2: 'size' takes no code"},
        {"[room a]\n\ninstance = obj_dot 1 2", "game.txt:3: There is no object named 'obj_dot'"},
        {"[room a]\nsize = 640 -480", "game.txt:2: A room is at least one pixel wide and high"},
        {"[object a]\non = Step\n    call.i draw_text 3\n    call.i draw_txt 3",
         "game.txt:4: There is no function draw_txt"},
        {"[game]\nlayers = no\n[object a]\non = Step\n    call.i draw_flush 0\n    call.i gpu_push_state 0",
         "game.txt:6: A game with 'layers = no' has no function gpu_push_state"},
        {"[object a]\non = Step\n    call.i b 0\n    function b", "game.txt:3: There is no function b"},
        {"[game]\nlayers = no\n[script gc_collect]\n[object a]\non = Step\n    call.i gc_collect 0", ""},
        {"[object a]\non = Step\n    push.v builtin.mouse_z",
         "game.txt:3: The engine has no variable 'mouse_z'"},
        {"[object a]\non = Jump", "game.txt:2: There is no event 'Jump'"},
        {"[object a]\non = Step\n\n    jump.i 3", "game.txt:4: 'jump.i' is no instruction"},
        {"[sprite a]\norigin = 1 1", "game.txt:1: The sprite a has no picture"},
        {"[object a]\non = Step\n    push.i.e 1\n    push.i spr_b",
         "game.txt:4: There is nothing named 'spr_b'"},
        {"[sprite a]\npicture = dots.png\n[object a]\non = Step\n    push.i a",
         "game.txt:5: 'a' can mean the sprite or the object of this name: rename one of them"},
        {"[object a]\nphysics = circle 2 2", "game.txt:2: A circle has a centre and a radius: x y radius"},
        {"[object a]\nphysics = polygon", "game.txt:2: A polygon has 3 to 8 corners, clockwise"},
        {"[object a]\nphysics = box",
         "game.txt:1: a has no sprite that its physics shape could be taken from: "
         "'physics' can name the points"},
        {"[sound a]\ngain = 1", "game.txt:1: The sound a needs a 'file'"},
        {"[sound a]\nfile = dots.png\nkind = streamed",
         "game.txt:1: The sound a is not Ogg Vorbis: only a WAV file is 'uncompressed'"},
        {"[object a]\n[room b]\ninstance = a 0 0 id 100005\n[room c]\n[layer d]\ninstance = a 0 0 id 100005",
         "game.txt:6: The id 100005 belongs to the instance in line 3"},
        {"[sequence a]\n[track b]\nkind = text\nkey = 0 9 Hello you",
         "game.txt:4: 'key' takes one text, in double quotes if it has blanks, not 'you' as well"},
        {"[sprite a]\npicture = dots.png\n[sequence b]\n[track c]\nkind = graphic\nkey = 0 9 a once a",
         "game.txt:6: 'key' takes one name, not 'a' as well"},
        {"[room a]\n[layer b]\neffect = c\nproperty = colour d red",
         "game.txt:4: 'property' needs a colour such as #ff8000, not 'red'"},
    };
    for (const auto& [text, fault] : cases)
        EXPECT_EQ(Fault(text), fault) << text;
    EXPECT_THAT(Fault("[sprite a]\npicture = none.png"), HasSubstr("game.txt:2: Cannot read the picture"));
}

} // namespace

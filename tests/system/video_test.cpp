// A video of two seconds, made by FFmpeg: orange and silent in the first, blue with a steady level in the
// second.
#include "data/buffers/buffer_table.h"
#include "support/async_notes.h"
#include "support/fake_sound.h"
#include "support/function_cases.h"
#include "support/own_folder.h"

namespace {

class Video : public testing::Test {
  protected:
    static packer::GameBuilder Cinema() {
        packer::GameBuilder game;
        game.objects = {{.name = "obj", .events = {{"Other 70", NoteAsyncValues({"type"})}}}};
        game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
        return game;
    }
    void Make(const std::string& name, const std::string& options) const {
        const std::string command =
            "ffmpeg -v error -f lavfi -i 'color=0xe08020:34x18:10:d=1,format=rgb24[a];"
            "color=0x2040e0:34x18:10:d=1,format=rgb24[b];[a][b]concat' "
            "-f lavfi -i 'aevalsrc=gte(t\\,1)/2|gte(t\\,1)/2:d=2:s=44100' " +
            options + " " + (folder.path / name).string();
        ASSERT_EQ(std::system(command.c_str()), 0);
    }

    // Frames of a tenth of a second. Answers the level of the sound in the middle of the last.
    float Play(int frames) {
        std::vector<float> samples;
        for (; frames > 0; --frames) {
            samples = loudspeakers.Play(4800);
            game.Frames(1, 100'000);
        }
        return samples.empty() ? 0 : samples[samples.size() / 2];
    }

    // Of the last pixel in the game's only buffer, which is what the surface is filled from.
    static std::string Colour() {
        EXPECT_EQ(Show(Call("video_draw")).substr(0, 3), "[0 ");
        const IBuffer* buffer = Buffer_Get(0);
        const auto is = [pixel = buffer->data + buffer->size - 4](int red, int green, int blue) {
            return std::abs(pixel[0] - red) + std::abs(pixel[1] - green) + std::abs(pixel[2] - blue) < 12 &&
                   pixel[3] == 255;
        };
        return is(0xe0, 0x80, 0x20) ? "orange" : is(0x20, 0x40, 0xe0) ? "blue" : "another colour";
    }

    OwnFolder folder;
    HostFakeSound loudspeakers;
    PlayedGame game{Cinema()};
};

TEST_F(Video, PlaysInStepWithItsSoundPausesSeeksAndEnds) {
    Make("film.mkv", "-c:v ffv1 -pix_fmt yuv420p -c:a pcm_s16le");
    Check({{"video_draw", {}, "[-1 -1 -1]"},
           {"video_open", {"film.mkv"}, "0"},
           {"video_get_status", {}, "1"},
           {"video_get_duration", {}, "2000"}});
    EXPECT_EQ(game.FrameNotes(2), "video_start");
    EXPECT_EQ(Play(9), 0);
    EXPECT_EQ(Colour(), "orange");
    game.Frames(5, 100'000); // in which the loudspeakers take nothing
    Check({{"video_get_position", {}, "900"},
           {"surface_get_width", {Call("video_draw").array->items[1]}, "34"}});
    EXPECT_NEAR(Play(2), 0.5, 0.01);
    EXPECT_EQ(Colour(), "blue");

    Call("video_pause");
    EXPECT_EQ(Play(3), 0);
    Check({{"video_get_status", {}, "3"}, {"video_get_position", {}, "1100"}, {"video_seek_to", {800}, "0"}});
    EXPECT_EQ(Colour(), "orange");
    Call("video_set_volume", {0.5});
    EXPECT_EQ(Play(2), 0);
    EXPECT_NEAR(Play(1), 0.25, 0.01);
    EXPECT_EQ(game.TakeNotes(), "video_start");

    Play(8);
    Check({{"video_get_status", {}, "2"}});
    Play(5);
    EXPECT_EQ(game.TakeNotes(), "video_end");
    Check({{"video_get_status", {}, "0"}, {"video_draw", {}, "[-1 -1 -1]"}});
    EXPECT_EQ(Buffer_Get(0), nullptr);
}

TEST_F(Video, WithoutSoundItFollowsTheClockAndLoops) {
    Make("silent.mp4", "-an -c:v libx264 -pix_fmt yuv444p");
    Call("video_open", {"silent.mp4"});
    Call("video_enable_loop", {true});
    Play(16);
    Call("buffer_delete", {Colour() == "blue" ? 0 : -1}); // game code can reach it
    Call("video_open", {"silent.mp4"});                   // refused
    Check({{"video_get_position", {}, "1500"}});
    EXPECT_EQ(Colour(), "blue");
    Play(7);
    EXPECT_EQ(Colour(), "orange");
    Call("video_close");
    Play(3);
    EXPECT_EQ(game.TakeNotes(), "video_start video_start video_end");
}

// Pictures of red, green and blue can have the mark as well.
TEST_F(Video, OfHighDefinitionHasItsOwnColours) {
    const std::string marked = "-an -colorspace bt709 -color_primaries bt709 -color_trc bt709 ";
    for (const char* format :
         {"-c:v libx264 -vf scale=out_color_matrix=bt709,format=yuv420p",
          "-c:v libx264 -vf scale=out_color_matrix=bt709,format=yuv444p", "-c:v qtrle -pix_fmt rgb24"}) {
        Make("film.mov", "-y " + marked + format);
        Call("video_open", {"film.mov"});
        Play(2);
        EXPECT_EQ(Colour(), "orange") << format;
        Call("video_close");
        Play(3);
    }
}

// A playlist without an end stands for a broadcast, of which more may come.
TEST_F(Video, IsOneFileAndNoListOfThem) {
    Make("film.mkv", "-c:v ffv1 -c:a pcm_s16le");
    const std::string playlist = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:99999999,\n";
    for (const std::string& list :
         {playlist + "film.mkv\n#EXT-X-ENDLIST\n", std::string("ffconcat version 1.0\nfile film.mkv\n"),
          playlist + "film.mkv\n", playlist + "list.m3u8\n"}) {
        std::ofstream(folder.path / "list.m3u8") << list;
        Check({{"video_open", {"list.m3u8"}, "0"}, {"video_get_status", {}, "0"}});
    }
}

TEST_F(Video, WhatGoesWrongLeavesThePlayerFreeForTheNext) {
    Make("film.mkv", "-c:v ffv1 -c:a pcm_s16le");
    std::ofstream(folder.path / "junk.mp4") << "no video";
    for (const char* name : {"junk.mp4", "missing.mp4", "http://127.0.0.1:1/film.mp4"})
        Check({{"video_open", {name}, "0"}, {"video_get_status", {}, "0"}});
    Call("video_open", {"film.mkv"});
    Play(2);
    loudspeakers.Unplug();
    EXPECT_EQ(game.FrameNotes(4), "video_start video_end");
    std::filesystem::resize_file(folder.path / "film.mkv", 100'000);
    Call("video_open", {"film.mkv"});
    Play(25);
    EXPECT_EQ(game.TakeNotes(), "video_start video_end");
    Call("video_open", {"film.mkv"});
    Call("game_restart");
    Play(2);
    Check({{"video_get_status", {}, "0"}});
}

} // namespace

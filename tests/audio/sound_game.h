// A little game with sounds of every kind, in a folder of its own. Its output is the fake one, at the rate of
// the sounds, so that what is heard can be compared sample by sample.
#pragma once

#include <chrono>
#include <functional>
#include <gmock/gmock.h>
#include <optional>
#include <thread>

#include "audio/streams/ogg_audio.h"
#include "support/data_folder.h"
#include "support/fake_sound.h"
#include "support/function_cases.h"
#include "support/played_game.h"
#include "support/wave_file.h"

constexpr int RATE = 8000;
constexpr int BLOCK = 160; // frames of the device in a frame of the game
constexpr int64_t FRAME_TIME = 20'000;
const float CENTRED = 1 / std::sqrt(2.0f); // on each side, of a sound that has no place

// STEADY is a tenth of a second at 0.5; RAMP counts 1, 2, 3 ... for a second.
constexpr int STEADY = 0, RAMP = 1, LOW = 2, LOW_DECODED = 3, LOW_STREAMED = 4, HIGH = 5, HIGH_DECODED = 6;
constexpr int STEREO = 7, STEREO_DECODED = 8, LATER = 9, LATER_OGG = 10;

using Samples = std::vector<float>;

inline std::vector<uint8_t> ReadData(const std::string& name) {
    std::ifstream stream(Test_DataFolder() + "/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

inline std::string NoteEntry(const std::string& key) {
    return "push.s \"" + key +
           "\"\nconv.s.v\npush.v self.async_load\ncall.i ds_map_find_value 2\npop.v.v global.entry\n" +
           NoteValue("global.entry");
}

inline packer::GameBuilder GameWithSounds() {
    using enum packer::SoundKind;
    std::vector<int16_t> ramp(RATE);
    for (int frame = 0; frame < RATE; ++frame)
        ramp[frame] = static_cast<int16_t>(frame + 1);
    const std::vector<uint8_t> steady = WaveFile(std::vector<int16_t>(RATE / 10, 16384), RATE);
    packer::GameBuilder game;
    game.audioGroups = {{"always"}, {"later"}, {"empty"}};
    game.sounds = {{"steady", steady},
                   {"ramp", WaveFile(ramp, RATE)},
                   {"low", ReadData("low.ogg"), compressed},
                   {"low_decoded", ReadData("low.ogg"), decoded},
                   {"low_streamed", ReadData("low.ogg"), streamed},
                   {"high", ReadData("high.ogg"), compressed},
                   {"high_decoded", ReadData("high.ogg"), decoded},
                   {"stereo", ReadData("stereo.ogg"), compressed},
                   {"stereo_decoded", ReadData("stereo.ogg"), decoded},
                   {"later", steady, uncompressed, 0.5f, "later"},
                   {"later_ogg", ReadData("low.ogg"), compressed, 1, "later"}};
    game.objects = {
        {.name = "obj_ear",
         .events = {{.on = "Other 72", .code = NoteEntry("type") + NoteEntry("group_id")},
                    {.on = "Other 73", .code = NoteEntry("channel_index") + NoteEntry("data_len")},
                    {.on = "Other 74", .code = NoteEntry("buffer_id") + NoteEntry("queue_shutdown")},
                    {.on = "Other 75", .code = NoteEntry("event_type") + NoteEntry("status")}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "All", .instances = {{"obj_ear", 0, 0}}}}}};
    return game;
}

class SoundGame : public testing::Test {
  protected:
    SoundGame() {
        folder = (std::filesystem::temp_directory_path() / "sounds-XXXXXX").string();
        EXPECT_TRUE(mkdtemp(folder.data()));
        devices.ownFormat = {RATE, 2};
    }
    ~SoundGame() override {
        game.reset();
        std::filesystem::remove_all(folder);
    }

    void Write(const std::string& name, const std::vector<uint8_t>& bytes) {
        std::ofstream(folder + "/" + name, std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    }

    // Streams are decoded with the frames unless they are to have their threads.
    void Start(const packer::GameBuilder& description = GameWithSounds(), bool streamThreads = false,
               const std::vector<std::string>& options = {}) {
        game.reset();
        for (const packer::SideFile& file : description.PackSideFiles())
            Write(file.name, file.bytes);
        const std::string usualFolder = std::filesystem::temp_directory_path();
        setenv("TMPDIR", folder.c_str(), 1); // where the data file is written
        game.emplace(description, nullptr, options);
        setenv("TMPDIR", usualFolder.c_str(), 1);
        OggAudio.pollsOnMainThread = !streamThreads;
        Frames(1);
        firstNotes = PlayedGame::TakeNotes();
    }

    void Frames(int count) { game->Frames(count, FRAME_TIME); }

    // Whole frames of the game, each with its block. Left and right take turns.
    Samples Hear(
        int frames, const std::function<void()>& beforeBlock = [] {}) {
        Samples heard;
        while (std::ssize(heard) < 2 * frames) {
            Frames(1);
            beforeBlock();
            const Samples block = devices.Play(BLOCK);
            heard.insert(heard.end(), block.begin(), block.end());
        }
        heard.resize(2 * frames);
        return heard;
    }
    float Level(int side = 0) { return Hear(BLOCK)[2 * (BLOCK - 1) + side]; }

    // The whole sound, as one buffer plays it.
    Samples Reference(int sound, int frames, bool loop = false) {
        const Value voice = Play(sound, loop);
        const Samples heard = Hear(frames);
        Call("audio_stop_sound", {voice});
        Hear(3 * BLOCK);
        return heard;
    }

    static Value Play(const Value& sound, bool loop = false, double priority = 1) {
        return Call("audio_play_sound", {sound, priority, loop});
    }
    static bool Is(const char* function, const Value& argument) {
        return Call(function, {argument}).real != 0;
    }

    static bool WaitUntil(const std::function<bool()>& condition) {
        for (int tries = 0; tries < 60'000; ++tries) {
            if (condition()) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    bool FramesUntil(const std::function<bool()>& condition) {
        return WaitUntil([&] { return Frames(1), condition(); });
    }

    static std::string LogOf(const std::function<void()>& action) {
        testing::internal::CaptureStdout();
        action();
        return testing::internal::GetCapturedStdout();
    }

    std::string folder, firstNotes;
    HostFakeSound devices;
    std::optional<PlayedGame> game;
};

inline void ExpectSame(const Samples& heard, const Samples& expected, float tolerance = 1e-6f) {
    ASSERT_EQ(heard.size(), expected.size());
    for (size_t at = 0; at < heard.size(); ++at)
        ASSERT_NEAR(heard[at], expected[at], tolerance) << "at frame " << at / 2;
}

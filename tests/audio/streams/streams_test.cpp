// Ogg Vorbis that is decoded while it plays must sound exactly as it does when it is decoded at once.
#include <random>

#include "audio/mixer/al_context.h"
#include "audio/sound_game.h"
#include "audio/voices.h"
#include "debug/audio_overlay.h"
#include "support/ogg_pages.h"

using namespace WZOpenAL;
using testing::HasSubstr;

namespace {

using Streams = SoundGame;

TEST_F(Streams, SoundAsTheirDecodedTwins) {
    Start();
    const Samples decoded = Reference(STEREO_DECODED, 8000);
    for (int frame = 0; frame < 8000; ++frame)
        ASSERT_NEAR(decoded[2 * frame], 0.5 * CENTRED * std::sin(2 * std::numbers::pi * 300 * frame / RATE),
                    0.1);

    const Value fromFile = Call("audio_create_stream", {"low_streamed.ogg"});
    ASSERT_EQ(fromFile.real, 300000);
    const std::pair<int, int> twins[] = {
        {LOW, LOW_DECODED}, {LOW_STREAMED, LOW_DECODED}, {300000, LOW_DECODED}, {STEREO, STEREO_DECODED}};
    for (const auto& [streamed, twin] : twins) {
        for (const bool loop : {false, true}) {
            SCOPED_TRACE(testing::Message() << streamed << " loop " << loop);
            const Samples expected = Reference(twin, 50'000, loop);
            const Value voice = Play(streamed, loop);
            ExpectSame(Hear(50'000), expected);
            EXPECT_EQ(Is("audio_is_playing", voice), loop);
            Call("audio_stop_all");
            Hear(4 * BLOCK);
        }
    }
}

TEST_F(Streams, PauseAndSeekAlsoBeforeTheyHaveBegun) {
    Start();
    const Samples whole = Reference(LOW_DECODED, 24000);
    const auto from = [&](int frame) { return Samples(&whole[2 * frame], &whole[2 * (frame + 9600)]); };
    const Value voice = Play(LOW, true);
    const auto position = [&] { return Call("audio_sound_get_track_position", {voice}).real; };
    Call("audio_pause_sound", {voice});
    Call("audio_sound_set_track_position", {voice, 1.03125});
    EXPECT_TRUE(Is("audio_is_paused", voice));
    EXPECT_EQ(position(), 1.03125);
    ExpectSame(Hear(2 * BLOCK), Samples(4 * BLOCK));

    Call("audio_resume_all");
    ExpectSame(Hear(9600), from(8250));
    game->Frames(1, FRAME_TIME / 2); // of the last block, half is still to be heard
    EXPECT_NEAR(position(), 2.22125, 1e-5);
    Hear(8000);
    Frames(1);
    EXPECT_NEAR(position(), 0.23125, 1e-5);
    Call("audio_sound_set_track_position", {voice, 3.5}); // a loop goes round
    ExpectSame(Hear(9600), from(4000));

    const Value once = Play(HIGH);
    Call("audio_sound_set_track_position", {once, 100});
    Frames(1);
    EXPECT_FALSE(Is("audio_is_playing", once));
}

TEST_F(Streams, GoOnWhereTheyRanDry) {
    Start();
    const Samples whole = Reference(LOW_DECODED, 24000);
    const Value voice = Play(LOW);
    Frames(1);
    devices.Play(20'000); // more than its two buffers hold
    ExpectSame(Hear(24000 - 16384), {whole.begin() + 2 * 16384, whole.end()});
    Frames(1);
    EXPECT_FALSE(Is("audio_is_playing", voice));
}

TEST_F(Streams, ThatAreStolenAreNotHeardAtTheGainOfTheThief) {
    Start();
    const Samples thief = Reference(HIGH_DECODED, 4 * BLOCK);
    Call("audio_channel_num", {4});
    for (int voice = 0; voice < 4; ++voice)
        Call("audio_sound_gain", {Play(LOW, true), 0, 0});
    Hear(BLOCK);
    Play(HIGH, false, 2);
    ExpectSame(devices.Play(BLOCK), Samples(2 * BLOCK)); // before its thread has come by
    ExpectSame(Hear(4 * BLOCK), thief);
}

TEST_F(Streams, FromFilesFadeAndGiveUpTheirIdWhenNothingPlaysThem) {
    Start();
    Check({{"audio_create_stream", {"nothing.ogg"}, "-1"},
           {"audio_create_stream", {"low_streamed.ogg"}, "300000"}});
    Play(300000);
    Call("audio_sound_gain", {300000, 0, 80});
    Frames(1);
    Check({{"audio_sound_get_gain", {300000}, "0.75"},
           {"audio_destroy_stream", {299999}, "-1"},
           {"audio_destroy_stream", {300000}, "1"},
           {"audio_play_sound", {300000, 1, false}, "-1"},
           {"audio_create_stream", {"low_streamed.ogg"}, "300001"}});
    EXPECT_EQ(Level(), 0);
    Check({{"audio_exists", {300000}, "0"}, {"audio_create_stream", {"low_streamed.ogg"}, "300000"}});
}

TEST_F(Streams, HaveAThreadForEveryVoice) {
    Start(GameWithSounds(), true);
    Call("audio_channel_num", {5});
    for (int voice = 0; voice < 6; ++voice)
        Play(STEREO);
    for (const CAudioVoice& voice : AudioVoices)
        EXPECT_TRUE(WaitUntil([&] { return alGetSourcei(voice.source, AL_SOURCE_STATE) == AL_PLAYING; }));
    EXPECT_TRUE(WaitUntil([&] { return Hear(BLOCK), !Is("audio_is_playing", STEREO); }));
}

constexpr size_t PLACE_OF_RATE = 40, DAMAGED_CODE_BOOK = 1000;

TEST(Decoder, IsNotAskedAgainOnceCodeBooksHaveProvedDamaged) {
    const std::vector<uint8_t> whole = ReadData("low.ogg");
    int refused = 0;
    for (size_t place = 100; place < 2600; place += 5) {
        std::vector<uint8_t> damaged = whole;
        damaged[place] ^= 1;
        MendChecksums(damaged);
        OggDecoder decoder;
        int16_t samples[100];
        std::string fault;
        if (decoder.Open({.bytes = damaged}) != 0 || decoder.Read(samples, false, fault) > 0) continue;
        ++refused;
        EXPECT_NE(decoder.Seek(12'000), 0);
        EXPECT_EQ(decoder.Read(samples, true, fault), 0);
    }
    EXPECT_GT(refused, 50);
}

TEST(Decoder, LeavesOutADamagedPageAndGoesOn) {
    constexpr int FRAMES = 24'000, PAGE = 2'048, TAIL = 8'000;
    std::vector<uint8_t> file = ReadData("pages.ogg");
    std::vector<int16_t> heard[2];
    for (std::vector<int16_t>& samples : heard) {
        OggDecoder decoder;
        ASSERT_EQ(decoder.Open({.bytes = file}), 0);
        samples.resize(2 * FRAMES);
        std::string fault;
        samples.resize(decoder.Read(samples, false, fault));
        EXPECT_EQ(fault, &samples == heard ? "" : "ov_read error: -3\n");
        std::vector<int16_t> rounds(3 * FRAMES);
        EXPECT_EQ(decoder.Read(rounds, true, fault), rounds.size()) << "a loop goes on";
        file[3'200] ^= 1;
    }
    EXPECT_EQ(heard[0].size(), FRAMES);
    EXPECT_EQ(heard[1].size(), FRAMES - PAGE);
    EXPECT_TRUE(std::equal(heard[0].end() - TAIL, heard[0].end(), heard[1].end() - TAIL));
}

TEST_F(Streams, WhosePartsHaveDifferentRatesAreRefused) {
    Start();
    std::vector<uint8_t> next = ReadData("pages.ogg");
    for (const bool differ : {false, true}) {
        if (differ) next[PLACE_OF_RATE] ^= 1;
        MendChecksums(next);
        std::vector<uint8_t> both = ReadData("low.ogg");
        both.insert(both.end(), next.begin(), next.end());
        Write("both.ogg", both);
        const Value sound = Call("audio_create_stream", {"both.ogg"});
        const std::string log = LogOf([&] {
            Play(sound);
            Frames(1);
        });
        EXPECT_EQ(log.find("same sample rate") != std::string::npos, differ) << log;
        EXPECT_EQ(Call("audio_sound_length", {sound}).real, differ ? 0 : 6);
    }
}

TEST_F(Streams, HaveNoGapsAtAHighPitch) {
    Start();
    for (const int sound : {STEREO, STEREO_DECODED})
        Call("audio_sound_pitch", {sound, 40});
    const Samples expected = Reference(STEREO_DECODED, 8000, true);
    ExpectSame(Reference(STEREO, 8000, true), expected);
}

class SyncGroups : public SoundGame {
  protected:
    void SetUp() override { Start(); }

    static Value GroupOf(std::initializer_list<int> sounds, bool loop) {
        const Value group = Call("audio_create_sync_group", {loop});
        for (const int sound : sounds)
            Call("audio_play_in_sync_group", {group, sound});
        return group;
    }
    static int32_t Ask(const Value& group, int32_t parameter) {
        return alGetSourcei(OggAudio.FindSyncGroup(static_cast<int>(group.real))->Source(), parameter);
    }
    static bool IsPlaying(const Value& group) { return Is("audio_sync_group_is_playing", group); }
    static double Position(const Value& group) {
        return Call("audio_sync_group_get_track_pos", {group}).real;
    }
};

TEST_F(SyncGroups, StayInStepToTheSampleAndPlayToTheirEnd) {
    constexpr int FRAMES = 52'000;
    for (const bool loop : {false, true}) {
        Samples expected = Reference(LOW_DECODED, FRAMES, loop);
        const Samples high = Reference(HIGH_DECODED, FRAMES, loop);
        for (size_t at = 0; at < expected.size(); ++at)
            expected[at] = (expected[at] + high[at] / 2) / CENTRED;
        const Value group = GroupOf({LOW_STREAMED, HIGH}, loop);
        Call("audio_sound_gain", {HIGH, 0.5, 0});
        for (int round = 0; round < 2; ++round) {
            Call("audio_start_sync_group", {group});
            ExpectSame(Hear(FRAMES), expected, 1e-4f);
            EXPECT_EQ(IsPlaying(group), loop);
            Call("audio_stop_sync_group", {group});
            Frames(1);
            EXPECT_EQ(Ask(group, AL_BUFFERS_QUEUED), 0);
        }
        Call("audio_destroy_sync_group", {group});
    }
}

TEST_F(SyncGroups, ConvertTheirMembersToTheChannelsAndTheRateOfTheFirst) {
    constexpr int FRAMES = 30'000, FAST = FIRST_STREAM_ID, FASTER = FIRST_STREAM_ID + 1;
    for (const auto& [name, rate] : {std::pair("fast.ogg", RATE * 3 / 2), {"faster.ogg", RATE * 2}}) {
        std::vector<uint8_t> file = ReadData("low.ogg");
        std::memcpy(&file[PLACE_OF_RATE], &rate, sizeof rate);
        MendChecksums(file);
        Write(name, file);
        Call("audio_create_stream", {name});
    }
    for (const int sound : {LOW, STEREO, FAST, FASTER})
        Call("audio_sound_gain", {sound, 0.5, 0});
    const std::vector<int> groups[] = {{STEREO, LOW, FAST, FASTER}, {LOW, STEREO, FAST}, {FASTER, LOW}};
    for (const std::vector<int>& members : groups) {
        for (const bool loop : {false, true}) {
            SCOPED_TRACE(testing::Message() << "first " << members[0] << " loop " << loop);
            const Value group = Call("audio_create_sync_group", {loop});
            Samples expected(2 * FRAMES);
            for (const int member : members) {
                const Samples heard = Reference(member, FRAMES, loop);
                for (size_t at = 0; at < heard.size(); ++at)
                    expected[at] += (heard[at] + heard[members[0] == STEREO ? at : at ^ 1]) / (2 * CENTRED);
                Call("audio_play_in_sync_group", {group, member});
            }
            Call("audio_start_sync_group", {group});
            ExpectSame(Hear(FRAMES), expected, 2e-4f);
            Call("audio_destroy_sync_group", {group});
        }
    }
}

TEST_F(SyncGroups, TellWhatIsHeardAndEndWithTheLastOfIt) {
    constexpr int FRAMES = 24'000;
    for (const bool loop : {false, true}) {
        const Value group = GroupOf({LOW, HIGH}, loop);
        Call("audio_start_sync_group", {group});
        for (int heard = 0; heard < 2 * FRAMES; heard += BLOCK) {
            Frames(1);
            const int expected = loop ? heard % FRAMES : std::min(heard, FRAMES);
            ASSERT_NEAR(Position(group) * RATE, expected, 0.01) << loop;
            ASSERT_EQ(IsPlaying(group), loop || heard < FRAMES) << heard;
            Hear(BLOCK);
        }
        Call("audio_stop_sync_group", {group});
    }
}

TEST_F(SyncGroups, EndAtOnceWhenNothingCanBeDecoded) {
    std::vector<uint8_t> damaged = ReadData("low.ogg");
    damaged[DAMAGED_CODE_BOOK] ^= 1;
    MendChecksums(damaged);
    Write("low_streamed.ogg", damaged);
    const Value group = GroupOf({LOW_STREAMED}, true);
    Call("audio_start_sync_group", {group});
    EXPECT_THAT(LogOf([&] { Frames(1); }), HasSubstr("ov_read error: -137"));
    EXPECT_FALSE(IsPlaying(group));
}

TEST_F(SyncGroups, PauseRefuseAndFail) {
    Call("audio_channel_num", {8});
    const Value group = GroupOf({}, false);
    const char* add = "audio_play_in_sync_group";
    Check({{add, {group, STEADY}, "-1"},
           {add, {group, LATER_OGG}, "-1"},
           {add, {group, LOW}, "0"},
           {add, {group, LOW_STREAMED}, "1"},
           {add, {group, HIGH}, "-1"},
           {"audio_sync_group_get_track_pos", {group}, "0"},
           {"audio_sync_group_get_track_pos", {7}, "-1"}});
    Call("audio_start_sync_group", {group});
    Call("audio_pause_sync_group", {group});
    EXPECT_EQ(Level(), 0);
    Call("audio_resume_sync_group", {group});
    EXPECT_NE(Level(), 0);

    Write("low_streamed.ogg", {1, 2, 3});
    Call("audio_stop_sync_group", {group});
    Call("audio_start_sync_group", {group});
    EXPECT_THAT(LogOf([&] { Frames(1); }), HasSubstr("ThreadIndex:(0): failed to open stream file!"));
    EXPECT_FALSE(OggAudio.FindSyncGroup(0));
}

TEST_F(SyncGroups, StopWithAllSoundsAndKeepNoThreadWhenTheGameBeginsAnew) {
    Start(GameWithSounds(), true);
    const auto threads = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    };
    const auto before = threads();
    const Value group = GroupOf({LOW}, true);
    for (const char* end : {"audio_stop_all", "game_restart"}) {
        Call("audio_start_sync_group", {group});
        ASSERT_TRUE(WaitUntil([&] { return Ask(group, AL_SOURCE_STATE) == AL_PLAYING; })) << end;
        Call(end);
        Frames(1);
        EXPECT_FALSE(IsPlaying(group)) << end;
        EXPECT_TRUE(WaitUntil([&] { return Ask(group, AL_BUFFERS_QUEUED) == 0; })) << end;
    }
    EXPECT_TRUE(WaitUntil([&] { return threads() == before; }));
}

TEST_F(SyncGroups, OutliveTheAudioGroupOfTheirSound) {
    const Samples expected = Reference(LOW_DECODED, 20'000);
    Call("audio_group_load", {1});
    ASSERT_TRUE(FramesUntil([] { return Is("audio_group_is_loaded", 1); }));
    const Value group = GroupOf({LATER_OGG}, false);
    Call("audio_group_unload", {1});
    Frames(2);
    Call("audio_start_sync_group", {group});
    EXPECT_NEAR(Hear(20'000).back() * CENTRED, expected.back(), 1e-4);
}

// Everything at once, with all threads and the silent device. ZORVANE_SOAK_SECONDS makes it last.
TEST_F(Streams, SurviveACrowdThatDoesEverything) {
    const char* seconds = std::getenv("ZORVANE_SOAK_SECONDS");
    const auto end =
        std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 0);
    devices.opensDevices = false;
    Start(GameWithSounds(), true);
    std::mt19937 random(23);
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    int lastVoice = 400001;
    const auto voice = [&] { return lastVoice - below(128); };
    const auto started = [&](const Value& id) { lastVoice = std::max(lastVoice, static_cast<int>(id.real)); };
    const auto sound = [&] { return below(12) ? below(LATER_OGG + 1) : 300000; };
    Call("audio_emitter_create");
    const std::function<void()> often[] = {
        [&] { started(Play(sound(), below(2), below(10))); },
        [&] { started(Play(sound(), true, below(10))); },
        [&] {
            started(Call("audio_play_sound_on", {0, sound(), below(2), below(10)}));
        },
        [&] { Call("audio_stop_sound", {voice()}); },
        [&] {
            Call("audio_sound_set_track_position", {voice(), below(40) / 10.0});
        },
        [&] { Call("audio_sound_get_track_position", {voice()}); },
        [&] {
            Call("audio_sound_pitch", {voice(), below(40) / 10.0});
        },
        [&] {
            Call("audio_sound_gain", {below(2) ? voice() : sound(), below(10) / 10.0, below(100)});
        },
        [&] { Call(below(2) ? "audio_pause_sound" : "audio_resume_sound", {voice()}); },
    };
    const std::function<void()> seldom[] = {
        [&] { Call(below(2) ? "audio_group_load" : "audio_group_unload", {1}); },
        [&] { Call("audio_sound_length", {LATER}); },
        [&] {
            Is("audio_exists", 300000) ? Call("audio_destroy_stream", {300000})
                                       : Call("audio_create_stream", {"low_streamed.ogg"});
        },
        [&] {
            OggAudio.FindSyncGroup(0) ? Call("audio_destroy_sync_group", {0})
                                      : Call("audio_create_sync_group", {below(2)});
        },
        [&] {
            Call("audio_play_in_sync_group", {0, sound()}), Call("audio_start_sync_group", {0});
        },
        [&] { Call("audio_stop_sync_group", {0}); },
        [&] { Audio_DrawDebug(), Audio_SyncGroupDebugDraw(); },
    };
    size_t mostVoices = 0;
    LogOf([&] {
        for (int frame = 1; frame < 250 || std::chrono::steady_clock::now() < end; ++frame) {
            for (int action = 0; action < 20; ++action)
                often[below(std::size(often))]();
            seldom[below(std::size(seldom))]();
            mostVoices = std::max(mostVoices, AudioVoices.size());
            if (frame % 100 == 0) Call("game_restart");
            if (frame % 170 == 0) Call("audio_channel_num", {128 + 4 * below(4)});
            game->Frames(1, 4000);
            PlayedGame::TakeNotes();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    });
    EXPECT_GE(mostVoices, 128);

    Call("audio_stop_all");
    EXPECT_TRUE(FramesUntil([] { return std::ranges::none_of(AudioVoices, &CAudioVoice::active); }));
    const LockedContext context;
    EXPECT_LE(context->sources.size(), 141);
    EXPECT_LE(context->buffers.size(), 2 * 141 + LATER_OGG);
}

} // namespace

// Sounds, voices, emitters and groups, as game code steers them and as they are heard.
#include "audio/audio.h"
#include "audio/audio_groups.h"
#include "audio/sound_game.h"
#include "audio/voices.h"
#include "debug/audio_overlay.h"
#include "packer/description/description.h"
#include "support/packed_game.h"

using testing::HasSubstr;

namespace {

using Assets = SoundGame;
using Voices = SoundGame;
using Space = SoundGame;
using Groups = SoundGame;
using Devices = SoundGame;

TEST_F(Assets, AreKnownByTheirIds) {
    Start();
    EXPECT_EQ(firstNotes, "audio_system_status available");
    Check({{"audio_play_sound", {RAMP, 1, false}, "400001"},
           {"audio_get_name", {400001}, "'ramp'"},
           {"audio_get_name", {400002}, "'<undefined>'"},
           {"audio_exists", {400001}, "1"},
           {"audio_exists", {LATER}, "1"},
           {"audio_exists", {11}, "0"},
           {"audio_exists", {-1}, "0"},
           {"audio_play_sound", {11, 1, false}, "-1"},
           {"audio_play_sound_at", {LATER, 0, 0, 0, 1, 1, 1, false, 1}, "-1"},
           {"audio_emitter_create", {}, "0"},
           {"audio_play_sound_on", {0, LATER, false, 1}, "-1"},
           {"audio_get_type", {LOW_STREAMED}, "1"},
           {"audio_get_type", {LOW}, "0"},
           {"audio_get_type", {11}, "-1"},
           {"audio_sound_length", {400001}, "1"},
           {"audio_sound_length", {LOW}, "3"},
           {"audio_sound_length", {LOW_STREAMED}, "3"},
           {"audio_sound_length", {HIGH_DECODED}, "2.5"},
           {"audio_sound_length", {LATER}, "-1"},
           {"audio_system", {}, "1"},
           {"MCI_command", {"play"}, "''"}});
    EXPECT_EQ(Audio_Find("high"), HIGH);
    EXPECT_EQ(Audio_Find("High"), -1);
}

TEST_F(Assets, WithoutGroupsAllLieInTheDataFile) {
    packer::GameBuilder description = GameWithSounds();
    description.audioGroups.clear();
    description.sounds.resize(1);
    Start(description);
    Play(0);
    EXPECT_FLOAT_EQ(Level(), 0.5f * CENTRED);
}

TEST_F(Assets, SwitchedOffOrUnwantedOpenNoDeviceAndAnswerNumbers) {
    devices.microphones = {"Headset"};
    for (const bool switchedOff : {false, true}) {
        packer::GameBuilder description = GameWithSounds();
        description.options.audio = switchedOff;
        Start(description, false,
              switchedOff ? std::vector<std::string>{"-noaudio"} : std::vector<std::string>());
        EXPECT_EQ(firstNotes, "audio_system_status available");
        Check({{"audio_play_sound", {0, 1, false}, "-1"},
               {"audio_sound_get_gain", {0}, "0"},
               {"audio_sound_get_track_position", {-1}, "0"},
               {"audio_emitter_create", {}, "-1"},
               {"audio_listener_get_data", {0}, "-1"},
               {"audio_sound_is_playable", {0}, switchedOff ? "0" : "1"},
               {"audio_system", {}, "0"},
               {"audio_system_is_available", {}, "1"},
               {"audio_create_sync_group", {false}, "0"},
               {"audio_get_recorder_count", {}, "0"},
               {"audio_start_recording", {0}, "-1"}});
        const Value buffer = Call("buffer_create", {8, 0, 1});
        Call("buffer_write", {buffer, 4, 1});
        EXPECT_EQ(LogOf([&] { Call("audio_create_buffer_sound", {buffer, 4, RATE, 0, 0, 0}); }), "");
        Audio_SyncGroupDebugDraw();
        EXPECT_TRUE(devices.Play(1).empty());
    }
}

TEST_F(Assets, DamagedOnesStaySilentAndSaySo) {
    packer::GameBuilder description = GameWithSounds();
    description.sounds[STEADY].data.resize(30);
    description.sounds[LOW].data.resize(100);
    description.sounds[LOW_DECODED].data.resize(100);
    const std::string log = LogOf([&] {
        Start(description);
        std::filesystem::remove(folder + "/low_streamed.ogg");
        for (const int sound : {STEADY, LOW, LOW_DECODED, LOW_STREAMED}) {
            const Value voice = Play(sound);
            EXPECT_EQ(Level(), 0);
            EXPECT_FALSE(Is("audio_is_playing", voice)) << sound;
        }
    });
    for (const char* line :
         {"steady stays silent", "opening ogg stream for low_decoded.ogg", "ov_open_callbacks error",
          "could not find audio file for sound low_streamed.ogg"})
        EXPECT_THAT(log, HasSubstr(line));
}

TEST_F(Assets, ComeFromADescription) {
    Write("beep.wav", WaveFile(Sine(400, RATE / 2, RATE), RATE));
    Write("tune.ogg", ReadData("low.ogg"));
    std::ofstream(folder + "/game.txt") << "[audio-group always]\n[audio-group later]\n[room room]\n"
                                           "[sound beep]\nfile = beep.wav\ngain = 0.25\n"
                                           "[sound tune]\nfile = tune.ogg\ngroup = later\n"
                                           "[sound music]\nkind = streamed\nfile = tune.ogg\n";
    Start(packer::ReadDescription(folder + "/game.txt"));
    Check({{"audio_sound_length", {0}, "0.5"},
           {"audio_sound_get_gain", {0}, "0.25"},
           {"audio_group_load", {1}, "1"},
           {"audio_sound_length", {1}, "3"},
           {"audio_get_type", {2}, "1"},
           {"audio_sound_length", {2}, "3"}});
}

TEST_F(Assets, RecordsAndEntriesOutsideTheFileAreLeftOut) {
    PackedGame packed(GameWithSounds());
    const auto spoil = [&](size_t offset) { packed.bytes[offset + 3] = 0x7F; };
    const size_t sounds = packed.Chunk("SOND").Begin(), entries = packed.Chunk("AUDO").Begin();
    spoil(sounds + 4 + 4 * STEADY);                                  // where its record is
    spoil(packed.File().At(sounds + 4 + 4 * LOW).ReadUInt32() + 32); // the number of its entry
    spoil(packed.File().At(entries + 4 + 4 * RAMP).ReadUInt32());    // its entry's length
    const std::string log = LogOf([&] {
        Audio_Load(packed.Chunk("SOND"), packed.File());
        AudioGroup_Load(packed.Chunk("AGRP"), packed.File());
        Audio_WAVs(packed.Chunk("AUDO"), packed.File(), 0);
    });
    EXPECT_EQ(std::ranges::count(log, '\n'), 3) << log;
    EXPECT_FALSE(Audio_GetSound(STEADY));
    EXPECT_TRUE(Audio_GetSound(RAMP)->audioData.empty());
    EXPECT_TRUE(Audio_GetSound(LOW)->audioData.empty());
    EXPECT_EQ(Audio_GetSound(HIGH)->audioData.size(), ReadData("high.ogg").size());
    Audio_FreeSounds();
}

TEST_F(Voices, PlayOnceOrLoopWithoutAGap) {
    Start();
    const Value once = Play(STEADY);
    Samples expected(2 * 800, 0.5f * CENTRED);
    expected.resize(2 * 1000);
    ExpectSame(Hear(1000), expected);
    EXPECT_FALSE(Is("audio_is_playing", once));

    Play(RAMP, true);
    expected.clear();
    for (int frame = 0; frame < 20'000; ++frame)
        expected.insert(expected.end(), 2, (frame % RATE + 1) / 32768.0f * CENTRED);
    ExpectSame(Hear(20'000), expected);
}

TEST_F(Voices, PauseSeekAndChangeTheirPitch) {
    Start();
    const auto frameHeard = [&] { return std::round(Level() / CENTRED * 32768); };
    Call("audio_sound_set_track_position", {RAMP, 0.25});
    Call("audio_sound_set_track_position", {RAMP, 7}); // beyond its end
    const Value voice = Play(RAMP);
    EXPECT_EQ(frameHeard(), 2000 + BLOCK);

    Frames(1);
    Call("audio_pause_all");
    EXPECT_EQ(frameHeard(), 0);
    Check({{"audio_is_paused", {RAMP}, "1"}, {"audio_is_playing", {voice}, "1"}});
    EXPECT_FLOAT_EQ(Call("audio_sound_get_track_position", {voice}).real, 0.27f);
    Call("audio_resume_sound", {voice});
    Call("audio_sound_set_track_position", {voice, 0.5});
    Call("audio_sound_pitch", {voice, 2});
    EXPECT_EQ(frameHeard(), 4000 + 2 * BLOCK - 1);

    Call("audio_sound_set_track_position", {voice, 1e30});
    EXPECT_EQ(frameHeard(), 0);
    EXPECT_FALSE(Is("audio_is_playing", voice));
    Call("audio_sound_pitch", {RAMP, 1000});
    Check({{"audio_sound_get_pitch", {RAMP}, "256"}, {"audio_sound_get_pitch", {Play(STEADY)}, "1"}});
}

TEST_F(Voices, FadeWithTheirSoundAndStopSoftly) {
    Start();
    const Value voice = Play(STEADY, true);
    Call("audio_sound_gain", {voice, 0.5, 1000});
    Call("audio_sound_gain", {STEADY, 0.5, 0});
    Call("audio_master_gain", {0.5});
    Frames(25);
    Check({{"audio_sound_get_gain", {voice}, "0.75"}});
    Frames(25);
    EXPECT_FLOAT_EQ(Level(), 0.5f * CENTRED / 8);

    Call("audio_stop_sound", {STEADY});
    EXPECT_FALSE(Is("audio_is_playing", voice));
    const Samples last = Hear(BLOCK);
    EXPECT_NEAR(last[BLOCK], 0.5f * CENTRED / 16, 1e-5) << "half-way down, not cut off";
    EXPECT_TRUE(AudioVoices[0].active);
    Frames(1);
    EXPECT_FALSE(AudioVoices[0].active);
}

TEST_F(Voices, AreStolenOnlyFromLowerPriority) {
    Start();
    EXPECT_THAT(LogOf([] { Call("audio_channel_num", {5}); }), HasSubstr("channel count to 6"));
    const Value stream = Play(LOW, true, 0);
    std::vector<Value> voices;
    for (const int priority : {2, 1, 1, 2, 2})
        voices.push_back(Play(STEADY, true, priority));
    EXPECT_EQ(Play(STEADY, true, 1).real, -1);
    EXPECT_GT(Play(STEADY, true, 2).real, 0);
    Check({{"audio_is_playing", {voices[1]}, "0"},
           {"audio_is_playing", {voices[2]}, "1"},
           {"audio_is_playing", {stream}, "1"}});

    // A voice that was fading out must not take its next sound with it.
    Call("audio_stop_sound", {stream});
    const Value next = Play(HIGH, true, -5);
    Hear(5 * BLOCK);
    EXPECT_TRUE(Is("audio_is_playing", next));
}

TEST_F(Voices, EndWithTheGameAndTheNextGameFindsNothing) {
    Start();
    Play(STEADY, true);
    Play(LOW, true);
    Call("audio_emitter_create");
    Call("audio_master_gain", {0.25});
    Call("game_restart");
    Frames(1);
    Check({{"audio_is_playing", {STEADY}, "0"}, {"audio_is_playing", {LOW}, "0"}});
    EXPECT_EQ(Level(), 0);

    Start();
    Check({{"audio_play_sound", {0, 1, false}, "400001"},
           {"audio_emitter_exists", {0}, "0"},
           {"audio_get_master_gain", {0}, "1"}});
}

TEST_F(Space, EveryFalloffModelFollowsItsCurve) {
    Start();
    const float fade = std::pow(2 / 3.0f, 0.5f);
    const float expected[] = {1,       2 / 3.0f, 2 / 3.0f,     5 / 6.0f,       5 / 6.0f,
                              CENTRED, CENTRED,  fade * 2 / 3, fade * CENTRED, 1};
    for (int model = 0; model < 10; ++model) {
        Call("audio_falloff_set_model", {model});
        Call("audio_play_sound_at", {STEADY, 200, 0, 0, 100, 400, 0.5, true, 1});
        const Samples heard = Hear(BLOCK);
        EXPECT_NEAR(heard[0], 0.5f * expected[model], 1e-5) << model;
        EXPECT_NEAR(heard[1], 0, 1e-5) << "+x is on the left until the listener is turned";
        Call("audio_stop_all");
        Frames(2);

        Call("audio_sound_gain", {Play(STEADY), 0.25, 0});
        EXPECT_FLOAT_EQ(Level(), 0.125f * CENTRED) << "nothing is left of model " << model;
        Call("audio_stop_all");
        Frames(2);
    }
}

TEST_F(Space, NegativeFalloffCountsAsNone) {
    Start();
    Call("audio_falloff_set_model", {1});
    for (const auto& [factor, level] : {std::pair(3.0, 0.25f), {-1.0, 1.0f}, {1.0, 0.5f}}) {
        Call("audio_play_sound_at", {STEADY, 200, 0, 0, 100, 500, factor, true, 1});
        EXPECT_NEAR(Level(), 0.5f * level, 1e-5) << factor;
        Call("audio_stop_all");
        Frames(3);
    }
}

TEST_F(Space, EmittersCarryTheirVoices) {
    Start();
    Check({{"audio_emitter_create", {}, "0"},
           {"audio_emitter_create", {}, "1"},
           {"audio_play_sound_on", {2, 0, true, 1}, "-1"}});
    Call("audio_listener_orientation", {0, 0, -1, 0, 1, 0});
    Call("audio_listener_position", {50, 0, 0});
    Call("audio_falloff_set_model", {2});
    const Value voice = Call("audio_play_sound_on", {0, STEADY, true, 1});
    Call("audio_emitter_position", {0, 250, 0, 0});
    Call("audio_emitter_gain", {0, 0.5});
    Call("audio_emitter_gain", {0, -1});
    EXPECT_NEAR(Level(1), 0.125f, 1e-5);
    Call("audio_emitter_falloff", {0, 50, 1000, 1});
    Hear(BLOCK);
    EXPECT_NEAR(Level(1), 0.0625f, 1e-5);
    Call("audio_sound_set_listener_mask", {voice, 2});
    EXPECT_EQ(Level(1), 0);
    const Value data = Call("audio_listener_get_data", {0});
    Check({{"ds_map_find_value", {data, "x"}, "50"}, {"ds_map_find_value", {data, "lookat_z"}, "-1"}});

    Call("audio_emitter_free", {0});
    Check({{"audio_is_playing", {voice}, "0"},
           {"audio_emitter_get_x", {0}, "250"},
           {"audio_play_sound_on", {0, 0, true, 1}, "-1"},
           {"audio_emitter_create", {}, "0"},
           {"audio_emitter_get_gain", {0}, "1"}});

    // The voices' records go when their number changes, and emitters must not keep them.
    Call("audio_play_sound_on", {1, LOW, true, 1});
    Call("audio_channel_num", {8});
    Call("audio_emitter_pitch", {1, 2});
    Call("audio_emitter_free", {1});
    EXPECT_EQ(Level(), 0);
}

TEST_F(Groups, LoadInTheBackgroundAndUnloadWhenSilent) {
    Start();
    Check({{"audio_group_load", {0}, "0"},
           {"audio_group_load", {3}, "0"},
           {"audio_group_load_progress", {0}, "100"},
           {"audio_group_name", {1}, "'later'"},
           {"audio_group_name", {3}, "'<undefined>'"}});
    for (int round = 0; round < 2; ++round) {
        EXPECT_THAT(LogOf([] { EXPECT_EQ(Play(LATER).real, -1); }),
                    HasSubstr("later: Audio Group 1 is not loaded"));
        Check({{"audio_group_load", {1}, "1"},
               {"audio_group_load", {1}, "0"},
               {"audio_group_is_loaded", {1}, "0"}});
        ASSERT_TRUE(FramesUntil([] { return Is("audio_group_is_loaded", 1); }));
        EXPECT_EQ(game->FrameNotes(2), "audiogroup_load 1");
        Call("audio_group_set_gain", {1, 0.25, 0});
        Play(LATER, true);
        EXPECT_FLOAT_EQ(Level(), 0.125f * CENTRED);

        Check({{"audio_group_unload", {1}, "1"}});
        EXPECT_EQ(LogOf([&] { Hear(2 * BLOCK); }), "");
        EXPECT_EQ(LogOf([&] { Hear(BLOCK); }), "Audio group 1 -> Unloaded\n");
        Check({{"audio_sound_length", {LATER_OGG}, "-1"}});
    }
    Call("audio_group_load", {1}); // and the game ends meanwhile
}

TEST_F(Groups, ThatAreStillBeingUnloadedCanBeLoadedAgain) {
    Start();
    Call("audio_group_load", {1});
    ASSERT_TRUE(FramesUntil([] { return Is("audio_group_is_loaded", 1); }));
    PlayedGame::TakeNotes();
    const Value voices[] = {Play(LATER, true), Play(LATER_OGG, true)};
    Frames(1);
    Check({{"audio_group_unload", {1}, "1"}, {"audio_group_load", {1}, "1"}, {"audio_group_load", {1}, "0"}});
    ASSERT_TRUE(FramesUntil([] { return Is("audio_group_is_loaded", 1); }));
    EXPECT_EQ(game->FrameNotes(2), "audiogroup_load 1");
    for (const Value& voice : voices)
        EXPECT_FALSE(Is("audio_is_playing", voice));
    EXPECT_EQ(Level(), 0);
    Play(LATER, true);
    EXPECT_FLOAT_EQ(Level(), 0.25f * CENTRED);
}

TEST_F(Groups, NeedAFileOnlyForSoundsThatLieInIt) {
    packer::GameBuilder description = GameWithSounds();
    description.sounds[LOW_STREAMED].group = "empty";
    for (const int sounds : {LATER_OGG + 1, 1}) {
        description.sounds.resize(sounds);
        Start(description);
        std::filesystem::remove(folder + "/audiogroup2.dat");
        Check({{"audio_group_is_loaded", {2}, "0"}, {"audio_group_load", {2}, "1"}});
        EXPECT_LE(Call("audio_group_load_progress", {2}).real, 100) << "of no sounds at all";
        ASSERT_TRUE(FramesUntil([] { return Is("audio_group_is_loaded", 2); }));
        EXPECT_EQ(game->FrameNotes(2), "audiogroup_load 2");
        Check({{"audio_group_load_progress", {2}, "100"}});
    }
}

TEST_F(Groups, AreLoadedAtOnceWhereThereIsNoSound) {
    Start(GameWithSounds(), false, {"-noaudio"});
    for (int round = 0; round < 2; ++round) {
        Check({{"audio_group_is_loaded", {1}, "0"},
               {"audio_group_load", {1}, "1"},
               {"audio_group_is_loaded", {1}, "1"},
               {"audio_group_load", {1}, "0"},
               {"audio_group_unload", {1}, "1"}});
        EXPECT_EQ(game->FrameNotes(2), "audiogroup_load 1");
    }
}

TEST_F(Groups, DamagedFilesAreRefusedOrStaySilent) {
    Start();
    const std::vector<uint8_t> whole = GameWithSounds().PackSideFiles()[0].bytes;
    const auto load = [] { return LogOf([] { Call("audio_group_load", {1}); }); };
    std::filesystem::remove(folder + "/audiogroup1.dat");
    EXPECT_EQ(load(), "Failed to load audiogroup1.dat\n");
    for (const int size : {0, 15, 100}) {
        Write("audiogroup1.dat", {whole.begin(), whole.begin() + size});
        EXPECT_EQ(load(), "Format error loading audiogroup1.dat\n") << size;
    }
    std::vector<uint8_t> damaged = whole;
    damaged[23] = 0x7F; // the offset of the first entry
    Write("audiogroup1.dat", damaged);
    EXPECT_THAT(load(), HasSubstr("later stays silent"));
    ASSERT_TRUE(FramesUntil([] { return Is("audio_group_is_loaded", 1); }));
    Check({{"audio_is_playing", {Play(LATER)}, "0"}, {"audio_sound_length", {LATER_OGG}, "3"}});
}

TEST_F(Devices, OneThatFailsIsReopenedAndThenReplacedByTheSilentOne) {
    Start();
    const Value voice = Play(RAMP);
    devices.Unplug();
    devices.ownFormat = {RATE, 1};
    Frames(1);
    EXPECT_FLOAT_EQ(devices.Play(BLOCK).back(), BLOCK / 32768.0f);

    devices.Unplug();
    EXPECT_THAT(LogOf([&] { Frames(1); }), HasSubstr("Falling back to use dummy output"));
    Frames(40);
    EXPECT_TRUE(Is("audio_is_playing", voice));
    Frames(15);
    EXPECT_TRUE(WaitUntil([&] { return !Is("audio_is_playing", voice); }));
}

TEST_F(Devices, AGameWithoutSoundsOpensNoneUntilItMakesOne) {
    packer::GameBuilder description = GameWithSounds();
    description.sounds.clear();
    Start(description);
    EXPECT_TRUE(devices.Play(1).empty());
    Call("audio_create_play_queue", {4, RATE, 0});
    EXPECT_FALSE(devices.Play(1).empty());
}

} // namespace

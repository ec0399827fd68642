// Games on the system's own sound library, with its drivers that make no noise: one writes a file, the other
// nothing.
#include <SDL.h>
#include <atomic>
#include <dlfcn.h>

#include "audio/sound_game.h"

namespace {

std::atomic<bool> SpeakerSleeps = false;

} // namespace

// Stands between the engine and the library, in the whole test program. Its own waits as this one does, but
// for ever.
extern "C" void SDL_CloseAudioDevice(SDL_AudioDeviceID id) {
    for (int tries = 0; SpeakerSleeps && tries < 60'000; ++tries)
        SDL_Delay(1);
    reinterpret_cast<decltype(SDL_CloseAudioDevice)*>(dlsym(RTLD_NEXT, "SDL_CloseAudioDevice"))(id);
}

namespace {

class SystemDevices : public SoundGame {
  protected:
    // The game has no sounds of its own, so that no device opens before the driver is chosen.
    void StartOn(const char* driver) {
        packer::GameBuilder description = GameWithSounds();
        description.sounds.clear();
        Host_ReplaceSound(nullptr);
        Start(description, true);
        setenv("SDL_AUDIODRIVER", driver, 1);
        setenv("SDL_DISKAUDIOFILE", (folder + "/heard.raw").c_str(), 1);
    }

    // Newer libraries give the file a rate of their own. The older ones have none, and write what they get.
    static int DeviceRate() {
        SDL_AudioSpec own{};
        SDL_InitSubSystem(SDL_INIT_AUDIO);
        const bool hasOwn = SDL_GetDefaultAudioInfo(nullptr, &own, false) == 0;
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
        return hasOwn ? own.freq : 48000;
    }

    static Value SoundOf(const std::vector<int16_t>& samples, int rate) {
        const Value buffer = Call("buffer_create", {2 * std::ssize(samples), 0, 1});
        for (const int16_t sample : samples)
            Call("buffer_write", {buffer, 4, sample});
        return Call("audio_create_buffer_sound", {buffer, 4, rate, 0, 0, 0});
    }
};

TEST_F(SystemDevices, WriteWhatCalculationSays) {
    constexpr int FRAMES = 2400;
    StartOn("disk");
    const int rate = DeviceRate() / 2; // at twice its pitch, each sample is one of the device
    std::vector<int16_t> sine = Sine(300, FRAMES + 20, rate);
    sine.erase(sine.begin(), sine.begin() + 20); // begins at its peak, where it is easily found
    const Value sound = SoundOf(sine, rate);
    Call("audio_sound_pitch", {sound, 2});
    Call("audio_falloff_set_model", {2});
    const Value voice = Call("audio_play_sound_at", {sound, -200, 0, 0, 100, 1000, 1, false, 1});
    ASSERT_TRUE(WaitUntil([&] { return !Is("audio_is_playing", voice); }));
    game.reset();

    std::ifstream file(folder + "/heard.raw", std::ios::binary);
    Samples heard;
    for (float frame[2]; file.read(reinterpret_cast<char*>(frame), sizeof frame);)
        if (!heard.empty() || frame[1] > 0.1f) heard.insert(heard.end(), frame, frame + 2);
    Samples expected(heard.size());
    ASSERT_GE(heard.size(), 2 * FRAMES);
    for (int frame = 0; frame < FRAMES; ++frame)
        expected[2 * frame + 1] = sine[frame] / 32768.0f / 2;
    ExpectSame(heard, expected, 1e-5f);
}

TEST_F(SystemDevices, PlayAndRecordInBlocksThatTheirBuffersHold) {
    StartOn("dummy");
    const Value voice = Play(SoundOf(Sine(300, 400, RATE), RATE));
    EXPECT_TRUE(WaitUntil([&] { return !Is("audio_is_playing", voice); }));
    ASSERT_GE(Call("audio_get_recorder_count").real, 1);
    Check({{"audio_start_recording", {0}, "0"}});
    EXPECT_TRUE(FramesUntil([] { return !PlayedGame::TakeNotes().empty(); }));
}

TEST_F(SystemDevices, LetAGameEndWhileTheLoudspeakerSleeps) {
    StartOn("dummy");
    Play(SoundOf(Sine(300, RATE, RATE), RATE), true);
    SpeakerSleeps = true;
    game.reset();
    EXPECT_TRUE(Host_IsClosingSound()) << "the game has waited for it";
    EXPECT_TRUE(SDL_WasInit(SDL_INIT_AUDIO)) << "the library is still at work";

    constexpr SDL_AudioDeviceID FIRST_DEVICE = 2;
    StartOn("dummy"); // the game that follows it is heard as soon as the loudspeaker wakes
    Play(SoundOf(Sine(300, RATE, RATE), RATE), true);
    SpeakerSleeps = false;
    EXPECT_TRUE(FramesUntil([] {
        return !Host_IsClosingSound() && SDL_GetAudioDeviceStatus(FIRST_DEVICE) == SDL_AUDIO_PLAYING;
    }));
    game.reset();
    EXPECT_FALSE(SDL_WasInit(SDL_INIT_AUDIO));
}

} // namespace

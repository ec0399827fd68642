// A block of 10 ms with 128 sounds, each panned, beside SDL_mixer playing the same. Both count the processor
// time of the thread that mixes. "percent" is of the block's own time.
#include <SDL.h>
#include <SDL_mixer.h>
#include <atomic>
#include <benchmark/benchmark.h>
#include <ctime>

#include "audio/mixer/mixer.h"
#include "support/wave_file.h"

using namespace WZOpenAL;

namespace {

constexpr int SOUNDS = 128, DEVICE_RATE = 48000, BLOCK_FRAMES = 480;
constexpr double BLOCK_SECONDS = 0.01;

std::vector<uint8_t> SoundFile(int number, int rate, int channels) {
    return WaveFile(Sine(200 + 7 * number, rate * channels, rate, 1.0 / SOUNDS), rate, channels);
}

double ThreadSeconds() {
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

// It mixes only for a device, so its time is taken between two of its blocks, on a driver that writes to
// nowhere and never waits. It converts its sounds to the device's format when it loads them.
double PeerSecondsForABlock(int rate, int channels) {
    constexpr int FIRST = 20, LAST = 520;
    struct Watch {
        std::atomic<int> blocks = 0;
        double start = 0, seconds = 0;
    } watch;
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", "/dev/null", 1);
    setenv("SDL_DISKAUDIODELAY", "0", 1);
    SDL_LogSetOutputFunction([](void*, int, SDL_LogPriority, const char*) {}, nullptr);
    if (Mix_OpenAudioDevice(DEVICE_RATE, AUDIO_S16SYS, 2, BLOCK_FRAMES, nullptr, 0) != 0) return NAN;
    Mix_AllocateChannels(SOUNDS);
    std::vector<Mix_Chunk*> chunks;
    for (int number = 0; number < SOUNDS; ++number) {
        const std::vector<uint8_t> file = SoundFile(number, rate, channels);
        chunks.push_back(Mix_LoadWAV_RW(SDL_RWFromConstMem(file.data(), static_cast<int>(file.size())), 1));
    }
    for (int number = 0; number < SOUNDS; ++number) {
        Mix_PlayChannel(number, chunks[number], -1);
        Mix_SetPanning(number, static_cast<Uint8>(64 + number), static_cast<Uint8>(191 - number));
    }
    Mix_SetPostMix(
        [](void* data, Uint8*, int) {
            auto& watch = *static_cast<Watch*>(data);
            if (watch.blocks == FIRST) watch.start = ThreadSeconds();
            if (watch.blocks == LAST) watch.seconds = ThreadSeconds() - watch.start;
            ++watch.blocks;
        },
        &watch);
    while (watch.blocks <= LAST)
        SDL_Delay(10);
    Mix_SetPostMix(nullptr, nullptr);
    std::ranges::for_each(chunks, Mix_FreeChunk);
    Mix_CloseAudio();
    return watch.seconds / (LAST - FIRST);
}

void MixBlock(benchmark::State& state) {
    const auto rate = static_cast<int>(state.range(0)), channels = static_cast<int>(state.range(1));
    WZOpenAL_Open();
    std::vector<std::vector<uint8_t>> files;
    for (int number = 0; number < SOUNDS; ++number) {
        const std::vector<uint8_t>& file = files.emplace_back(SoundFile(number, rate, channels));
        ALname source = 0;
        alGenSources(1, &source);
        alSourcei(source, AL_BUFFER, static_cast<int32_t>(alCreateBufferFromWAV(file.data(), file.size())));
        alSourcei(source, AL_LOOPING, 1);
        alSource3f(source, AL_POSITION, static_cast<float>(number - SOUNDS / 2) / SOUNDS, 0, -1);
        alSourcePlay(source);
    }
    ALMixer mixer(DEVICE_RATE, 2);
    std::vector<float> block(2 * BLOCK_FRAMES);
    const double start = ThreadSeconds();
    for (auto _ : state) {
        mixer.PlayBlock(block.data(), BLOCK_FRAMES);
        benchmark::DoNotOptimize(block.data());
    }
    const double seconds = (ThreadSeconds() - start) / static_cast<double>(state.iterations());
    WZOpenAL_Close();
    state.counters["percent"] = 100 * seconds / BLOCK_SECONDS;
    state.counters["to_SDL_mixer"] = seconds / PeerSecondsForABlock(rate, channels);
}
BENCHMARK(MixBlock)->ArgNames({"rate", "channels"})->ArgsProduct({{48000, 44100}, {1, 2}})->Iterations(2000);

} // namespace

// Sources and buffers, and what the mixer makes of them, without a game around them.
#include "audio/mixer/mixer.h"

#include <gmock/gmock.h>

#include "core/time/timing.h"
#include "support/fake_clock.h"
#include "support/wave_file.h"

using namespace WZOpenAL;
using testing::FloatNear;
using testing::Pointwise;

namespace {

using Samples = std::vector<float>;
constexpr int RATE = 8000;

auto Near(const Samples& expected) { return Pointwise(FloatNear(1e-4f), expected); }

class Mixer : public testing::Test {
  protected:
    Mixer() {
        WZOpenAL_Open();
        alGenSources(1, &source);
    }
    ~Mixer() override { WZOpenAL_Close(); }

    ALname BufferOf(const Samples& samples, int channels = 1, int rate = RATE) {
        const Samples& kept = memory.emplace_back(samples);
        ALname buffer = 0;
        alGenBuffers(1, &buffer);
        alBufferData(buffer, channels == 1 ? AL_FORMAT_MONO_FLOAT32 : AL_FORMAT_STEREO_FLOAT32, kept.data(),
                     static_cast<int>(kept.size() * sizeof(float)), rate);
        return buffer;
    }
    void Play(ALname buffer, bool loop = false) {
        alSourceStop(source);
        alSourcei(source, AL_BUFFER, static_cast<int>(buffer));
        alSourcei(source, AL_LOOPING, loop);
        alSourcePlay(source);
    }
    static Samples Mix(int frames, int channels = 1) {
        Samples block(frames * channels, NAN);
        ALMixer(RATE, channels).PlayBlock(block.data(), frames);
        return block;
    }
    int32_t Ask(int32_t parameter) { return alGetSourcei(source, parameter); }

    HostFakeClock clock;
    std::deque<Samples> memory;
    ALname source = 0;
};

TEST_F(Mixer, PansOverEveryLayoutInTheHostsOrder) {
    const float half = std::sqrt(0.5f);
    const struct {
        float x, z;
        Samples gains;
    } cases[] = {
        {2, 0, {0, 0.5f}},
        {0, -1, {half, half}},
        {-0.5f, 0, {0.5f + half / 2, half / 2}},
        {0, 0, {0.5f, 0.5f, 0.5f, 0.5f}},
        {-half, half, {0, 0, 1, 0}},
        {0, -1, {0, 0, 1, 1, 0, 0}},
        {0, 1, {0, 0, 0, 1, half, half}},
        {0, 1, {0, 0, 0, 1, 1, 0, 0}},
        {1, 0, {0, 0, 0, 1, 0, 0, 0, 1}},
        {NAN, INFINITY, {0, 0}},
    };
    for (const auto& [x, z, gains] : cases) {
        alSource3f(source, AL_POSITION, x, 0, z);
        Play(BufferOf({1, 1}));
        EXPECT_THAT(Mix(1, static_cast<int>(gains.size())), Near(gains)) << x << ", " << z;
    }

    alSource3f(source, AL_POSITION, 1, 0, 0);
    alSourcei(source, AL_SOURCE_NO_PANNING, 1);
    for (const Samples& sides :
         {Samples{0.6f}, {1, 0.2f}, {1, 0.2f, 0.6f, 0.6f, 1, 0.2f}, {1, 0.2f, 0.6f, 0.6f, 0.6f, 1, 0.2f}}) {
        Play(BufferOf({1, 0.2f}, 2));
        EXPECT_THAT(Mix(1, static_cast<int>(sides.size())), Near(sides));
    }
}

TEST_F(Mixer, DistanceModelsDifferWhereTheyClampAndConesPoint) {
    alSourcef(source, AL_REFERENCE_DISTANCE, 2);
    alSourcef(source, AL_MAX_DISTANCE, 4);
    alSourcef(source, AL_ROLLOFF_FACTOR, 0.5f);
    alSourcef(source, AL_GAIN, 0.5f);
    const float half = std::sqrt(0.5f);
    const Samples nearer = {4 / 3.0f, 1, 1.25f, 1, 1 / half, 1, 1, 1},
                  beyond = {0.4f, 2 / 3.0f, 0.5f, 0.5f, 0.5f, half, 0, 0};
    const auto gainAt = [&](float distance) {
        alSource3f(source, AL_POSITION, distance, 0, 0);
        Play(BufferOf({2}));
        return Mix(1)[0];
    };
    for (int model = 0; model < 8; ++model) {
        alSourcei(source, AL_DISTANCE_MODEL, AL_INVERSE_DISTANCE + model);
        EXPECT_NEAR(gainAt(1), nearer[model], 1e-5) << model;
        EXPECT_NEAR(gainAt(8), beyond[model], 1e-5) << model;
    }
    alSourcef(source, AL_CONE_INNER_ANGLE, 45);
    alSourcef(source, AL_CONE_OUTER_ANGLE, 135);
    alSource3f(source, AL_DIRECTION, 0, 3, 0);
    EXPECT_NEAR(gainAt(2), 0.5f, 1e-5);
}

TEST_F(Mixer, InterpolatesAcrossLoopsAndQueuesAndShiftsByDoppler) {
    Play(BufferOf({0, 1}, 1, RATE / 2), true);
    EXPECT_THAT(Mix(6), Near({0, 0.5f, 1, 0.5f, 0, 0.5f}));

    Play(0);
    const ALname queue[] = {BufferOf({0, 0.2f}, 1, RATE / 2), BufferOf({0.4f}, 1, RATE / 2),
                            BufferOf({0.6f}, 1, RATE / 2)};
    alSourceQueueBuffers(source, 3, queue);
    EXPECT_THAT(Mix(5), Near({0, 0.1f, 0.2f, 0.3f, 0.4f}));
    EXPECT_EQ(Ask(AL_BUFFERS_PROCESSED), 1);
    EXPECT_THAT(Mix(5), Near({0.5f, 0.6f, 0.6f, 0, 0}));
    EXPECT_EQ(Ask(AL_BUFFERS_PROCESSED), 3);
    EXPECT_EQ(Ask(AL_SOURCE_STATE), AL_STOPPED);

    const uint8_t bytes[] = {128, 192, 0, 255};
    Play(alCreateBufferFromPCM(bytes, 4, 1, 8, RATE));
    alSource3f(source, AL_POSITION, 1, 0, 0);
    alSource3f(source, AL_VELOCITY, -343.3f / 2, 0, 0);
    EXPECT_THAT(Mix(3), Near({0, -1, 0}));
}

TEST_F(Mixer, RampsChangesButNotStartsAndBeginsLateWithinABlock) {
    Timing_Init();
    clock.Advance(1000);
    Mix(4);
    CurrentAudioTime = Timing_Time() + 250;
    Play(BufferOf(Samples(100, 1)));
    EXPECT_THAT(Mix(4), Near({0, 0, 1, 1}));
    clock.Advance(500);
    EXPECT_EQ(Ask(AL_SAMPLE_OFFSET), 2);
    alSourcef(source, AL_GAIN, 0);
    EXPECT_EQ(alGetSourcef(source, AL_GAIN), 1);
    EXPECT_THAT(Mix(4), Near({1, 0.75f, 0.5f, 0.25f}));
    EXPECT_THAT(Mix(4), Near({0, 0, 0, 0}));
    clock.Advance(500);
    EXPECT_EQ(Ask(AL_SAMPLE_OFFSET), 10);
}

TEST_F(Mixer, TellsHowFarTheLastBlockHasBeenHeard) {
    const auto heardAfter = [&](int frames) {
        clock.Advance(frames * 1'000'000 / RATE);
        return Ask(AL_SAMPLE_OFFSET);
    };
    Timing_Init();
    Play(BufferOf(Samples(100)));
    Mix(8);
    EXPECT_EQ(heardAfter(0), 0);
    EXPECT_EQ(heardAfter(6), 6);
    EXPECT_EQ(heardAfter(6), 8) << "the next block is late";
    Mix(8);
    EXPECT_EQ(heardAfter(2), 10);
    alSourcePause(source);
    EXPECT_EQ(heardAfter(2), 10);
    alSourcePause(source);
    EXPECT_EQ(heardAfter(2), 10);
    alSourcePlay(source);
    EXPECT_EQ(heardAfter(2), 16);
    alSourcef(source, AL_SAMPLE_OFFSET, 50);
    EXPECT_EQ(heardAfter(2), 50);

    Play(BufferOf(Samples(10)), true);
    Mix(8);
    Mix(8);
    EXPECT_EQ(heardAfter(1), 9);
    EXPECT_EQ(heardAfter(1), 0);
}

TEST_F(Mixer, NeverReadsBeyondABuffer) {
    for (const bool loop : {false, true}) {
        for (const float pitch : {0.0f, 7.3f, 1e9f, INFINITY}) {
            for (const float offset : {0.0f, 3.0f, 1e30f}) {
                Play(BufferOf({0.5f, 0.5f, 0.5f}), loop);
                alSourcef(source, AL_PITCH, pitch);
                alSourcef(source, AL_SAMPLE_OFFSET, offset);
                for (const float sample : Mix(2000))
                    ASSERT_TRUE(sample == 0.5f || (sample == 0 && !loop)) << pitch << " " << offset;
            }
        }
    }
    const ALname buffer = BufferOf({1});
    Play(buffer, true);
    alDeleteBuffers(1, &buffer);
    EXPECT_EQ(Ask(AL_SOURCE_STATE), AL_STOPPED);
    EXPECT_EQ(Mix(1)[0], 0);
}

TEST_F(Mixer, RefusesWhatMakesNoSense) {
    const ALname buffer = BufferOf({1});
    ALname taken = 0;
    Play(buffer);
    const std::pair<std::function<void()>, int32_t> cases[] = {
        {[&] { alSourcef(source, AL_PITCH, NAN); }, AL_INVALID_VALUE},
        {[&] { alSourcef(source, AL_MAX_GAIN, 2); }, AL_INVALID_VALUE},
        {[&] { alSourcef(source, AL_LOOPING, 1); }, AL_INVALID_ENUM},
        {[&] { alSourcei(source, AL_BUFFER, 0); }, AL_INVALID_VALUE},
        {[&] { alSourceUnqueueBuffers(source, 1, &taken); }, AL_INVALID_VALUE},
        {[&] { alGetSourcei(source + 1, AL_SOURCE_STATE); }, AL_INVALID_NAME},
        {[&] { alBufferData(buffer, AL_FORMAT_MONO16, "abc", 3, RATE); }, AL_INVALID_VALUE},
        {[&] { alBufferData(buffer, 0x1205, "abcdefgh", 8, RATE); }, AL_INVALID_ENUM},
        {[&] { alDistanceModel(7); }, AL_INVALID_VALUE},
    };
    for (const auto& [call, error] : cases) {
        call();
        EXPECT_EQ(alGetError(), error);
    }
    EXPECT_EQ(Mix(1)[0], 1);
}

TEST_F(Mixer, TakesWhatAWaveFileReallyHolds) {
    using File = std::vector<uint8_t>;
    const std::pair<std::function<void(File&)>, int32_t> sizes[] = {
        {[](File&) {}, 16},
        {[](File& file) { file.resize(file.size() - 1); }, 12},
        {[](File& file) { file[43] = 0xFF; }, 16},
        {[](File& file) { file[16] = 18, file.insert(file.begin() + 36, 2, 0); }, 16},
        {[](File& file) {
             file.insert(file.begin() + 12, {'L', 'I', 'S', 'T', 1, 0, 0, 0, 'x', 0});
         },
         16},
        {[](File& file) { file[20] = 3; }, 0},
        {[](File& file) { file[22] = 0; }, 0},
        {[](File& file) { file[24] = file[25] = 0; }, 0},
        {[](File& file) { file[34] = 24; }, 0},
        {[](File& file) { file[19] = 0xFF; }, 0},
        {[](File& file) { file[36] = 'D'; }, 0},
        {[](File& file) { file.resize(3); }, 0},
    };
    int number = 0;
    for (const auto& [change, size] : sizes) {
        File file = WaveFile(std::vector<int16_t>(8), RATE, 2);
        change(file);
        EXPECT_EQ(alGetBufferi(alCreateBufferFromWAV(file.data(), file.size()), AL_SIZE), size) << number++;
    }
}

} // namespace

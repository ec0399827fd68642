// Sounds from byte buffers, play queues, and recording.
#include "audio/audio.h"

#include "audio/sound_game.h"
#include "data/buffers/buffer_table.h"

using testing::HasSubstr;

namespace {

class BufferSounds : public SoundGame {
  protected:
    void SetUp() override { Start(); }

    static int BufferOf(const std::vector<int16_t>& samples, int kind = buffer_fixed) {
        const int size = static_cast<int>(samples.size() * sizeof(int16_t)),
                  index = Buffer_Create(size, kind, 1);
        Buffer_WriteBytes(index, samples.data(), size);
        return index;
    }
    static int SteadyBuffer(int frames) { return BufferOf(std::vector<int16_t>(frames, 16384)); }
};
using PlayQueues = BufferSounds;
using Recording = BufferSounds;

TEST_F(BufferSounds, AreMadeOnlyFromBytesThatAreThere) {
    const int buffer = SteadyBuffer(16000), growing = BufferOf({1, 2}, buffer_grow);
    const char* create = "audio_create_buffer_sound";
    Check({{create, {buffer, 4, 16000, -10, 0, 0}, "100000"},
           {create, {buffer, 4, 16000, 0, 32000, 1}, "100001"},
           {create, {buffer, 1, 500, 31000, 0, 2}, "100002"},
           {"audio_sound_length", {100000}, "1"},
           {"audio_sound_length", {100001}, "0.5"},
           {"audio_sound_length", {100002}, "1"},
           {"audio_exists", {100000}, "0"},
           {"buffer_delete", {buffer}, "error: Cannot delete buffer, it's in use by 3 others"},
           {"audio_free_buffer_sound", {100000}, "1"},
           {"audio_free_buffer_sound", {100000}, "0"},
           {create, {buffer, 4, 8000, 1, 32000, 0}, "-1"},
           {create, {buffer, 4, 8000, INT32_MAX, INT32_MAX, 0}, "-1"},
           {create, {buffer, 4, 8000, 40000, -10000, 0}, "-1"},
           {create, {buffer, 4, 8000, 0, 3, 0}, "-1"},
           {create, {growing, 4, 8000, 0, 0, 0}, "-1"},
           {create, {99, 4, 8000, 0, 0, 0}, "-1"},
           {create,
            {buffer, 8, 8000, 0, 0, 0},
            "error: audio_create_buffer_sound: unsupported format (use buffer_u8,buffer_s16)"},
           {create,
            {buffer, 4, 8000, 0, 0, 3},
            "error: audio_create_buffer_sound: channels should be audio_mono, audio_stereo, or audio_3d"},
           {create, {buffer, 4, 8000, 0, 0, 0}, "100000"}});
}

TEST_F(BufferSounds, KeepTheirBytesWhenTheBufferIsResizedOrFreed) {
    const int buffer = SteadyBuffer(100);
    const Value sound = Call("audio_create_buffer_sound", {buffer, 4, RATE, 0, 0, 0});
    Play(sound, true);
    Buffer_Get(buffer)->Resize(2);
    Buffer_Free(buffer);
    ASSERT_EQ(BufferOf(std::vector<int16_t>(100, -1)), buffer);
    ExpectSame(Hear(BLOCK), Samples(2 * BLOCK, 0.5f * CENTRED));

    Call("audio_free_buffer_sound", {sound});
    EXPECT_EQ(Level(), 0);
    EXPECT_EQ(Buffer_Get(buffer)->inUseCount, 0) << "it is another buffer by now";
}

TEST_F(PlayQueues, PlayTheirChunksWithoutAGapAndReportEach) {
    const std::vector<int16_t> sine = Sine(100, 1000, RATE / 2);
    const int buffer = BufferOf(sine);
    const Samples whole = Reference(
        static_cast<int>(Call("audio_create_buffer_sound", {buffer, 4, RATE / 2, 0, 0, 0}).real), 2400);
    const Value queue = Call("audio_create_play_queue", {4, RATE / 2, 0});
    for (int round = 0; round < 2; ++round) { // the second after it has run dry
        for (const auto& [offset, length] : {std::pair(0, 666), {666, 2}, {668, 1332}})
            EXPECT_GT(Call("audio_queue_sound", {queue, buffer, offset, length}).real, 400000);
        EXPECT_EQ(Level(), 0);
        EXPECT_GT(Play(queue).real, 400000);
        EXPECT_EQ(Play(queue).real, -1);
        ExpectSame(Hear(2400), whole);
        EXPECT_EQ(game->FrameNotes(), "0 0 0 0 0 0");
    }
    EXPECT_EQ(Buffer_Get(buffer)->inUseCount, 1);
}

TEST_F(PlayQueues, ReportWhatWasNotPlayedHoweverTheyEnd) {
    const int buffer = SteadyBuffer(4000);
    const std::function<void(const Value&)> ends[] = {
        [](const Value& queue) { Call("audio_free_play_queue", {queue}); },
        [](const Value& queue) { Call("audio_stop_sound", {queue}); },
        [](const Value&) { Call("audio_channel_num", {8}); },
    };
    for (const bool started : {false, true}) {
        for (const auto& end : ends) {
            Call("audio_channel_num", {16});
            const Value queue = Call("audio_create_play_queue", {4, RATE, 0});
            Call("audio_queue_sound", {queue, buffer, 0, 0});
            Call("audio_queue_sound", {queue, buffer, 0, 0});
            if (started) Play(queue);
            Hear(BLOCK);
            end(queue);
            EXPECT_EQ(game->FrameNotes(3), "0 1 0 1");
            EXPECT_EQ(Buffer_Get(buffer)->inUseCount, 0);
        }
    }
}

TEST_F(PlayQueues, NeverQueueOnAVoiceThatAnotherSoundHasTaken) {
    const int buffer = SteadyBuffer(100);
    Call("audio_channel_num", {4});
    const Value queue = Call("audio_create_play_queue", {4, RATE, 0});
    Call("audio_queue_sound", {queue, buffer, 0, 0});
    Play(queue);
    Hear(2 * BLOCK);
    for (int voice = 0; voice < 4; ++voice)
        Play(RAMP, true, 50);
    Check({{"audio_queue_sound", {queue, buffer, 0, 0}, "-1"}});
    EXPECT_EQ(Buffer_Get(buffer)->inUseCount, 0);

    Call("audio_stop_all");
    Hear(3 * BLOCK);
    Play(queue); // before it has anything
    Call("audio_queue_sound", {queue, buffer, 0, 0});
    EXPECT_FLOAT_EQ(Hear(BLOCK)[0], 0.5f * CENTRED);
}

TEST_F(PlayQueues, MayLoseTheirVoiceToTheVeryChunkThatGoesWithIt) {
    Call("audio_channel_num", {4});
    const Value queue = Call("audio_create_play_queue", {4, RATE, 0});
    Call("audio_queue_sound", {queue, SteadyBuffer(100), 0, 0});
    for (int voice = 0; voice < 3; ++voice)
        Play(RAMP, true, 50);
    EXPECT_THAT(LogOf([] { EXPECT_EQ(Play(100000, false, 20).real, -1); }),
                HasSubstr("no sound exists for soundid 100000"));
    EXPECT_EQ(game->FrameNotes(), "0 1");
}

TEST_F(Recording, ArrivesInBuffersOfMoreThanATenthOfASecond) {
    devices.microphones = {"Headset", "Camera"};
    EXPECT_THAT(LogOf([] { Call("audio_start_recording", {0}); }), HasSubstr("device 0 not available"));
    Check({{"audio_get_recorder_count", {}, "2"},
           {"audio_get_recorder_info", {2}, "-1"},
           {"audio_start_recording", {3}, "-1"},
           {"audio_start_recording", {1}, "0"},
           {"audio_start_recording", {1}, "-1"}});
    Check({{"ds_map_find_value", {Call("audio_get_recorder_info", {1}), "name"}, "'Camera'"}});
    devices.Hear(std::vector<int16_t>(1600, 7));
    EXPECT_EQ(game->FrameNotes(), "");
    devices.Hear(std::vector<int16_t>(3000, 9));
    Audio_Tick();
    ASSERT_TRUE(Buffer_Get(0));
    Call("buffer_seek", {0, 0, 3198});
    for (const int expected : {7, 9})
        Check({{"real", {Call("buffer_read", {0, int{buffer_s16}})}, std::to_string(expected)}});
    EXPECT_EQ(game->FrameNotes(), "0 9200");
    EXPECT_FALSE(Buffer_Get(0));

    devices.microphones.clear();
    Check({{"audio_stop_recording", {0}, "0"},
           {"audio_stop_recording", {0}, "-1"},
           {"audio_start_recording", {0}, "-1"}});
}

} // namespace

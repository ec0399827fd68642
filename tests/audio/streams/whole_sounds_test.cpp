// What decoding a whole sound costs in memory.
#include <cstdlib>

#include "audio/sound_game.h"
#include "host/os/process.h"
#include "support/ogg_pages.h"

using namespace WZOpenAL;

namespace {

thread_local size_t largestContent = 0; // of what containers have asked for

} // namespace

#ifdef ZORVANE_BLOCK_POOLS // the sanitizers bring operators of their own
void* operator new(size_t size) {
    largestContent = std::max(largestContent, size);
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, size_t) noexcept { std::free(block); }
#endif

namespace {

// Into the last page, which tells the length of the whole.
void ClaimFrames(std::vector<uint8_t>& file, int64_t frames) {
    constexpr std::string_view MARK = "OggS";
    constexpr size_t PLACE_OF_LENGTH = 6;
    const auto page = std::find_end(file.begin(), file.end(), MARK.begin(), MARK.end());
    std::memcpy(&*page + PLACE_OF_LENGTH, &frames, sizeof frames);
    MendChecksums(file);
}

using WholeSounds = SoundGame;

TEST_F(WholeSounds, AreDecodedWhereTheyStayAndKeepNoMoreThanTheyNeed) {
    constexpr int FRAMES = 24'000, FEWER = 23'000, MORE = 20'000'000;
    Start();
    for (const int claimed : {FRAMES, FEWER, MORE}) {
        std::vector<uint8_t> file = ReadData("low.ogg");
        ClaimFrames(file, claimed);
        const size_t before = Host_HeapBytesInUse();
        largestContent = 0;
        const ALname buffer = DecompressOgg({.bytes = file});
        EXPECT_LT(largestContent, FEWER * sizeof(int16_t)) << "a second copy";
        EXPECT_LT(Host_HeapBytesInUse(), before + 2 * FRAMES * sizeof(int16_t)) << claimed;
        EXPECT_NEAR(alGetBufferi(buffer, AL_SIZE), std::min(claimed, FRAMES) * sizeof(int16_t), 500);
        alSetBufferOwnsData(buffer);
        alDeleteBuffers(1, &buffer);
    }
}

TEST_F(WholeSounds, MayBeMostlySilence) {
    packer::GameBuilder description = GameWithSounds();
    const int streamed = int(description.sounds.size()), decoded = streamed + 1;
    description.sounds.push_back({"quiet", ReadData("quiet.ogg"), packer::SoundKind::compressed});
    description.sounds.push_back({"quiet_decoded", ReadData("quiet.ogg"), packer::SoundKind::decoded});
    Start(description);
    const auto hearFrom = [&](int sound, double second) {
        const Value voice = Play(sound);
        Call("audio_sound_set_track_position", {voice, second});
        const Samples heard = Hear(4000);
        Call("audio_stop_all");
        Hear(4 * BLOCK);
        return heard;
    };
    for (const double second : {0.0, 59.5})
        ExpectSame(hearFrom(decoded, second), hearFrom(streamed, second));
    EXPECT_GT(std::ranges::max(hearFrom(decoded, 59.5)), 0.2);
}

} // namespace

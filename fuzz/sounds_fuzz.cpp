// Damaged sounds. The input is taken for a WAV file, for an Ogg file, and for a file with the chunks of
// sounds and audio groups, which serves as every group's file too; whatever comes of it is played.
#include <cstdio>
#include <cstring>

#include "audio/audio.h"
#include "audio/audio_groups.h"
#include "audio/mixer/mixer.h"
#include "audio/sounds.h"
#include "core/byte_reader.h"
#include "packer/game_builder.h"
#include "seeds.h"
#include "support/ogg_pages.h"
#include "support/wave_file.h"

using namespace WZOpenAL;

namespace {

void Play(ALname buffer) {
    static ALMixer mixer(48000, 2);
    float block[2 * 256];
    ALname source = 0;
    alGenSources(1, &source);
    alSourcei(source, AL_BUFFER, static_cast<int32_t>(buffer));
    alSourcei(source, AL_LOOPING, 1);
    alSourcef(source, AL_PITCH, 17.3f);
    alSourcePlay(source);
    mixer.PlayBlock(block, 256);
    alDeleteBuffers(1, &buffer);
}

// From every place, whatever went wrong before: game code seeks when it likes.
void Stream(const OggSource& source) {
    OggDecoder decoder;
    if (decoder.Open(source) != 0) return;
    int16_t samples[OGG_CHUNK_SAMPLES];
    std::string fault;
    decoder.Read(samples, false, fault);
    for (const int64_t place : {decoder.Length() - 100, decoder.Length() / 2, int64_t{0}}) {
        decoder.Seek(place);
        decoder.Read(samples, true, fault);
    }
}

// From the first place where the id stands to the end, whatever length the chunk claims.
ByteReader FindChunk(const ByteReader& file, std::span<const uint8_t> bytes, const char* id) {
    const auto* found = static_cast<const uint8_t*>(memmem(bytes.data(), bytes.size(), id, 4));
    const size_t start = found ? std::min<size_t>(found - bytes.data() + 8, bytes.size()) : bytes.size();
    return file.Range(start, bytes.size() - start, id);
}

void LoadChunks(std::span<const uint8_t> bytes) {
    constexpr int MOST_SOUNDS = 8; // all may name the same long entry
    const ByteReader file(bytes, "file");
    Audio_Load(FindChunk(file, bytes, "SOND"), file);
    AudioGroup_Load(FindChunk(file, bytes, "AGRP"), file);
    Sounds.assets.resize(MOST_SOUNDS);
    for (const int group : {0, 1})
        Audio_WAVs(FindChunk(file, bytes, "AUDO"), file, group);
    AudioGroups_AssignSounds();
    for (const auto& sound : Sounds.assets) {
        if (!sound || sound->streamed) continue;
        sound->Prepare();
        sound->compressed ? Stream(sound->Ogg()) : Play(sound->alBuffer);
    }
}

} // namespace

std::vector<Seed> MakeSeeds() {
    const std::vector<uint8_t> wave = WaveFile(Sine(440, 32, 8000), 8000, 2);
    packer::GameBuilder game;
    game.audioGroups = {{"always"}, {"later"}};
    game.sounds = {{"first", wave}, {"second", wave, packer::SoundKind::uncompressed, 1, "later"}};
    game.rooms = {{.name = "room"}};
    return {wave, game.Pack()};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    [[maybe_unused]] static FILE* const quiet = std::freopen("/dev/null", "w", stdout);
    WZOpenAL_Open();
    const OggSource ogg{.bytes = {data, size}};
    Play(alCreateBufferFromWAV(data, size));
    const ALname decoded = DecompressOgg(ogg);
    alSetBufferOwnsData(decoded);
    Play(decoded);
    Stream(ogg);
    std::vector<uint8_t> mended(data, data + size);
    MendChecksums(mended);
    Stream({.bytes = mended});
    LoadChunks(ogg.bytes);
    Audio_Shutdown();
    return 0;
}

#include "audio/streams/ogg_decoder.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <tremor/ivorbisfile.h>

#include "audio/audio.h"
#include "core/byte_reader.h"
#include "core/consoles.h"
#include "core/memory_manager.h"
#include "host/os/files.h"

using namespace WZOpenAL;

// --- data in memory; nothing here may throw, as the library's frames lie between ---

namespace {

size_t OggMem_Read(void* destination, size_t size, size_t count, void* data) {
    auto& reader = *static_cast<ByteReader*>(data);
    const size_t bytes = std::min(size * count, reader.Remaining());
    if (bytes > 0) reader.ReadBytes(destination, bytes);
    return bytes;
}

int OggMem_Seek(void* data, ogg_int64_t offset, int whence) {
    auto& reader = *static_cast<ByteReader*>(data);
    const auto size = static_cast<int64_t>(reader.End());
    if (whence == SEEK_CUR) offset += static_cast<int64_t>(reader.Position());
    if (whence == SEEK_END) offset = size;
    if (offset < 0 || (whence != SEEK_SET && whence != SEEK_CUR && whence != SEEK_END)) return -1;
    reader.Seek(std::min(offset, size));
    return offset > size ? -1 : 0;
}

int OggMem_Close(void*) { return 0; }
long OggMem_Tell(void* data) { return static_cast<long>(static_cast<ByteReader*>(data)->Position()); }

int Ogg_OpenFile(const std::string& path, OggVorbis_File& file) {
    FILE* stream = Host_OpenStream(path, "rb");
    if (!stream) return OggDecoder::NO_FILE;
    const int result = ov_open(stream, &file, nullptr, 0);
    if (result != 0) std::fclose(stream); // else it is the library's
    return result;
}

// Files may be chained from pieces, each with a format of its own.
bool HasPlayableFormat(OggVorbis_File& file) {
    const int channels = ov_info(&file, 0)->channels;
    const long rate = ov_info(&file, 0)->rate;
    for (int link = 0; link < ov_streams(&file); ++link) {
        const vorbis_info* info = ov_info(&file, link);
        if (info->channels != channels || info->rate != rate) return false;
    }
    return (channels == 1 || channels == 2) && rate > 0 && rate <= INT_MAX && ov_pcm_total(&file, -1) >= 0;
}

} // namespace

// --- the decoder ---

struct OggDecoder::State {
    OggVorbis_File file{};
    ByteReader memory;
    std::shared_ptr<const void> keeper;
    int error = 0; // the first one is the last: asked again, the library may divide by zero
};

OggDecoder::OggDecoder() = default;
OggDecoder::~OggDecoder() { Close(); }

int OggDecoder::Open(const OggSource& source) {
    Close();
    auto opened = std::make_unique<State>();
    opened->memory = {source.bytes, "Ogg"};
    opened->keeper = source.keeper;
    const int result = !source.path.empty()
                           ? Ogg_OpenFile(source.path, opened->file)
                           : ov_open_callbacks(&opened->memory, &opened->file, nullptr, 0,
                                               {OggMem_Read, OggMem_Seek, OggMem_Close, OggMem_Tell});
    if (result != 0) return result;
    state = std::move(opened);
    if (HasPlayableFormat(state->file)) return 0;
    Close();
    return OV_EIMPL;
}

std::string OggDecoder::Explain(const OggSource& source, int error) {
    if (error != OV_EIMPL) return "";
    return source.name + " needs one or two channels, and the same sample rate from beginning to end\n";
}

void OggDecoder::Close() {
    if (state) ov_clear(&state->file);
    state.reset();
}

int OggDecoder::Channels() const { return ov_info(&state->file, 0)->channels; }
int OggDecoder::Rate() const { return static_cast<int>(ov_info(&state->file, 0)->rate); }
int64_t OggDecoder::Length() const { return ov_pcm_total(&state->file, -1); }
int64_t OggDecoder::Position() const { return ov_pcm_tell(&state->file); }

int OggDecoder::Seek(int64_t frame) {
    if (!state->error) state->error = ov_pcm_seek(&state->file, frame);
    return state->error;
}

size_t OggDecoder::Read(std::span<int16_t> samples, bool loop, std::string& fault) {
    size_t done = 0;
    bool justRewound = false; // a sound without samples would go round for ever
    while (done < samples.size() && !state->error) {
        const std::span<int16_t> rest = samples.subspan(done);
        int link = 0;
        const long bytes = ov_read(&state->file, reinterpret_cast<char*>(rest.data()),
                                   static_cast<int>(rest.size_bytes()), &link);
        if (bytes < 0) fault = "ov_read error: " + std::to_string(bytes) + "\n";
        if (bytes == OV_HOLE) continue; // a damaged page is left out: those behind it are sound
        if (bytes < 0) state->error = static_cast<int>(bytes);
        if (bytes < 0 || (bytes == 0 && (!loop || justRewound))) break;
        done += bytes / sizeof(int16_t);
        justRewound = bytes == 0;
        if (justRewound) state->error = ov_raw_seek(&state->file, 0);
        if (state->error) fault = "ov_raw_seek error " + std::to_string(state->error) + "\n";
    }
    return done;
}

// --- whole sounds ---

namespace {

// The length is only what the file claims, and must not decide how much memory is taken. Music gets a block
// of its full length at once, which spares it a second copy; a file that claims to hold far more than music
// does has to fill a smaller one first.
OwnedBlock<void> DecodeIntoBlock(OggDecoder& decoder, size_t packedBytes, size_t expectedBytes, int& bytes) {
    constexpr size_t MOST_UNPACKED = 100; // from a byte of music
    size_t room = std::min(expectedBytes, MOST_UNPACKED * packedBytes), used = 0;
    OwnedBlock<void> block(MemoryManager_AllocRaw(room + 1, false));
    std::string fault;
    while (block) {
        const std::span samples(static_cast<int16_t*>(block.get()), room / sizeof(int16_t));
        used += decoder.Read(samples.subspan(used / sizeof(int16_t)), false, fault) * sizeof(int16_t);
        if (used < room || room == expectedBytes) break;
        room = expectedBytes;
        OwnedBlock<void> whole(MemoryManager_AllocRaw(room + 1, false));
        if (whole) std::memcpy(whole.get(), block.get(), used);
        block = std::move(whole);
    }
    if (!fault.empty()) OutputConsole.Output("%s", fault.c_str());
    bytes = static_cast<int>(used);
    if (!block || used == room) return block;
    if (void* fitting = MemoryManager_Realloc(block.get(), used + 1)) {
        block.release();
        block.reset(fitting);
    }
    return block;
}

} // namespace

ALname DecompressOgg(const OggSource& source) {
    constexpr int64_t MOST_FRAMES = INT32_MAX / 4;
    if (source.bytes.empty()) return 0;
    const char* name = source.name.c_str();
    OutputConsole.Output("Decoding ogg %s ...\n", name);
    OggDecoder decoder;
    if (const int error = decoder.Open(source)) {
        OutputConsole.Output("Error %d opening ogg stream for %s\n%s", error, name,
                             OggDecoder::Explain(source, error).c_str());
        return 0;
    }
    const auto expected = static_cast<int>(std::min(decoder.Length(), MOST_FRAMES) * decoder.Channels() * 2);
    int bytes = 0;
    OwnedBlock<void> block = DecodeIntoBlock(decoder, source.bytes.size(), expected, bytes);
    if (!block) {
        OutputConsole.Output("ERROR: failed to allocate buffer of %d bytes for sound %s\n", expected, name);
        return 0;
    }
    if (bytes != expected)
        OutputConsole.Output("Ogg unexpected decompressed size: %d (expected: %d)\n", bytes, expected);
    const ALname buffer = alCreateBufferFromPCM(block.get(), bytes, decoder.Channels(), 16, decoder.Rate());
    Audio_CheckError("DecompressOgg: alBufferData");
    if (buffer) block.release();
    return buffer;
}

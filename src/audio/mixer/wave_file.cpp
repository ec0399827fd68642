#include "audio/mixer/wave_file.h"

#include <algorithm>

#include "core/byte_reader.h"

namespace {

std::optional<WaveFileContent> ReadFormat(ByteReader chunk) {
    constexpr int INTEGER_PCM = 1;
    if (chunk.ReadUInt16() != INTEGER_PCM) return {};
    WaveFileContent format{.channels = chunk.ReadUInt16()};
    format.rate = chunk.ReadInt32();
    chunk.Skip(6);
    format.bits = chunk.ReadUInt16();
    if (!WaveFile_CanPlay(format.channels, format.bits)) return {};
    return format;
}

std::span<const uint8_t> ReadSamples(ByteReader& wave, size_t length, const WaveFileContent& format) {
    // Recorders that were cut off leave the length that they had meant to write.
    const size_t frameBytes = format.channels * (format.bits / 8);
    if (length > wave.Remaining()) length = wave.Remaining() / frameBytes * frameBytes;
    return {wave.ReadBytes(length), length};
}

std::optional<WaveFileContent> Read(ByteReader wave) {
    if (wave.ReadText(4) != "RIFF") return {};
    wave.Skip(4);
    if (wave.ReadText(4) != "WAVE") return {};
    std::optional<WaveFileContent> content;
    for (;;) {
        const std::string_view id = wave.ReadText(4);
        const size_t length = wave.ReadUInt32();
        if (id == "data") {
            if (content) content->samples = ReadSamples(wave, length, *content);
            return content;
        }
        const ByteReader chunk = wave.ReadBlock(length, "WAV chunk");
        if (id == "fmt " && !(content = ReadFormat(chunk))) return {};
        wave.Skip(length % 2);
    }
}

} // namespace

std::optional<WaveFileContent> WaveFile_Read(std::span<const uint8_t> file) {
    try {
        return Read({file, "WAV"});
    } catch (const DamagedData&) {
        return {};
    }
}

bool WaveFile_CanPlay(int channels, int bits) {
    return (channels == 1 || channels == 2) && (bits == 8 || bits == 16);
}

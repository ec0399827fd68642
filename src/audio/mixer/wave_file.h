// What is in a WAV file. The packer asks too, so that an author hears of a sound that would stay silent.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

struct WaveFileContent {
    int channels, bits;
    int32_t rate;
    std::span<const uint8_t> samples; // where they lie in the file
};

// Nothing for other files, damaged ones, and formats that the mixer does not play.
std::optional<WaveFileContent> WaveFile_Read(std::span<const uint8_t> file);

bool WaveFile_CanPlay(int channels, int bits);

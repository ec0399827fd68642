// WAV files for the sounds of little games.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <string_view>
#include <vector>

inline std::vector<int16_t> Sine(double hertz, int frames, int rate, double level = 0.5) {
    std::vector<int16_t> samples(frames);
    for (int frame = 0; frame < frames; ++frame)
        samples[frame] =
            static_cast<int16_t>(32767 * level * std::sin(2 * std::numbers::pi * hertz * frame / rate));
    return samples;
}

inline std::vector<uint8_t> WaveFile(const std::vector<int16_t>& samples, uint32_t rate,
                                     uint32_t channels = 1) {
    std::vector<uint8_t> file;
    const auto add = [&](std::string_view text, std::initializer_list<uint32_t> words) {
        file.insert(file.end(), text.begin(), text.end());
        for (const uint32_t word : words)
            for (int shift = 0; shift < 32; shift += 8)
                file.push_back(static_cast<uint8_t>(word >> shift));
    };
    const auto size = static_cast<uint32_t>(samples.size() * sizeof(int16_t));
    add("RIFF", {36 + size});
    add("WAVEfmt ", {16, 1 | channels << 16, rate, rate * channels * 2, channels * 2 | 16 << 16});
    add("data", {size});
    const auto* bytes = reinterpret_cast<const uint8_t*>(samples.data());
    file.insert(file.end(), bytes, bytes + size);
    return file;
}

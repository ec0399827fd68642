#include "packer/image_blocks.h"

#include <algorithm>
#include <array>
#include <bzlib.h>
#include <cstring>

#include "packer/data_writer.h"

namespace packer {

namespace {

using Bytes = std::vector<uint8_t>;

constexpr int COMPACT_LARGEST_SIDE = 0xFFFF;
constexpr size_t SHORT_RUN = 32, LONG_RUN = SHORT_RUN + 0x2000;

template<class Number> void Append(Bytes& bytes, Number number) {
    const auto* first = reinterpret_cast<const uint8_t*>(&number);
    bytes.insert(bytes.end(), first, first + sizeof number);
}

Bytes RawBlock(const Picture& picture) {
    Bytes block;
    block.reserve(16 + picture.pixels.size() * 4);
    for (uint8_t letter : {'R', 'A', 'W', ' '})
        block.push_back(letter);
    Append<uint32_t>(block, picture.width);
    Append<uint32_t>(block, picture.height);
    Append<uint32_t>(block, 0);
    const auto* pixels = reinterpret_cast<const uint8_t*>(picture.pixels.data());
    block.insert(block.end(), pixels, pixels + picture.pixels.size() * 4);
    return block;
}

void AppendRun(Bytes& stream, size_t length) {
    if (length <= SHORT_RUN) {
        stream.push_back(0x40 | (length - 1));
    } else {
        const size_t beyond = length - SHORT_RUN - 1;
        stream.push_back(0x60 | beyond >> 8);
        stream.push_back(beyond & 0xFF);
    }
}

// The shortest code for a pixel, by how far its channels lie from those of the pixel before.
void AppendChange(Bytes& stream, uint32_t from, uint32_t to) {
    std::array<int, 4> step;
    for (int channel = 0; channel < 4; ++channel)
        step[channel] = static_cast<int8_t>((to >> 8 * channel) - (from >> 8 * channel));
    const auto [red, green, blue, alpha] = step;
    const auto within = [](int value, int limit) { return value >= -limit && value < limit; };

    if (alpha == 0 && within(red, 2) && within(green, 2) && within(blue, 2)) {
        stream.push_back(0x80 | (red & 3) << 4 | (green & 3) << 2 | (blue & 3));
    } else if (alpha == 0 && within(red, 16) && within(green, 8) && within(blue, 8)) {
        stream.push_back(0xC0 | (red & 31));
        stream.push_back((green & 15) << 4 | (blue & 15));
    } else if (std::ranges::all_of(step, [&](int value) { return within(value, 16); })) {
        const int bits = (red & 31) << 15 | (green & 31) << 10 | (blue & 31) << 5 | (alpha & 31);
        stream.push_back(0xE0 | bits >> 16);
        stream.push_back(bits >> 8 & 0xFF);
        stream.push_back(bits & 0xFF);
    } else {
        const size_t code = stream.size();
        stream.push_back(0xF0);
        for (int channel = 0; channel < 4; ++channel)
            if (step[channel] != 0) {
                stream[code] |= 8 >> channel;
                stream.push_back(to >> 8 * channel & 0xFF);
            }
    }
}

Bytes CompactStream(const std::vector<uint32_t>& pixels) {
    Bytes stream;
    std::array<uint32_t, 64> seen{};
    uint32_t current = 0xFF000000;
    for (size_t i = 0; i < pixels.size();) {
        const uint32_t pixel = pixels[i];
        if (pixel == current) {
            size_t run = 1;
            while (i + run < pixels.size() && pixels[i + run] == pixel && run < LONG_RUN)
                ++run;
            AppendRun(stream, run);
            i += run;
            continue;
        }
        const uint32_t slot = (pixel ^ pixel >> 8 ^ pixel >> 16 ^ pixel >> 24) & 63;
        if (seen[slot] == pixel) {
            stream.push_back(slot);
        } else {
            AppendChange(stream, current, pixel);
            seen[slot] = pixel;
        }
        current = pixel;
        ++i;
    }
    return stream;
}

Bytes CompactHeader(const char* magic, const Picture& picture, size_t size) {
    Bytes block(magic, magic + 4);
    Append<uint16_t>(block, picture.width);
    Append<uint16_t>(block, picture.height);
    Append<uint32_t>(block, size);
    return block;
}

Bytes CompactBlock(const Picture& picture) {
    if (picture.width > COMPACT_LARGEST_SIDE || picture.height > COMPACT_LARGEST_SIDE)
        throw PackError("A picture is too large for the compact format");
    const Bytes stream = CompactStream(picture.pixels);
    Bytes block = CompactHeader("fioq", picture, stream.size());
    block.insert(block.end(), stream.begin(), stream.end());
    return block;
}

Bytes PackedCompactBlock(const Picture& picture) {
    Bytes inner = CompactBlock(picture);
    // What bzip2 needs at most, by its own description.
    unsigned packedSize = inner.size() + inner.size() / 100 + 600;
    Bytes packed(packedSize);
    if (BZ2_bzBuffToBuffCompress(reinterpret_cast<char*>(packed.data()), &packedSize,
                                 reinterpret_cast<char*>(inner.data()), inner.size(), 9, 0, 0) != BZ_OK)
        throw PackError("A picture cannot be compressed");
    Bytes block = CompactHeader("2zoq", picture, inner.size());
    block.insert(block.end(), packed.begin(), packed.begin() + packedSize);
    return block;
}

} // namespace

std::vector<uint8_t> EncodeImageBlock(const Picture& picture, ImageFormat format) {
    switch (format) {
    case ImageFormat::raw:
        return RawBlock(picture);
    case ImageFormat::compact:
        return CompactBlock(picture);
    case ImageFormat::packedCompact:
        return PackedCompactBlock(picture);
    case ImageFormat::png:
        break;
    }
    return EncodePng(picture);
}

} // namespace packer

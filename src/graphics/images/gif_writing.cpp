#include "graphics/images/gif_writing.h"

#include <gif_lib.h>

#include <algorithm>
#include <array>
#include <new>
#include <utility>

#include "data/handle_table.h"
#include "graphics/images/image_sizes.h"
#include "graphics/images/neuquant.h"

namespace {

HandleTable<GifWriter> openGifs;

using Palette = std::array<GifColorType, 256>;

ColorMapObject MapOf(Palette& palette) {
    return {.ColorCount = int(palette.size()), .BitsPerPixel = 8, .Colors = palette.data()};
}

// Three bits of red, three of green, two of blue; each entry is the middle of the colours that it stands for.
uint8_t FixedIndex(uint32_t colour) {
    return uint8_t((colour & 0xE0) | (colour >> 11 & 0x1C) | (colour >> 22 & 3));
}

Palette FixedColours() {
    auto level = [](size_t step, int steps) { return GifByteType((double(step) + 0.5) * 255 / steps); };
    Palette palette;
    for (size_t i = 0; i < palette.size(); ++i)
        palette[i] = {level(i >> 5, 8), level(i >> 2 & 7, 8), level(i & 3, 4)};
    return palette;
}

Palette LearntColours(const NeuQuant& quantiser) {
    Palette palette;
    for (int i = 0; i < NeuQuant::COLOURS; ++i) {
        const uint32_t colour = quantiser.Colour(i);
        palette[size_t(i)] = {GifByteType(colour), GifByteType(colour >> 8), GifByteType(colour >> 16)};
    }
    return palette;
}

} // namespace

int Gif_Add(std::unique_ptr<GifWriter> gif) { return openGifs.Add(std::move(gif)); }
GifWriter* Gif_Get(int id) { return openGifs.Get(id); }
std::unique_ptr<GifWriter> Gif_Take(int id) { return openGifs.Take(id); }
void Gif_FreeAll() { openGifs = {}; }

// No exception may run through giflib.
int GifWriter::Append(GifFileType* encoder, const uint8_t* bytes, int count) noexcept {
    auto& writer = *static_cast<GifWriter*>(encoder->UserData);
    try {
        writer.file.insert(writer.file.end(), bytes, bytes + count);
        return count;
    } catch (const std::bad_alloc&) {
        writer.failed = true;
        return 0;
    }
}

std::unique_ptr<GifWriter> GifWriter::Open(int width, int height, uint32_t background) {
    if (!Image_IsSizeAllowed(width, height) || std::max(width, height) > UINT16_MAX) return nullptr;
    std::unique_ptr<GifWriter> writer(new GifWriter(width, height, background));
    int error = 0;
    writer->encoder = EGifOpen(writer.get(), Append, &error);
    if (!writer->encoder) return nullptr;
    EGifSetGifVersion(writer->encoder, true);
    Palette palette = FixedColours();
    const ColorMapObject map = MapOf(palette);
    if (!EGifPutScreenDesc(writer->encoder, width, height, 8, FixedIndex(background), &map)) return nullptr;
    return writer;
}

GifWriter::~GifWriter() { Finish(); }

std::vector<uint8_t> GifWriter::Finish() {
    int error = 0;
    if (!encoder || !EGifCloseFile(std::exchange(encoder, nullptr), &error) || failed) return {};
    return std::move(file);
}

// --- frames -----------------------------------------------------------------------------------------------

std::vector<uint32_t> GifWriter::Cut(const ImagePixels& picture, int x, int y, uint32_t outside) const {
    std::vector<uint32_t> frame(PixelCount(), outside);
    const int64_t left = std::max(x, 0), right = std::min<int64_t>(int64_t(x) + width, picture.width);
    const int64_t top = std::max(y, 0), bottom = std::min<int64_t>(int64_t(y) + height, picture.height);
    for (int64_t row = top; row < bottom && left < right; ++row)
        std::copy_n(&picture.pixels[size_t(row * picture.width + left)], right - left,
                    &frame[size_t((row - y) * width + left - x)]);
    return frame;
}

bool GifWriter::WriteExtensions(int delay) {
    constexpr uint8_t LOOP_FOR_EVER[] = {1, 0, 0}, NO_TRANSPARENT_COLOUR = 0xFF;
    const uint8_t control[] = {0, uint8_t(delay), uint8_t(delay >> 8), NO_TRANSPARENT_COLOUR};
    return EGifPutExtensionLeader(encoder, APPLICATION_EXT_FUNC_CODE) &&
           EGifPutExtensionBlock(encoder, 11, "NETSCAPE2.0") &&
           EGifPutExtensionBlock(encoder, sizeof LOOP_FOR_EVER, LOOP_FOR_EVER) &&
           EGifPutExtensionTrailer(encoder) &&
           EGifPutExtension(encoder, GRAPHICS_EXT_FUNC_CODE, sizeof control, control);
}

bool GifWriter::AddFrame(const ImagePixels& picture, int x, int y, int delay, int samplingFactor) {
    const bool learns = samplingFactor != FIXED_PALETTE;
    const std::vector<uint32_t> frame = Cut(picture, x, y, learns ? 0 : background);
    std::vector<GifPixelType> raster(frame.size());
    Palette palette;
    if (learns) {
        const NeuQuant quantiser(frame, samplingFactor);
        palette = LearntColours(quantiser);
        for (size_t i = 0; i < frame.size(); ++i) // games draw long runs of one colour
            raster[i] =
                i > 0 && frame[i] == frame[i - 1] ? raster[i - 1] : GifPixelType(quantiser.Search(frame[i]));
    } else {
        palette = FixedColours();
        std::ranges::transform(frame, raster.begin(), FixedIndex);
    }
    const ColorMapObject map = MapOf(palette);
    const bool written = WriteExtensions(delay) &&
                         EGifPutImageDesc(encoder, 0, 0, width, height, false, &map) &&
                         EGifPutLine(encoder, raster.data(), int(raster.size()));
    failed |= !written;
    return !failed;
}

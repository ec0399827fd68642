// Textures for what fills the shapes of vector sprites.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/byte_stream.h"
#include "core/consoles.h"
#include "graphics/images/image_files.h"
#include "graphics/textures/textures.h"
#include "script/errors.h"
#include "sprite/vector/vector_reading.h"

VectorTexture::~VectorTexture() {
    if (id >= 0) GR_Texture_Free(id);
}

namespace {

VectorTexture MakeTexture(const std::vector<uint32_t>& pixels, int width, int height) {
    return VectorTexture(
        GR_Texture_CreateFromMemory(width, height, pixels.data(), pixels.size() * sizeof(uint32_t)));
}

// --- gradients ---------------------------------------------------------------------------------------------

// Each channel by itself, the way the ramps on texture pages are made.
uint32_t Mix(uint32_t first, uint32_t second, uint32_t share) {
    uint32_t mixed = 0;
    for (int shift = 0; shift < 32; shift += 8)
        mixed |= ((second >> shift & 255) * share / 256 + (first >> shift & 255) * (256 - share) / 256)
                 << shift;
    return mixed;
}

uint32_t ColourAt(const std::vector<GradientStop>& stops, int32_t ratio) {
    if (stops.empty()) return 0;
    const auto after =
        std::ranges::find_if(stops, [=](const GradientStop& stop) { return stop.ratio >= ratio; });
    if (after == stops.end()) return stops.back().colour;
    if (after == stops.begin()) return after->colour;
    const auto before = after - 1;
    const int64_t distance = int64_t(after->ratio) - before->ratio;
    const int64_t share = distance > 0 ? (int64_t(ratio) - before->ratio) * 256 / distance : 0;
    return Mix(before->colour, after->colour, static_cast<uint32_t>(share));
}

} // namespace

VectorTexture Gradient_MakeRamp(const std::vector<GradientStop>& stops, bool radial) {
    constexpr int LINE = 256, CIRCLE = 64, RADIUS = 31;
    std::vector<uint32_t> pixels;
    if (!radial) {
        for (int32_t ratio = 0; ratio < LINE; ++ratio)
            pixels.push_back(ColourAt(stops, ratio));
        return MakeTexture(pixels, LINE, 1);
    }
    for (int y = -RADIUS; y < CIRCLE - RADIUS; ++y)
        for (int x = -RADIUS; x < CIRCLE - RADIUS; ++x) {
            const float ratio = std::hypot(float(x), float(y)) / RADIUS * 255;
            pixels.push_back(ColourAt(stops, std::min(static_cast<int32_t>(ratio), 255)));
        }
    return MakeTexture(pixels, CIRCLE, CIRCLE);
}

// --- bitmaps -----------------------------------------------------------------------------------------------

namespace {

enum BitmapKind {
    JPEG_WITH_SHARED_TABLES = 0,
    JPEG_ALONE = 1,
    JPEG_WITH_ALPHA = 2,
    PNG_FILE = 3,
    GIF_FILE = 4,
    PALETTE = 5,
    PALETTE_TOO = 8,
    LAST_BITMAP_KIND = 9, // the others hold plain pixels
};

struct BitmapBytes {
    std::span<const uint8_t> data, alpha, palette;
};

uint32_t ReadPixel(const uint8_t* bytes) { // blue, green, red, alpha
    return bytes[2] | bytes[1] << 8 | bytes[0] << 16 | uint32_t(bytes[3]) << 24;
}

// The alpha of each pixel, packed.
void ApplyAlpha(ImagePixels& image, std::span<const uint8_t> packed) {
    const auto length = static_cast<int32_t>(packed.size());
    CStream block;
    block.WriteInt(length);
    block.WriteBytes(packed.data(), length);
    block.Seek(0, 0);
    const auto alpha = ZDecompressStream(block);
    const size_t size = static_cast<size_t>(image.width) * static_cast<size_t>(image.height);
    if (!alpha || static_cast<size_t>(alpha->GetSize()) < size) return;
    for (size_t i = 0; i < size; ++i)
        image.pixels[i] = (image.pixels[i] & 0xFFFFFF) | uint32_t(alpha->GetData()[i]) << 24;
}

ImagePixels ReadFile(int32_t kind, const BitmapBytes& bytes, std::span<const uint8_t> jpegTables) {
    const auto& data = bytes.data;
    if (kind == PNG_FILE) return ReadImageToRGBA(data.data(), data.size(), false);
    if (kind == GIF_FILE) return ReadGIF(data.data(), data.size());
    std::vector<uint8_t> file;
    if (kind == JPEG_WITH_SHARED_TABLES) file.assign(jpegTables.begin(), jpegTables.end());
    file.insert(file.end(), data.begin(), data.end());
    ImagePixels image = ReadJPEG(file.data(), file.size());
    if (image && kind == JPEG_WITH_ALPHA) ApplyAlpha(image, bytes.alpha);
    return image;
}

// Rows of a palette picture are padded to whole words. What the palette lacks is transparent.
std::vector<uint32_t> ReadPlain(const VectorItem& item, const BitmapBytes& bytes, const ByteReader& reader) {
    const bool usesPalette = item.bitmapKind == PALETTE || item.bitmapKind == PALETTE_TOO;
    if (item.width <= 0 || item.height <= 0) reader.Fail("a picture cannot have such a size");
    const size_t width = item.width, height = item.height;
    const size_t bytesPerRow = usesPalette ? (width + 3) / 4 * 4 : width * 4;
    if (bytesPerRow > bytes.data.size() / height) reader.Fail("a picture has too few pixels for its size");
    std::vector<uint32_t> pixels;
    for (size_t y = 0; y < height; ++y) {
        const uint8_t* row = bytes.data.data() + y * bytesPerRow;
        for (size_t x = 0; x < width; ++x) {
            if (!usesPalette)
                pixels.push_back(ReadPixel(row + x * 4));
            else
                pixels.push_back(
                    row[x] * 4u + 4 <= bytes.palette.size() ? ReadPixel(&bytes.palette[row[x] * 4]) : 0);
        }
    }
    return pixels;
}

} // namespace

void VectorBitmap_Read(VectorItem& item, ByteReader& reader, std::span<const uint8_t> jpegTables) {
    const uint32_t dataLength = reader.ReadUInt32();
    const uint32_t alphaLength = reader.ReadUInt32();
    const uint32_t paletteLength = reader.ReadUInt32();
    const size_t start = reader.Position();
    BitmapBytes bytes;
    bytes.data = {reader.ReadBytes(dataLength), dataLength};
    bytes.alpha = {reader.ReadBytes(alphaLength), alphaLength};
    bytes.palette = {reader.ReadBytes(paletteLength), paletteLength};
    SkipPadding(reader, reader.Position() - start);

    if (item.bitmapKind < 0 || item.bitmapKind > LAST_BITMAP_KIND) {
        DebugConsole.Output("A vector sprite has a picture of an unknown kind: %d\n", item.bitmapKind);
        return;
    }
    if (item.bitmapKind >= PALETTE) {
        item.texture = MakeTexture(ReadPlain(item, bytes, reader), item.width, item.height);
        return;
    }
    try {
        const ImagePixels image = ReadFile(item.bitmapKind, bytes, jpegTables);
        if (!image) return;
        item.width = image.width;
        item.height = image.height;
        item.texture = VectorTexture(GR_Texture_CreateFromMemory(
            image.width, image.height, image.pixels.get(), size_t(image.width) * size_t(image.height) * 4));
    } catch (const WZZVLException& error) {
        DebugConsole.Output("A vector sprite has a picture that cannot be read: %s\n", error.what());
    }
}

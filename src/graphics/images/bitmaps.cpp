#include "graphics/images/bitmaps.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace {

constexpr uint32_t ALPHA_MASK = 0xFF000000, COLOUR_MASK = 0xFFFFFF;

bool IsTransparent(uint32_t pixel) { return !(pixel & ALPHA_MASK); }

size_t RowBytes(int format, int width) {
    constexpr std::array<size_t, 7> BITS_PER_PIXEL = {1, 4, 8, 16, 16, 24, 32};
    size_t bits =
        format >= BITMAP_1_BIT && format <= BITMAP_32_BITS ? BITS_PER_PIXEL[size_t(format - 1)] : 32;
    return (size_t(width) * bits + 7) / 8;
}

} // namespace

// --- bitmaps on their way ---------------------------------------------------------------------------------

std::unique_ptr<IBitmap> TBitmap_Create() { return std::make_unique<TBitmap>(); }

void TBitmap::SetWidth(int wanted) {
    if (pixels.empty()) width = std::max(wanted, 0);
}
void TBitmap::SetHeight(int wanted) {
    if (pixels.empty()) height = std::max(wanted, 0);
}
void TBitmap::SetFormat(int wanted) {
    if (pixels.empty()) format = wanted;
}

uint8_t* TBitmap::Lock(int row, size_t* stride) {
    size_t bytes = RowBytes(format, width);
    if (stride) *stride = bytes;
    if (row < 0 || row >= height || !bytes) return nullptr;
    if (pixels.empty()) pixels.resize(bytes * size_t(height));
    return &pixels[size_t(row) * bytes];
}

namespace {

class BitmapLoader final : public IBitmapLoader {
  public:
    BitmapLoader(const uint32_t* pixels, int width, int height) {
        picture.SetWidth(width);
        picture.SetHeight(height);
        if (uint8_t* first = picture.Lock(0)) std::memcpy(first, pixels, size_t(width) * size_t(height) * 4);
    }
    bool IsMultiFrame() const override { return false; }
    int GetFrameCount() const override { return 1; }
    std::unique_ptr<IBitmap> GetFrame(int index) const override {
        return index == 0 ? std::make_unique<TBitmap>(picture) : nullptr;
    }

  private:
    TBitmap picture;
};

} // namespace

std::unique_ptr<IBitmapLoader> BitmapLoader_Create(const uint32_t* pixels, int width, int height) {
    return std::make_unique<BitmapLoader>(pixels, width, height);
}

// --- pictures of sprites ----------------------------------------------------------------------------------

CBitmap32::CBitmap32(int width, int height, uint32_t colour)
    : width(std::max(width, 1)), height(std::max(height, 1)),
      pixels(size_t(this->width) * size_t(this->height), ALPHA_MASK | colour) {}

CBitmap32 CBitmap32::FromTBitmap(IBitmap* bitmap, bool removeBackground, bool smooth) {
    int format = bitmap ? bitmap->GetFormat() : 0;
    if ((format != BITMAP_24_BITS && format != BITMAP_32_BITS) || !bitmap->Lock(0)) return {};
    CBitmap32 result(bitmap->GetWidth(), bitmap->GetHeight(), 0);
    uint32_t* out = result.pixels.data();
    size_t step = format == BITMAP_24_BITS ? 3 : 4;
    for (int y = 0; y < result.height; ++y) {
        const uint8_t* in = bitmap->Lock(y);
        for (int x = 0; x < result.width; ++x, in += step)
            *out++ = ALPHA_MASK | uint32_t(in[2]) << 16 | uint32_t(in[1]) << 8 | in[0];
    }
    bitmap->Unlock();
    if (removeBackground) result.RemoveBackground(smooth);
    return result;
}

CBitmap32 CBitmap32::FromTBitmapRaw(IBitmap* bitmap, bool removeBackground, bool smooth) {
    if (!bitmap || bitmap->GetFormat() != BITMAP_32_BITS || !bitmap->Lock(0)) return {};
    CBitmap32 result;
    result.width = bitmap->GetWidth();
    result.height = bitmap->GetHeight();
    const auto* pixels = reinterpret_cast<const uint32_t*>(bitmap->Lock(0));
    result.pixels.assign(pixels, pixels + size_t(result.width) * size_t(result.height));
    bitmap->Unlock();
    if (removeBackground) result.RemoveBackground(smooth);
    return result;
}

CBitmap32 CBitmap32::Load(IBitmap* bitmap, bool removeBackground, bool smooth, bool keepAlpha) {
    return keepAlpha ? FromTBitmapRaw(bitmap, removeBackground, smooth)
                     : FromTBitmap(bitmap, removeBackground, smooth);
}

CBitmap32 CBitmap32::Part(const CBitmap32& source, int x, int y, int width, int height) {
    if (x < 0 || y < 0 || width < 1 || height < 1 || width > source.width - x || height > source.height - y)
        return {};
    CBitmap32 result(width, height, 0);
    for (int row = 0; row < height; ++row)
        std::copy_n(&source.pixels[size_t(y + row) * size_t(source.width) + size_t(x)], width,
                    &result.pixels[size_t(row) * size_t(width)]);
    return result;
}

// Transparent pixels take the colour beside them, since a smooth filter mixes them into the edge. Both scans
// depend on their order: what they have changed counts for the pixels that follow.
void CBitmap32::RemoveBackground(bool smooth) {
    const uint32_t key = pixels[size_t(height - 1) * size_t(width)] & COLOUR_MASK;
    for (uint32_t& pixel : pixels)
        if ((pixel & COLOUR_MASK) == key) pixel = key;

    uint32_t* pixel = pixels.data();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x, ++pixel) {
            if (!IsTransparent(*pixel)) continue;
            if (x > 0 && !IsTransparent(pixel[-1]))
                *pixel = pixel[-1] & COLOUR_MASK;
            else if (x < width - 1 && !IsTransparent(pixel[1]))
                *pixel = pixel[1] & COLOUR_MASK;
            else if (y > 0 && !IsTransparent(pixel[-width]))
                *pixel = pixel[-width] & COLOUR_MASK;
            else if (y < height - 1 && !IsTransparent(pixel[width]))
                *pixel = pixel[width] & COLOUR_MASK;
        }
    if (!smooth) return;

    constexpr uint32_t STEP = 0x20000000;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            if (!IsTransparent(pixels[size_t(y) * size_t(width) + size_t(x)])) continue;
            for (int nearY = std::max(y - 1, 0); nearY <= std::min(y + 1, height - 1); ++nearY)
                for (int nearX = std::max(x - 1, 0); nearX <= std::min(x + 1, width - 1); ++nearX) {
                    uint32_t& near = pixels[size_t(nearY) * size_t(width) + size_t(nearX)];
                    if (near >= STEP) near -= STEP;
                }
        }
}

BitmapBounds CBitmap32::GetOpaqueBounds() const {
    if (!IsValid()) return {};
    int left = width - 1, top = height - 1, right = 0, bottom = 0;
    for (int y = 0; y < height; ++y) {
        const uint32_t* row = &pixels[size_t(y) * size_t(width)];
        const int first = int(std::find_if_not(row, row + width, IsTransparent) - row);
        if (first == width) continue;
        int last = width - 1;
        while (last > right && IsTransparent(row[last]))
            --last;
        left = std::min(left, first);
        top = std::min(top, y);
        right = last;
        bottom = y;
    }
    return {float(left), float(top), float(right), float(bottom)};
}

void CBitmap32::SetAlphaFrom(const CBitmap32& other) {
    for (int y = 0; y < std::min(height, other.height); ++y)
        for (int x = 0; x < std::min(width, other.width); ++x) {
            uint32_t& pixel = pixels[size_t(y) * size_t(width) + size_t(x)];
            uint32_t source = other.pixels[size_t(y) * size_t(other.width) + size_t(x)];
            uint32_t brightness = ((source & 255) + (source >> 8 & 255) + (source >> 16 & 255)) / 3;
            pixel = std::min(pixel >> 24, brightness) << 24 | (pixel & COLOUR_MASK);
        }
}

void CBitmap32::Resize(int newWidth, int newHeight) {
    if (!IsValid() || newWidth < 1 || newHeight < 1 || (newWidth == width && newHeight == height)) return;
    std::vector<uint32_t> resized(size_t(newWidth) * size_t(newHeight));
    uint32_t* out = resized.data();
    for (int64_t y = 0; y < newHeight; ++y)
        for (int64_t x = 0; x < newWidth; ++x)
            *out++ = pixels[size_t(height * y / newHeight * width + width * x / newWidth)];
    pixels = std::move(resized);
    width = newWidth;
    height = newHeight;
}

std::unique_ptr<IBitmap> CBitmap32::ToTBitmap() const {
    if (!IsValid()) return nullptr;
    return BitmapLoader_Create(pixels.data(), width, height)->GetFrame(0);
}

// Pictures in memory. A TBitmap travels between those who make pixels and those who take them; a CBitmap32 is
// what a sprite keeps of each frame made while the game runs, with the treatments that loading asks for.
// Pixels are bytes red, green, blue, alpha, top row first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

enum TBitmapFormat : int {
    BITMAP_1_BIT = 1,
    BITMAP_4_BITS,
    BITMAP_8_BITS,
    BITMAP_15_BITS,
    BITMAP_16_BITS,
    BITMAP_24_BITS,
    BITMAP_32_BITS,
};

class IBitmap {
  public:
    virtual ~IBitmap() = default;
    virtual void SetWidth(int width) = 0;
    virtual int GetWidth() const = 0;
    virtual void SetHeight(int height) = 0;
    virtual int GetHeight() const = 0;
    virtual void SetFormat(int format) = 0;
    virtual int GetFormat() const = 0;
    // The address of a row, and the distance to the next one. The first Lock makes the pixels, from then on
    // the size stays. Null when the row lies outside the picture.
    virtual uint8_t* Lock(int row, size_t* stride = nullptr) = 0;
    virtual void Unlock() = 0;
};

class TBitmap final : public IBitmap {
  public:
    void SetWidth(int width) override;
    int GetWidth() const override { return width; }
    void SetHeight(int height) override;
    int GetHeight() const override { return height; }
    void SetFormat(int format) override;
    int GetFormat() const override { return format; }
    uint8_t* Lock(int row, size_t* stride = nullptr) override;
    void Unlock() override {}

  private:
    std::vector<uint8_t> pixels; // empty until the first Lock
    int format = BITMAP_32_BITS;
    int width = 0, height = 0;
};
std::unique_ptr<IBitmap> TBitmap_Create();

// A picture as a source of frames.
class IBitmapLoader {
  public:
    virtual ~IBitmapLoader() = default;
    virtual bool IsMultiFrame() const = 0;
    virtual int GetFrameCount() const = 0;
    virtual std::unique_ptr<IBitmap> GetFrame(int index) const = 0; // null when there is none
};
std::unique_ptr<IBitmapLoader> BitmapLoader_Create(const uint32_t* pixels, int width, int height);

struct BitmapBounds {
    float left = 0, top = 0, right = 0, bottom = 0;
};

class CBitmap32 {
  public:
    CBitmap32() = default;                             // invalid, without pixels
    CBitmap32(int width, int height, uint32_t colour); // opaque; at least 1 x 1

    // `removeBackground` makes the colour of the lower left pixel transparent, `smooth` then softens the
    // edges. A bitmap of another format than 24 or 32 bits, or none at all, gives an invalid picture.
    static CBitmap32 FromTBitmap(IBitmap* bitmap, bool removeBackground, bool smooth);    // all opaque
    static CBitmap32 FromTBitmapRaw(IBitmap* bitmap, bool removeBackground, bool smooth); // 32 bits only
    static CBitmap32 Load(IBitmap* bitmap, bool removeBackground, bool smooth, bool keepAlpha);
    // Invalid unless the rectangle lies inside the source.
    static CBitmap32 Part(const CBitmap32& source, int x, int y, int width, int height);

    bool IsValid() const { return !pixels.empty(); }
    int GetWidth() const { return width; }
    int GetHeight() const { return height; }
    std::span<uint32_t> GetData() { return pixels; }
    std::span<const uint32_t> GetData() const { return pixels; }

    // The outermost pixels that are not fully transparent. Without any, left and top lie beyond right and
    // bottom.
    BitmapBounds GetOpaqueBounds() const;
    void SetAlphaFrom(const CBitmap32& other); // its brightness; never makes a pixel more opaque
    void Resize(int newWidth, int newHeight);
    std::unique_ptr<IBitmap> ToTBitmap() const; // null for an invalid one

  private:
    void RemoveBackground(bool smooth);

    int width = 0, height = 0;
    std::vector<uint32_t> pixels;
};

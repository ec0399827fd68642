// Animated GIF files that loop for ever, put together in memory. Each frame is packed as it is added, so a
// long recording takes no more room than its file.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "graphics/images/image_files.h"

struct GifFileType;

class GifWriter {
  public:
    static constexpr int FIXED_PALETTE = 0; // as a sampling factor: no colours are learnt

    // Null for a size that a GIF cannot have. The colour is 0xBBGGRR.
    static std::unique_ptr<GifWriter> Open(int width, int height, uint32_t background);
    ~GifWriter();
    GifWriter(const GifWriter&) = delete;
    GifWriter& operator=(const GifWriter&) = delete;

    size_t PixelCount() const { return size_t(width) * size_t(height); }
    // The frame's upper left corner lies at (x, y) of the picture; the delay is in hundredths of a second.
    // Learning colours takes NeuQuant::FEWEST_PIXELS.
    bool AddFrame(const ImagePixels& picture, int x, int y, int delay, int samplingFactor);
    std::vector<uint8_t> Finish(); // the file, empty on failure; nothing can be added afterwards

  private:
    GifWriter(int width, int height, uint32_t background)
        : width(width), height(height), background(background) {}
    static int Append(GifFileType* encoder, const uint8_t* bytes, int count) noexcept;
    std::vector<uint32_t> Cut(const ImagePixels& picture, int x, int y, uint32_t outside) const;
    bool WriteExtensions(int delay);

    const int width, height;
    const uint32_t background;
    GifFileType* encoder = nullptr;
    std::vector<uint8_t> file;
    bool failed = false; // the file lacks some of its bytes
};

// Those that game code has open, by number.
int Gif_Add(std::unique_ptr<GifWriter> gif);
GifWriter* Gif_Get(int id);                  // null when there is none
std::unique_ptr<GifWriter> Gif_Take(int id); // the same
void Gif_FreeAll();

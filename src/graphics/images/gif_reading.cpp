// GIF files through giflib: the first picture, laid onto the file's screen.
#include <gif_lib.h>

#include <cstring>
#include <span>
#include <vector>

#include "core/consoles.h"
#include "graphics/images/image_files.h"
#include "graphics/images/image_sizes.h"

namespace {

struct GifData {
    const uint8_t* bytes;
    size_t length;
};

int ReadBytes(GifFileType* gif, GifByteType* out, int count) {
    auto data = static_cast<GifData*>(gif->UserData);
    if (count < 0 || size_t(count) > data->length) return 0;
    std::memcpy(out, data->bytes, size_t(count));
    data->bytes += count;
    data->length -= size_t(count);
    return count;
}

// What follows the first picture is read as well, but only to see that the file is whole.
class GifReader {
  public:
    GifReader(const void* data, size_t length)
        : data{static_cast<const uint8_t*>(data), length}, length(length) {
        gif = DGifOpen(&this->data, ReadBytes, nullptr);
    }
    ~GifReader() {
        if (gif) DGifCloseFile(gif, nullptr);
    }
    GifReader(const GifReader&) = delete;
    GifReader& operator=(const GifReader&) = delete;

    bool Read(ImagePixels& image) {
        if (!gif) return false;
        GifRecordType record;
        do {
            if (DGifGetRecordType(gif, &record) == GIF_ERROR) return false;
            if (record == EXTENSION_RECORD_TYPE && !ReadExtension()) return false;
            if (record == IMAGE_DESC_RECORD_TYPE && !(image ? SkipPicture() : ReadPicture(image)))
                return false;
        } while (record != TERMINATE_RECORD_TYPE);
        return bool(image);
    }

  private:
    bool ReadExtension() {
        int code;
        GifByteType* block; // its length comes first
        if (DGifGetExtension(gif, &code, &block) == GIF_ERROR) return false;
        if (code == GRAPHICS_EXT_FUNC_CODE && block && block[0] == 4)
            transparentIndex = block[1] & 1 ? block[4] : -1;
        while (block)
            if (DGifGetExtensionNext(gif, &block) == GIF_ERROR) return false;
        return true;
    }

    bool ReadPicture(ImagePixels& image) {
        if (DGifGetImageDesc(gif) == GIF_ERROR) return false;
        const GifImageDesc& part = gif->Image;
        if (part.Width < 1 || !Image_IsPlausible(gif->SWidth, gif->SHeight, length)) return false;
        image.width = gif->SWidth;
        image.height = gif->SHeight;
        image.pixels = std::make_unique<uint32_t[]>(size_t(image.width) * size_t(image.height));
        std::vector<GifPixelType> row(size_t(part.Width));
        // An interlaced picture comes in four passes.
        struct Pass {
            int first, step;
        };
        static constexpr Pass PLAIN[] = {{0, 1}}, INTERLACED[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
        for (Pass pass : part.Interlace ? std::span<const Pass>(INTERLACED) : std::span<const Pass>(PLAIN))
            for (int y = pass.first; y < part.Height; y += pass.step) {
                if (DGifGetLine(gif, row.data(), part.Width) == GIF_ERROR) return false;
                PutRow(image, part.Left, part.Top + y, row);
            }
        return true;
    }

    void PutRow(ImagePixels& image, int left, int y, const std::vector<GifPixelType>& row) const {
        const ColorMapObject* colours = gif->Image.ColorMap ? gif->Image.ColorMap : gif->SColorMap;
        if (!colours || y >= image.height) return;
        uint32_t* out = &image.pixels[size_t(y) * size_t(image.width)];
        for (size_t x = 0; x < row.size() && left + int(x) < image.width; ++x) {
            if (row[x] >= colours->ColorCount) continue;
            const GifColorType& colour = colours->Colors[row[x]];
            uint32_t alpha = row[x] == transparentIndex ? 0 : 255;
            out[size_t(left) + x] =
                alpha << 24 | uint32_t(colour.Blue) << 16 | uint32_t(colour.Green) << 8 | colour.Red;
        }
    }

    bool SkipPicture() {
        int codeSize;
        GifByteType* block;
        if (DGifGetImageDesc(gif) == GIF_ERROR || DGifGetCode(gif, &codeSize, &block) == GIF_ERROR)
            return false;
        while (block)
            if (DGifGetCodeNext(gif, &block) == GIF_ERROR) return false;
        return true;
    }

    GifData data;
    size_t length;
    GifFileType* gif = nullptr;
    int transparentIndex = -1;
};

} // namespace

ImagePixels ReadGIF(const void* data, size_t length) {
    ImagePixels image;
    if (GifReader(data, length).Read(image)) return image;
    OutputConsole.Output("ReadGIF :: a GIF error occured\n");
    return {};
}

#include "packer/picture.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <csetjmp>
#include <cstring>
#include <filesystem>
#include <png.h>

#include "graphics/images/image_sizes.h"
#include "packer/data_writer.h"

namespace packer {

namespace {

uint32_t ColourOf(char letter) {
    constexpr uint32_t OPAQUE = 0xFF000000, HALF = 0x80000000;
    constexpr std::string_view LETTERS = "rgbcmyow";
    constexpr uint32_t COLOURS[] = {0x0000FF, 0x00FF00, 0xFF0000, 0xFFFF00,
                                    0xFF00FF, 0x00FFFF, 0x0080FF, 0xFFFFFF};
    if (letter == '.') return 0;
    if (letter == '#') return 0xFFFFFFFF;
    if (letter >= '0' && letter <= '9') return OPAQUE | 0x010101u * ((letter - '0') * 255 / 9);
    const size_t number = LETTERS.find(static_cast<char>(std::tolower(letter)));
    if (number == LETTERS.npos) throw PackError(std::string("No colour has the letter '") + letter + "'");
    return COLOURS[number] | (std::isupper(letter) ? HALF : OPAQUE);
}

// libpng's own record of a picture, which must be released whatever happens.
struct PngImage : png_image {
    PngImage() : png_image{} { version = PNG_IMAGE_VERSION; }
    ~PngImage() { png_image_free(this); }
};

// libpng's errors leave by longjmp, which skips destructors: whatever needs one lives here, outside of the
// functions that are jumped over.
struct PngFile {
    std::FILE* file;
    png_structp png = nullptr;
    png_infop info = nullptr;
    std::string fault;
    Picture picture;
    std::vector<png_bytep> rows;

    explicit PngFile(const std::string& path) : file(std::fopen(path.c_str(), "rb")) {
        if (!file) {
            fault = std::strerror(errno);
            return;
        }
        png = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, TakeFault, [](png_structp, auto) {});
        info = png_create_info_struct(png);
    }
    ~PngFile() {
        png_destroy_read_struct(&png, &info, nullptr);
        if (file) std::fclose(file);
    }
    PngFile(const PngFile&) = delete;
    PngFile& operator=(const PngFile&) = delete;

  private:
    static void TakeFault(png_structp png, png_const_charp fault) {
        static_cast<PngFile*>(png_get_error_ptr(png))->fault = fault;
        png_longjmp(png, 1);
    }
};

// Colours are taken as they stand, whatever the file says of its gamma: so does the engine with the pictures
// that a game adds.
bool ReadHeader(PngFile& from) {
    if (setjmp(png_jmpbuf(from.png))) return false;
    png_init_io(from.png, from.file);
    png_set_keep_unknown_chunks(from.png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1); // nothing but the picture
    png_read_info(from.png, from.info);
    png_set_scale_16(from.png);
    png_set_expand(from.png);
    png_set_gray_to_rgb(from.png);
    png_set_add_alpha(from.png, 255, PNG_FILLER_AFTER);
    png_read_update_info(from.png, from.info);
    return true;
}

bool ReadRows(PngFile& from) {
    if (setjmp(png_jmpbuf(from.png))) return false;
    png_read_image(from.png, from.rows.data());
    return true;
}

} // namespace

Picture Picture::Part(int left, int top, int partWidth, int partHeight) const {
    Picture part(partWidth, partHeight);
    for (int y = 0; y < partHeight; ++y)
        std::copy_n(&pixels[size_t(top + y) * width + left], partWidth, &part.pixels[size_t(y) * partWidth]);
    return part;
}

Picture DrawPicture(std::initializer_list<std::string_view> rows) {
    size_t width = 0;
    for (std::string_view row : rows)
        width = std::max(width, row.size());
    Picture picture(static_cast<int>(width), static_cast<int>(rows.size()));
    int y = 0;
    for (std::string_view row : rows) {
        for (size_t x = 0; x < row.size(); ++x)
            picture.At(static_cast<int>(x), y) = ColourOf(row[x]);
        ++y;
    }
    return picture;
}

Picture ReadPicture(const std::string& path) {
    PngFile from(path);
    const auto fail = [&] { throw PackError("Cannot read the picture " + path + ": " + from.fault); };
    if (!from.info || !ReadHeader(from)) fail();
    const uint32_t width = png_get_image_width(from.png, from.info);
    const uint32_t height = png_get_image_height(from.png, from.info);
    if (!Image_IsPlausible(width, height, std::filesystem::file_size(path))) {
        from.fault = "it cannot be as large as it says";
        fail();
    }
    from.picture = Picture(static_cast<int>(width), static_cast<int>(height));
    for (uint32_t y = 0; y < height; ++y)
        from.rows.push_back(reinterpret_cast<png_bytep>(&from.picture.At(0, static_cast<int>(y))));
    if (!ReadRows(from)) fail();
    return std::move(from.picture);
}

namespace {

// Smooth drawing needs the black beside such colours.
bool IsMultipliedByAlpha(const Picture& picture) {
    bool anyHalf = false;
    for (const uint32_t pixel : picture.pixels) {
        const uint32_t alpha = pixel >> 24;
        if (std::max({pixel & 255, pixel >> 8 & 255, pixel >> 16 & 255}) > alpha) return false;
        anyHalf |= alpha > 0 && alpha < 255 && pixel << 8 != 0;
    }
    return anyHalf;
}

} // namespace

void FillClearEdges(Picture& picture, int partWidth, int partHeight) {
    if (IsMultipliedByAlpha(picture)) return;
    std::vector<uint32_t> alphas(picture.width); // of this row and the ones beside it: mostly there are none
    for (int y = 0; y < picture.height; ++y) {
        const int top = y % partHeight == 0 ? y : y - 1;
        const int bottom = (y + 1) % partHeight == 0 ? y : std::min(y + 1, picture.height - 1);
        for (int x = 0; x < picture.width; ++x)
            alphas[x] = (picture.At(x, top) | picture.At(x, y) | picture.At(x, bottom)) >> 24;
        for (int x = 0; x < picture.width; ++x) {
            if (picture.At(x, y) >> 24 != 0) continue;
            const int left = x % partWidth == 0 ? x : x - 1;
            const int right = (x + 1) % partWidth == 0 ? x : std::min(x + 1, picture.width - 1);
            if ((alphas[left] | alphas[x] | alphas[right]) == 0) continue;
            uint32_t red = 0, green = 0, blue = 0, count = 0;
            for (int row = top; row <= bottom; ++row)
                for (int column = left; column <= right; ++column) {
                    const uint32_t pixel = picture.At(column, row);
                    if (pixel >> 24 == 0) continue;
                    red += pixel & 255;
                    green += pixel >> 8 & 255;
                    blue += pixel >> 16 & 255;
                    ++count;
                }
            picture.At(x, y) = red / count | green / count << 8 | blue / count << 16;
        }
    }
}

std::vector<uint8_t> EncodePng(const Picture& picture) {
    PngImage image;
    image.width = picture.width;
    image.height = picture.height;
    image.format = PNG_FORMAT_RGBA;
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::vector<uint8_t> file(size);
    if (!png_image_write_to_memory(&image, file.data(), &size, 0, picture.pixels.data(), 0, nullptr))
        throw PackError(std::string("Cannot write a picture: ") + image.message);
    file.resize(size);
    return file;
}

PictureBounds VisibleBounds(const Picture& picture, int alphaTolerance) {
    PictureBounds bounds{picture.width, picture.height, -1, -1};
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x)
            if (picture.Alpha(x, y) > alphaTolerance) {
                bounds.left = std::min(bounds.left, x);
                bounds.top = std::min(bounds.top, y);
                bounds.right = std::max(bounds.right, x);
                bounds.bottom = y;
            }
    return bounds;
}

} // namespace packer

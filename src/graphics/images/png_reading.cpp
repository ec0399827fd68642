// PNG files through libpng. Its errors leave by longjmp, which skips destructors: whatever needs one lives in
// PngReader, outside of the functions that are jumped over.
#include <png.h>

#include <csetjmp>
#include <cstring>
#include <vector>

#include "core/consoles.h"
#include "graphics/images/image_files.h"
#include "graphics/images/image_sizes.h"
#include "graphics/textures/textures.h"

namespace {

constexpr size_t SIGNATURE_LENGTH = 8;

struct PngReader {
    png_structp png = nullptr;
    png_infop info = nullptr;
    const uint8_t* data;
    size_t length;
    size_t position = SIGNATURE_LENGTH;
    ImagePixels image;
    std::vector<png_bytep> rows;

    PngReader(const void* data, size_t length) : data(static_cast<const uint8_t*>(data)), length(length) {}
    ~PngReader() { png_destroy_read_struct(&png, &info, nullptr); }
    PngReader(const PngReader&) = delete;
    PngReader& operator=(const PngReader&) = delete;
};

void ReportError(png_structp png, png_const_charp reason) {
    OutputConsole.Output("libpng error: %s\n", reason);
    png_longjmp(png, 1);
}
void IgnoreWarning(png_structp, png_const_charp) {}

void PngMemoryRead(png_structp png, png_bytep out, size_t count) {
    auto reader = static_cast<PngReader*>(png_get_io_ptr(png));
    if (count > reader->length - reader->position) png_error(png, "the file ends too early");
    std::memcpy(out, reader->data + reader->position, count);
    reader->position += count;
}

// Whatever the file holds becomes four bytes a pixel. The colour that it names as transparent has no alpha.
void SetTransforms(png_structp png) {
    png_set_scale_16(png);
    png_set_expand(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
}

bool Open(PngReader& reader) {
    if (reader.length < SIGNATURE_LENGTH || png_sig_cmp(reader.data, 0, SIGNATURE_LENGTH) != 0) {
        OutputConsole.Output("Not a PNG\n");
        return false;
    }
    reader.png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, ReportError, IgnoreWarning);
    if (reader.png) reader.info = png_create_info_struct(reader.png);
    return reader.info;
}

bool ReadPNG_Header(PngReader& reader) {
    if (!Open(reader)) return false;
    if (setjmp(png_jmpbuf(reader.png))) return false;
    png_set_read_fn(reader.png, &reader, PngMemoryRead);
    png_set_sig_bytes(reader.png, SIGNATURE_LENGTH);
    // Only what makes the picture: a small file can have gigabytes of texts and colour profiles.
    png_set_keep_unknown_chunks(reader.png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_read_info(reader.png, reader.info);
    SetTransforms(reader.png);
    png_read_update_info(reader.png, reader.info);
    reader.image.width = int(png_get_image_width(reader.png, reader.info));
    reader.image.height = int(png_get_image_height(reader.png, reader.info));
    return Image_IsPlausible(reader.image.width, reader.image.height, reader.length);
}

bool ReadRows(PngReader& reader) {
    if (setjmp(png_jmpbuf(reader.png))) return false;
    png_read_image(reader.png, reader.rows.data());
    return true;
}

bool ReadPNG(PngReader& reader) {
    if (!ReadPNG_Header(reader)) return false;
    size_t width = size_t(reader.image.width), height = size_t(reader.image.height);
    reader.image.pixels = std::make_unique_for_overwrite<uint32_t[]>(width * height);
    for (size_t y = 0; y < height; ++y)
        reader.rows.push_back(reinterpret_cast<png_bytep>(&reader.image.pixels[y * width]));
    return ReadRows(reader);
}

bool Report(bool success) {
    if (!success) OutputConsole.Output("ReadPNG :: a PNG error occured\n");
    return success;
}

void ShrinkByGlobalScale(ImagePixels& image) {
    for (int scale = TextureGlobalScale; scale >= 2 && image.width >= 2 && image.height >= 2; scale /= 2) {
        uint32_t* pixels = image.pixels.get();
        Image_Resample(image.width / 2, image.height / 2, pixels, image.width, image.height, pixels);
        image.width /= 2;
        image.height /= 2;
    }
}

} // namespace

ImagePixels ReadImageToRGBA(const void* data, size_t length, bool mayShrink) {
    PngReader reader(data, length);
    if (!Report(ReadPNG(reader))) return {};
    if (mayShrink) ShrinkByGlobalScale(reader.image);
    return std::move(reader.image);
}

bool ReadPNG_GetSize(const void* data, size_t length, int& width, int& height) {
    PngReader reader(data, length);
    bool success = Report(ReadPNG_Header(reader));
    width = success ? reader.image.width : -1;
    height = success ? reader.image.height : -1;
    return success;
}

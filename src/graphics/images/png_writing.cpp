// PNG files are put together in memory, so that a failure leaves no half file behind. libpng's errors leave
// by longjmp, which skips destructors: whatever needs one lives in PngWriter, outside of what is jumped over.
#include <png.h>

#include <csetjmp>
#include <new>
#include <vector>

#include "core/consoles.h"
#include "files/load_save.h"
#include "graphics/images/image_files.h"
#include "graphics/images/image_sizes.h"

namespace {

void LeaveOnError(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void IgnoreWarning(png_structp, png_const_charp) {}

struct PngWriter {
    png_structp png = nullptr;
    png_infop info = nullptr;
    std::vector<uint8_t> file;
    std::vector<png_bytep> rows;
    const char* stage = ""; // for the message

    PngWriter() = default;
    ~PngWriter() { png_destroy_write_struct(&png, &info); }
    PngWriter(const PngWriter&) = delete;
    PngWriter& operator=(const PngWriter&) = delete;
};

// No exception may run through libpng.
bool Append(std::vector<uint8_t>& file, const uint8_t* bytes, size_t count) noexcept {
    try {
        file.insert(file.end(), bytes, bytes + count);
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

void WriteBytes(png_structp png, png_bytep bytes, size_t count) {
    auto writer = static_cast<PngWriter*>(png_get_io_ptr(png));
    if (!Append(writer->file, bytes, count)) png_error(png, "out of memory");
}
void FlushNothing(png_structp) {}

bool Encode(PngWriter& writer, int width, int height) {
    png_structp png = writer.png;
    if (setjmp(png_jmpbuf(png))) {
        OutputConsole.Output("%s", writer.stage);
        return false;
    }
    writer.stage = "[write_png_file] Error during init_io\n";
    png_set_write_fn(png, &writer, WriteBytes, FlushNothing);
    writer.stage = "[write_png_file] Error during writing header\n";
    png_set_IHDR(png, writer.info, png_uint_32(width), png_uint_32(height), 8, PNG_COLOR_TYPE_RGBA,
                 PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, writer.info);
    writer.stage = "[write_png_file] Error during writing bytes\n";
    png_write_image(png, writer.rows.data());
    writer.stage = "[write_png_file] Error during end of write\n";
    png_write_end(png, nullptr);
    return true;
}

bool Create(PngWriter& writer) {
    writer.png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, LeaveOnError, IgnoreWarning);
    if (!writer.png) {
        OutputConsole.Output("[write_png_file] png_create_write_struct failed\n");
        return false;
    }
    writer.info = png_create_info_struct(writer.png);
    if (!writer.info) OutputConsole.Output("[write_png_file] png_create_info_struct failed\n");
    return writer.info;
}

} // namespace

std::vector<uint8_t> Image_EncodePNG(const uint32_t* pixels, int width, int height) {
    PngWriter writer;
    if (!pixels || !Image_IsSizeAllowed(width, height) || !Create(writer)) return {};
    for (int y = 0; y < height; ++y) // libpng does not change them
        writer.rows.push_back(
            reinterpret_cast<png_bytep>(const_cast<uint32_t*>(pixels + size_t(y) * size_t(width))));
    if (!Encode(writer, width, height)) return {};
    return std::move(writer.file);
}

bool write_png_file(const char* name, const uint32_t* pixels, int width, int height) {
    std::vector<uint8_t> file = Image_EncodePNG(pixels, width, height);
    if (!file.empty() && LoadSave_WriteQuickly(name, file.data(), file.size())) return true;
    OutputConsole.Output("[write_png_file] %s was not written\n", name);
    return false;
}

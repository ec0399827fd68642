// JPEG files through libjpeg. Its fatal errors leave by longjmp, which skips destructors: whatever needs one
// lives in JpegReader, outside of the functions that are jumped over.
#include <cstddef>
#include <cstdio> // libjpeg's header needs both

#include <jpeglib.h>

#include <jerror.h>

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <vector>

#include "core/consoles.h"
#include "graphics/images/image_files.h"
#include "graphics/images/image_sizes.h"

namespace {

struct JpegReader {
    jpeg_decompress_struct jpeg{};
    jpeg_error_mgr errors{};
    jpeg_progress_mgr progress{};
    std::jmp_buf leave;
    char message[JMSG_LENGTH_MAX] = ""; // of the fatal error, or of damage to the picture
    ImagePixels image;
    std::vector<uint8_t> row;

    JpegReader() = default;
    ~JpegReader() { jpeg_destroy_decompress(&jpeg); }
    JpegReader(const JpegReader&) = delete;
    JpegReader& operator=(const JpegReader&) = delete;
};

JpegReader& ReaderOf(j_common_ptr jpeg) { return *static_cast<JpegReader*>(jpeg->client_data); }

void LeaveOnError(j_common_ptr jpeg) {
    JpegReader& reader = ReaderOf(jpeg);
    reader.errors.format_message(jpeg, reader.message);
    std::longjmp(reader.leave, 1);
}

// The library fills what is missing with grey and goes on. Half a picture is none. A file may lack its last
// marker, but where the picture gets finer from pass to pass, nothing else tells that passes are missing.
bool IsDamage(const JpegReader& reader) {
    switch (reader.errors.msg_code) {
    case JWRN_HIT_MARKER:
    case JWRN_HUFF_BAD_CODE:
    case JWRN_ARITH_BAD_CODE:
    case JWRN_MUST_RESYNC:
        return true;
    case JWRN_JPEG_EOF:
        return reader.jpeg.progressive_mode;
    default:
        return false;
    }
}

void NoteDamage(j_common_ptr jpeg, int level) {
    JpegReader& reader = ReaderOf(jpeg);
    if (level < 0 && IsDamage(reader)) reader.errors.format_message(jpeg, reader.message);
}

// Pictures get finer in some ten passes. A small file can have thousands, and each is as much work as the
// picture is large.
void LeaveAfterManyPasses(j_common_ptr jpeg) {
    constexpr int64_t MOST_PIXELS = int64_t(1) << 31; // of all passes together
    JpegReader& reader = ReaderOf(jpeg);
    const int64_t pixels = int64_t(reader.jpeg.image_width) * reader.jpeg.image_height;
    if (reader.jpeg.input_scan_number <= std::clamp<int64_t>(MOST_PIXELS / pixels, 32, 500)) return;
    std::strcpy(reader.message, "the file has too many passes for its picture");
    std::longjmp(reader.leave, 1);
}

bool ReadHead(JpegReader& reader, const uint8_t* data, size_t length) {
    jpeg_decompress_struct& jpeg = reader.jpeg;
    jpeg.err = jpeg_std_error(&reader.errors);
    jpeg.client_data = &reader;
    reader.errors.error_exit = LeaveOnError;
    reader.errors.emit_message = NoteDamage;
    if (setjmp(reader.leave)) return false;
    jpeg_create_decompress(&jpeg);
    reader.progress.progress_monitor = LeaveAfterManyPasses;
    jpeg.progress = &reader.progress;
    jpeg_mem_src(&jpeg, data, length); // ends the picture where the data end
    while (jpeg_read_header(&jpeg, FALSE) == JPEG_HEADER_TABLES_ONLY) {
    }
    if (!Image_IsPlausible(jpeg.image_width, jpeg.image_height, length)) {
        std::strcpy(reader.message, "the file is too short for its picture");
        return false;
    }
    jpeg_start_decompress(&jpeg);
    return true;
}

bool ReadRow(JpegReader& reader) {
    if (setjmp(reader.leave)) return false;
    JSAMPROW row = reader.row.data();
    return jpeg_read_scanlines(&reader.jpeg, &row, 1) == 1;
}

uint32_t PixelOf(const uint8_t* sample, int components) {
    switch (components) {
    case 1:
        return 0xFF000000 | sample[0] * 0x010101u;
    case 3:
        return 0xFF000000 | uint32_t(sample[2]) << 16 | uint32_t(sample[1]) << 8 | sample[0];
    case 4:
        return uint32_t(sample[3]) << 24 | uint32_t(sample[2]) << 16 | uint32_t(sample[1]) << 8 | sample[0];
    default:
        return 0;
    }
}

bool ReadPicture(JpegReader& reader, const uint8_t* data, size_t length) {
    if (!ReadHead(reader, data, length)) return false;
    size_t width = reader.jpeg.output_width, height = reader.jpeg.output_height;
    int components = reader.jpeg.output_components;
    reader.image.width = int(width);
    reader.image.height = int(height);
    reader.image.pixels = std::make_unique_for_overwrite<uint32_t[]>(width * height);
    reader.row.resize(width * size_t(components));
    uint32_t* out = reader.image.pixels.get();
    for (size_t y = 0; y < height; ++y) {
        if (!ReadRow(reader)) return false;
        for (size_t x = 0; x < width; ++x)
            *out++ = PixelOf(&reader.row[x * size_t(components)], components);
    }
    return !reader.message[0];
}

} // namespace

ImagePixels ReadJPEG(const void* data, size_t length) {
    JpegReader reader;
    if (ReadPicture(reader, static_cast<const uint8_t*>(data), length)) return std::move(reader.image);
    OutputConsole.Output("ReadJPEG :: %s\n", reader.message);
    return {};
}

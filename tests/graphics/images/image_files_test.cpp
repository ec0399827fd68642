// Pictures that come from outside: every form in which a data file or a game's folder can hold them, whole,
// cut and damaged.
#include "graphics/images/image_files.h"

#include <gif_lib.h>
#include <gmock/gmock.h>
#include <jpeglib.h>
#include <png.h>
#include <sys/resource.h>
#include <zlib.h>

#include <algorithm>
#include <fstream>
#include <random>

#include "graphics/images/image_blocks.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "packer/image_blocks.h"
#include "support/data_folder.h"
#include "support/drawing_test.h"

namespace {

using Bytes = std::vector<uint8_t>;

// A landscape with soft and hard edges; the sun is transparent where `alpha` is wanted.
packer::Picture Landscape(bool alpha) {
    packer::Picture picture(48, 32);
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 48; ++x) {
            uint32_t red = uint32_t(90 + 3 * y), green = uint32_t(140 + 2 * y), blue = 220;
            if (y > 20 - (x % 24 < 12 ? x % 12 : 11 - x % 12))
                red = 40, green = uint32_t(160 - 2 * y), blue = 50;
            uint32_t opacity = 255;
            if ((x - 36) * (x - 36) + (y - 7) * (y - 7) < 25)
                red = 255, green = 230, blue = 80, opacity = 140;
            picture.At(x, y) = (alpha ? opacity : 255) << 24 | blue << 16 | green << 8 | red;
        }
    return picture;
}

Bytes EncodeGif(const packer::Picture& picture) {
    // The fixed palette that games save with, and one more colour that is transparent.
    GifColorType palette[256];
    for (int i = 0; i < 256; ++i)
        palette[i] = {GifByteType((i >> 5) * 36), GifByteType((i >> 2 & 7) * 36), GifByteType((i & 3) * 85)};
    Bytes file;
    auto write = [](GifFileType* gif, const GifByteType* bytes, int count) {
        auto out = static_cast<Bytes*>(gif->UserData);
        out->insert(out->end(), bytes, bytes + count);
        return count;
    };
    GifFileType* gif = EGifOpen(&file, write, nullptr);
    ColorMapObject* colours = GifMakeMapObject(256, palette);
    EGifSetGifVersion(gif, true);
    EGifPutScreenDesc(gif, picture.width, picture.height, 8, 0, colours);
    const GifByteType transparency[] = {1, 0, 0, 255};
    EGifPutExtension(gif, GRAPHICS_EXT_FUNC_CODE, 4, transparency);
    EGifPutImageDesc(gif, 0, 0, picture.width, picture.height, false, nullptr);
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x) {
            uint32_t pixel = picture.At(x, y);
            int index = int((pixel & 255) / 36) << 5 | int((pixel >> 8 & 255) / 36) << 2 |
                        int((pixel >> 16 & 255) / 85);
            EGifPutPixel(gif, GifPixelType(pixel >> 24 == 255 ? std::min(index, 254) : 255));
        }
    EGifCloseFile(gif, nullptr);
    GifFreeMapObject(colours);
    return file;
}

Bytes EncodeJpeg(const packer::Picture& picture, bool progressive = false) {
    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* memory = nullptr;
    unsigned long length = 0;
    jpeg_mem_dest(&jpeg, &memory, &length);
    jpeg.image_width = JDIMENSION(picture.width);
    jpeg.image_height = JDIMENSION(picture.height);
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, 95, TRUE);
    if (progressive) jpeg_simple_progression(&jpeg);
    jpeg_start_compress(&jpeg, TRUE);
    Bytes row(size_t(picture.width) * 3);
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x)
            for (int channel = 0; channel < 3; ++channel)
                row[size_t(3 * x + channel)] = uint8_t(picture.At(x, y) >> 8 * channel);
        JSAMPROW rows[] = {row.data()};
        jpeg_write_scanlines(&jpeg, rows, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    Bytes file(memory, memory + length);
    free(memory);
    return file;
}

struct Format {
    const char* name;
    Bytes file;
    bool (*read)(const Bytes&, Picture&); // false when it was refused
};

bool Take(const ImagePixels& image, Picture& picture) {
    if (!image) return false;
    picture = Picture(image.width, image.height);
    std::copy_n(image.pixels.get(), picture.pixels.size(), picture.pixels.begin());
    return true;
}

bool ReadBlock(const Bytes& file, Picture& picture) {
    ImageBlockPixels block = ImageBlock_Decode(file.data(), uint32_t(file.size()), false);
    if (!block.pixels) return false;
    picture = Picture(block.width, block.height);
    std::memcpy(picture.pixels.data(), block.pixels, picture.pixels.size() * 4);
    return true;
}

bool ReadFile(const Bytes& file, Picture& picture) {
    return Take(ReadImage(file.data(), file.size()), picture);
}

std::vector<Format> Formats() {
    using packer::ImageFormat;
    auto block = [](ImageFormat format) { return packer::EncodeImageBlock(Landscape(true), format); };
    return {
        {"raw", block(ImageFormat::raw), ReadBlock},
        {"png", block(ImageFormat::png), ReadBlock},
        {"compact", block(ImageFormat::compact), ReadBlock},
        {"packed_compact", block(ImageFormat::packedCompact), ReadBlock},
        {"png_file", packer::EncodePng(Landscape(true)), ReadFile},
        {"gif", EncodeGif(Landscape(true)), ReadFile},
        {"jpeg", EncodeJpeg(Landscape(false)), ReadFile},
        {"jpeg_progressive", EncodeJpeg(Landscape(false), true), ReadFile},
    };
}

TEST(ImageFiles, EveryFormatGivesItsPicture) {
    // One above the other: the four forms of a data file and PNG hold the same, GIF and JPEG what they can.
    std::vector<Format> formats = Formats();
    Picture all(48, 32 * int(formats.size())), picture;
    for (size_t i = 0; i < formats.size(); ++i) {
        ASSERT_TRUE(formats[i].read(formats[i].file, picture)) << formats[i].name;
        ASSERT_EQ(picture.pixels.size(), 48u * 32) << formats[i].name;
        std::ranges::copy(picture.pixels, all.pixels.begin() + ptrdiff_t(i * picture.pixels.size()));
    }
    EXPECT_TRUE(MatchesStored(all, "formats"));
}

TEST(ImageFiles, CutFilesAreRefused) {
    for (const Format& format : Formats()) {
        Picture picture;
        // The last bytes of a PNG and a JPEG only say that it is over.
        size_t needed = format.file.size() * 9 / 10;
        for (size_t length = 0; length < needed; length += 1 + length / 16)
            EXPECT_FALSE(
                format.read(Bytes(format.file.begin(), format.file.begin() + ptrdiff_t(length)), picture))
                << format.name << " of " << length << " bytes";
    }
}

// Nothing may be read beyond the file, and no number in it may take more memory than it deserves: the
// sanitizers watch both.
TEST(ImageFiles, DamageDoesNoHarm) {
    std::mt19937 random(8);
    for (const Format& format : Formats())
        for (int i = 0; i < 1000; ++i) {
            // A block of its own, so that a step beyond its end is noticed.
            Bytes damaged = format.file;
            for (unsigned count = 1 + random() % 4; count > 0; --count)
                damaged[i % 2 ? random() % damaged.size() : random() % 64] = uint8_t(random());
            if (i % 8 == 0) damaged.resize(random() % damaged.size());
            damaged.shrink_to_fit();
            Picture picture;
            format.read(damaged, picture);
        }
}

TEST(ImageFiles, EveryKindOfPngBecomesFourBytesAPixel) {
    // Written by a foreign program; each shows black, middle and white where its kind has them.
    struct Case {
        const char* file;
        uint32_t first, middle, last;
    };
    const Case cases[] = {
        {"grey1", 0xFF000000, 0xFFFFFFFF, 0xFFFFFFFF},      {"grey4", 0xFF000000, 0xFF888888, 0xFFFFFFFF},
        {"grey16", 0xFF000000, 0xFF808080, 0xFFFFFFFF},     {"greyalpha", 0x00000000, 0x80808080, 0xFFFFFFFF},
        {"palette", 0x000000FF, 0xFF00FF00, 0xFFFF0000},    {"rgb16", 0xFF0000FF, 0xFF808080, 0xFFFFFFFF},
        {"interlaced", 0xFF0000FF, 0xFF00FF00, 0xFFFF0000}, {"rgbkey", 0xFF0000FF, 0x0000FF00, 0xFFFF0000},
        {"grey16key", 0xFF000000, 0x00808080, 0xFF808080}, // the key is as exact as the picture
    };
    for (const Case& one : cases) {
        std::ifstream in(Test_DataFolder() + "/png/" + one.file + ".png", std::ios::binary);
        Bytes file{std::istreambuf_iterator<char>(in), {}};
        ImagePixels image = ReadImageToRGBA(file.data(), file.size(), false);
        ASSERT_TRUE(image) << one.file;
        EXPECT_EQ(image.width, 3) << one.file;
        EXPECT_EQ(image.pixels[0], one.first) << one.file;
        EXPECT_EQ(image.pixels[1], one.middle) << one.file;
        EXPECT_EQ(image.pixels[2], one.last) << one.file;
    }
}

// One grey pixel, and texts that take 300 MB once they are unpacked.
Bytes EncodePngWithTexts() {
    const Bytes text(7'500'000, 'a');
    Bytes packed(3 + compressBound(text.size()));
    uLong length = packed.size() - 3;
    std::memcpy(packed.data(), "k\0\0", 3); // the text's name, and how it is packed
    compress(&packed[3], &length, text.data(), text.size());

    Bytes file;
    const auto write = [](png_structp png, png_bytep bytes, size_t count) {
        auto out = static_cast<Bytes*>(png_get_io_ptr(png));
        out->insert(out->end(), bytes, bytes + count);
    };
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_set_write_fn(png, &file, write, nullptr);
    png_set_IHDR(png, info, 1, 1, 8, PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE, 0, 0);
    png_write_info(png, info);
    for (int i = 0; i < 40; ++i)
        png_write_chunk(png, reinterpret_cast<png_const_bytep>("zTXt"), packed.data(), 3 + length);
    const png_byte row[] = {0x80};
    png_write_row(png, row);
    png_write_end(png, nullptr);
    png_destroy_write_struct(&png, &info);
    return file;
}

TEST(ImageFiles, TextsInAPngAreNotUnpacked) {
    const Bytes file = EncodePngWithTexts();
    const auto read = [&file] { // in a process of its own, which has not used more before
        const auto mostMemory = [] {
            rusage use;
            getrusage(RUSAGE_SELF, &use);
            return use.ru_maxrss; // in kilobytes
        };
        const long before = mostMemory();
        const ImagePixels image = ReadImage(file.data(), file.size());
        const bool isRight = image && image.pixels[0] == 0xFF808080;
        _exit(!isRight ? 1 : mostMemory() - before > 50'000 ? 2 : 0);
    };
    EXPECT_EXIT(read(), testing::ExitedWithCode(0), "");
}

// Sends the last pass of a progressive picture again, until there are so many.
Bytes EncodeJpegWithPasses(const packer::Picture& picture, int passes) {
    constexpr int USUAL_PASSES = 10;
    constexpr uint8_t START_OF_PASS[] = {0xFF, 0xDA};
    Bytes file = EncodeJpeg(picture, true);
    const Bytes last(std::ranges::find_end(file, START_OF_PASS).begin(), file.end() - 2);
    for (int pass = USUAL_PASSES; pass < passes; ++pass)
        file.insert(file.end() - 2, last.begin(), last.end());
    return file;
}

// The game goes on, as it does without a picture that is cut.
TEST(ImageFiles, AJpegHasOnlySoManyPasses) {
    const packer::Picture small(16, 16, 0xFF808080), large(4096, 2048, 0xFF808080);
    const auto isRead = [](const Bytes& file) { return bool(ReadImage(file.data(), file.size())); };
    EXPECT_TRUE(isRead(EncodeJpegWithPasses(small, 500)));
    EXPECT_FALSE(isRead(EncodeJpegWithPasses(small, 501)));
    EXPECT_FALSE(isRead(EncodeJpegWithPasses(large, 257)));
}

TEST(ImageFiles, WhatIsSavedComesBack) {
    packer::Picture picture = Landscape(true);
    Bytes file = Image_EncodePNG(picture.pixels.data(), picture.width, picture.height);
    Picture read;
    ASSERT_TRUE(ReadFile(file, read));
    EXPECT_EQ(read.pixels, picture.pixels);
    EXPECT_FALSE(write_png_file("nothing.png", nullptr, 5, 5)) << "a rectangle beside its surface";
}

TEST(ImageFiles, PngsAreHalvedByTheGlobalScale) {
    TextureGlobalScale = 4;
    packer::Picture picture(100, 50, 0xFF000000);
    for (int y = 0; y < 50; ++y)
        for (int x = 0; x < 100; x += 2)
            picture.At(x, y) = 0xFF0000FF;
    Bytes file = packer::EncodePng(picture), flat = packer::EncodePng(packer::Picture(3, 1));
    ImagePixels image = ReadImageToRGBA(file.data(), file.size(), true);
    EXPECT_EQ(image.width, 25);
    EXPECT_EQ(image.height, 12);
    EXPECT_EQ(image.pixels[30], 0xFF00007F);
    EXPECT_EQ(ReadImageToRGBA(file.data(), file.size(), false).width, 100);
    EXPECT_EQ(ReadImageToRGBA(flat.data(), flat.size(), true).width, 3) << "it is low enough already";
    TextureGlobalScale = 1;
}

TEST(ImageFiles, ASmallFirstGifPictureSitsAtItsPlace) {
    // A screen of 4 x 3 whose picture of 2 x 1 lies at 1, 1 and brings colours of its own.
    const Bytes file = {'G',  'I', 'F', '8', '9', 'a',  4, 0, 3, 0,    0x80, 0, 0,   9,
                        9,    9,   8,   8,   8,   0x2C, 1, 0, 1, 0,    2,    0, 1,   0,
                        0x80, 1,   2,   3,   4,   5,    6, 2, 2, 0x44, 0x0A, 0, 0x3B};
    ImagePixels image = ReadImage(file.data(), file.size());
    ASSERT_TRUE(image);
    std::vector<uint32_t> pixels(image.pixels.get(), image.pixels.get() + 12);
    EXPECT_THAT(pixels, testing::ElementsAre(0, 0, 0, 0, 0, 0xFF030201, 0xFF060504, 0, 0, 0, 0, 0));
}

TEST(ImageFiles, RefusalsAreTold) {
    testing::internal::CaptureStdout();
    Picture picture;
    EXPECT_FALSE(ReadFile({0x89, 'P', 'N', 'G'}, picture));
    EXPECT_FALSE(ReadFile({'G', 'I', 'F', '8'}, picture));
    EXPECT_FALSE(ReadFile({0xFF, 0xD8, 0xFF, 0xD9}, picture));
    EXPECT_FALSE(ReadBlock({'f', 'i', 'o', 'q', 4, 0, 4, 0, 0, 0, 0, 0, 0x40}, picture));
    EXPECT_EQ(Texture_Decode(Bytes(100, 'x').data(), 100, false, "text"), nullptr);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Not a PNG\nReadPNG :: a PNG error occured\nReadGIF :: a GIF error occured\n"
              "ReadJPEG :: Not a JPEG file: starts with 0xff 0xd9\nA compact picture is damaged\n");
}

} // namespace

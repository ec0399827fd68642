#include "packer/picture.h"

#include <cstdio>
#include <gmock/gmock.h>
#include <png.h>

#include "support/own_folder.h"

using testing::ElementsAreArray;

namespace {

struct Edge {
    const char* what;
    std::vector<uint32_t> before, after;
};

TEST(Picture, GivesEmptyPixelsTheColourBesideThem) {
    constexpr uint32_t WHITE = 0xFFFFFFFF, EMPTY_WHITE = 0xFFFFFF, BLACK = 0xFF000000;
    const Edge cases[] = {
        {"black", {WHITE, 0, 0, 0}, {WHITE, EMPTY_WHITE, 0, 0}},
        {"of several colours", {WHITE, 0x10, 0x2000, BLACK}, {WHITE, EMPTY_WHITE, 0, BLACK}},
        {"white", {BLACK, EMPTY_WHITE, EMPTY_WHITE}, {BLACK, 0, EMPTY_WHITE}},
        {"with colours multiplied by their alpha", {WHITE, 0x80404040, 0}, {WHITE, 0x80404040, 0}},
    };
    for (const Edge& edge : cases) {
        packer::Picture picture(int(edge.before.size()), 1);
        picture.pixels = edge.before;
        packer::FillClearEdges(picture);
        EXPECT_THAT(picture.pixels, ElementsAreArray(edge.after)) << edge.what;
    }
}

void WriteGreyPixel(const std::string& path, int bits, double gamma) {
    std::FILE* file = std::fopen(path.c_str(), "wb");
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file);
    png_set_IHDR(png, info, 1, 1, bits, PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE, 0, 0);
    if (gamma > 0) png_set_gAMA(png, info, gamma);
    png_write_info(png, info);
    const png_byte row[] = {160, 160};
    png_write_row(png, row);
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    std::fclose(file);
}

TEST(Picture, TakesColoursAsTheyStandInTheFile) {
    const OwnFolder own;
    const std::string path = own.path / "pixel.png";
    for (const auto& [bits, gamma] : {std::pair(16, 0.0), {16, 1.0}, {8, 1.0}}) {
        WriteGreyPixel(path, bits, gamma);
        EXPECT_EQ(packer::ReadPicture(path).At(0, 0), 0xFFA0A0A0) << bits << " bits, gamma " << gamma;
    }
}

} // namespace

#include "packer/image_blocks.h"

#include <bzlib.h>
#include <gmock/gmock.h>

using packer::EncodeImageBlock;
using packer::ImageFormat;
using packer::Picture;
using testing::ElementsAre;

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t BLACK = 0xFF000000;

Bytes CompactStream(const std::vector<uint32_t>& pixels) {
    Picture picture(static_cast<int>(pixels.size()), 1);
    picture.pixels = pixels;
    const Bytes block = EncodeImageBlock(picture, ImageFormat::compact);
    EXPECT_EQ(std::string(block.begin(), block.begin() + 4), "fioq");
    EXPECT_EQ(block[4] | block[5] << 8, picture.width);
    return Bytes(block.begin() + 12, block.end());
}

TEST(ImageBlocks, ChooseTheShortestCodeForEachPixel) {
    EXPECT_THAT(CompactStream({BLACK, BLACK, BLACK, BLACK}), ElementsAre(0x43)) << "a run";
    EXPECT_THAT(CompactStream(std::vector<uint32_t>(33, BLACK)), ElementsAre(0x60, 0)) << "a long run";
    EXPECT_THAT(CompactStream(std::vector<uint32_t>(8225, BLACK)), ElementsAre(0x7F, 0xFF, 0x40));
    EXPECT_THAT(CompactStream({0xFF010101}), ElementsAre(0x95)) << "a small step";
    EXPECT_THAT(CompactStream({0xFF00F8FF}), ElementsAre(0xDF, 0x80)) << "a larger one, around the end";
    EXPECT_THAT(CompactStream({0x0E0F0F0F}), ElementsAre(0xE7, 0xBD, 0xEF)) << "one with alpha";
    EXPECT_THAT(CompactStream({0x7F000000}), ElementsAre(0xF1, 0x7F)) << "alpha alone";
    EXPECT_THAT(CompactStream({0xFF010101, 0xFF808080, 0xFF010101}),
                ElementsAre(0x95, 0xFE, 0x80, 0x80, 0x80, 62))
        << "a pixel seen before";
}

TEST(ImageBlocks, CompressTheWholeCompactBlock) {
    Picture picture(64, 64, 0xFF336699);
    picture.At(3, 5) = 0x12345678;
    const Bytes packed = EncodeImageBlock(picture, ImageFormat::packedCompact);
    EXPECT_EQ(std::string(packed.begin(), packed.begin() + 4), "2zoq");
    unsigned size = packed[8] | packed[9] << 8 | packed[10] << 16 | packed[11] << 24;
    Bytes unpacked(size);
    ASSERT_EQ(BZ2_bzBuffToBuffDecompress(reinterpret_cast<char*>(unpacked.data()), &size,
                                         reinterpret_cast<char*>(const_cast<uint8_t*>(packed.data() + 12)),
                                         packed.size() - 12, 1, 0),
              BZ_OK);
    EXPECT_EQ(unpacked, EncodeImageBlock(picture, ImageFormat::compact));
}

} // namespace

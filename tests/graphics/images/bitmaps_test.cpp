#include "graphics/images/bitmaps.h"

#include <gmock/gmock.h>

#include "graphics/images/image_files.h"
#include "packer/picture.h"

using testing::ElementsAre;

namespace {

std::unique_ptr<IBitmap> BitmapOf(const packer::Picture& picture) {
    return BitmapLoader_Create(picture.pixels.data(), picture.width, picture.height)->GetFrame(0);
}

std::vector<int> Alphas(const CBitmap32& bitmap) {
    std::vector<int> alphas;
    for (uint32_t pixel : bitmap.GetData())
        alphas.push_back(int(pixel >> 24));
    return alphas;
}

TEST(Bitmaps, TheLowerLeftColourIsRemoved) {
    auto picture = packer::DrawPicture({
        "ggbb",
        "grrb",
        "gggg",
    });
    auto bitmap = BitmapOf(picture);
    CBitmap32 cut = CBitmap32::Load(bitmap.get(), true, false, false);
    EXPECT_THAT(Alphas(cut), ElementsAre(0, 0, 255, 255, 0, 255, 255, 255, 0, 0, 0, 0));
    // A filter that looks beyond the edge finds the colour it borders on; the scan looks left, right, up,
    // down.
    const uint32_t red = picture.At(1, 1) & 0xFFFFFF, blue = picture.At(2, 0) & 0xFFFFFF;
    EXPECT_EQ(cut.GetData()[1], blue);
    EXPECT_EQ(cut.GetData()[4], red);
    EXPECT_EQ(cut.GetData()[9], red);
    EXPECT_EQ(cut.GetData()[0], picture.At(0, 0) & 0xFFFFFF) << "nothing opaque beside it";

    CBitmap32 smooth = CBitmap32::Load(bitmap.get(), true, true, false);
    EXPECT_THAT(Alphas(smooth),
                ElementsAre(0, 0, 255 - 32, 255, 0, 255 - 6 * 32, 255 - 4 * 32, 255 - 2 * 32, 0, 0, 0, 0));
    EXPECT_THAT(Alphas(CBitmap32::Load(bitmap.get(), false, true, false)), testing::Each(255))
        << "smoothing belongs to the removal";
}

TEST(Bitmaps, KeepTheirAlphaOnlyWhenAsked) {
    auto picture = packer::DrawPicture({".R#"});
    auto bitmap = BitmapOf(picture);
    EXPECT_THAT(Alphas(CBitmap32::Load(bitmap.get(), false, false, true)),
                ElementsAre(0, picture.Alpha(1, 0), 255));
    EXPECT_THAT(Alphas(CBitmap32::Load(bitmap.get(), false, false, false)), testing::Each(255));
    EXPECT_FALSE(CBitmap32::Load(nullptr, true, true, true).IsValid());

    auto narrow = TBitmap_Create(); // three bytes a pixel
    narrow->SetFormat(BITMAP_24_BITS);
    narrow->SetWidth(3);
    narrow->SetHeight(2);
    size_t stride = 0;
    uint8_t* row = narrow->Lock(1, &stride);
    EXPECT_EQ(stride, 9);
    EXPECT_EQ(narrow->Lock(2), nullptr);
    row[3] = 1, row[4] = 2, row[5] = 3;
    EXPECT_EQ(CBitmap32::FromTBitmap(narrow.get(), false, false).GetData()[4], 0xFF030201);
    EXPECT_FALSE(CBitmap32::FromTBitmapRaw(narrow.get(), false, false).IsValid());
}

TEST(Bitmaps, AreCutMeasuredAndResized) {
    auto picture = packer::DrawPicture({
        "....",
        ".01.",
        "..2.",
    });
    CBitmap32 bitmap = CBitmap32::Load(BitmapOf(picture).get(), false, false, true);
    BitmapBounds bounds = bitmap.GetOpaqueBounds();
    EXPECT_THAT((std::array{bounds.left, bounds.top, bounds.right, bounds.bottom}), ElementsAre(1, 1, 2, 2));
    CBitmap32 part = CBitmap32::Part(bitmap, 1, 1, 2, 2);
    EXPECT_EQ(part.GetData()[0], picture.At(1, 1));
    EXPECT_EQ(part.GetData()[3], picture.At(2, 2));
    EXPECT_FALSE(CBitmap32::Part(bitmap, 1, 1, 4, 2).IsValid());
    EXPECT_FALSE(CBitmap32::Part(bitmap, 2147483647, 1, 2, 2).IsValid());

    CBitmap32 larger = part;
    larger.Resize(4, 3);
    EXPECT_EQ(larger.GetData()[1], picture.At(1, 1));
    EXPECT_EQ(larger.GetData()[2], picture.At(2, 1));
    EXPECT_EQ(larger.GetData()[11], picture.At(2, 2));
    EXPECT_EQ(BitmapOf(picture)->GetWidth(), 4);
    EXPECT_EQ(larger.ToTBitmap()->GetHeight(), 3);

    const auto narrowing = packer::DrawPicture({"...1.", ".....", "1....", "....."});
    bounds = CBitmap32::Load(BitmapOf(narrowing).get(), false, false, true).GetOpaqueBounds();
    EXPECT_THAT((std::array{bounds.left, bounds.top, bounds.right, bounds.bottom}), ElementsAre(0, 0, 3, 2));
    bounds = CBitmap32::Load(BitmapOf(packer::Picture(10, 8)).get(), false, false, true).GetOpaqueBounds();
    EXPECT_THAT((std::array{bounds.left, bounds.top, bounds.right, bounds.bottom}), ElementsAre(9, 7, 0, 0));
    EXPECT_EQ(CBitmap32().GetOpaqueBounds().left, 0);
    EXPECT_EQ(CBitmap32(0, -3, 0x0000FF).GetData()[0], 0xFF0000FF);
}

TEST(Bitmaps, TakeTheirAlphaFromABrightness) {
    CBitmap32 bitmap = CBitmap32::Load(BitmapOf(packer::DrawPicture({"r.r"})).get(), false, false, true);
    bitmap.SetAlphaFrom(CBitmap32::Load(BitmapOf(packer::DrawPicture({"5#"})).get(), false, false, true));
    int grey = int(packer::DrawPicture({"5"}).At(0, 0) & 255);
    EXPECT_THAT(Alphas(bitmap), ElementsAre(grey, 0, 255));
}

} // namespace

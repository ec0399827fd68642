#include <gif_lib.h>

#include "data/buffers/buffer_table.h"
#include "graphics/images/neuquant.h"
#include "graphics/view/view.h"
#include "support/own_folder.h"
#include "support/pictured_game.h"
#include "support/shader_listings.h"

namespace {

class ImageSaving : public testing::Test {
  protected:
    static packer::GameBuilder LittleGame() {
        packer::GameBuilder game;
        game.sprites = {{.name = "spr_picture", .frames = {ColourfulPicture()}}};
        game.rooms = {{.name = "room",
                       .width = 64,
                       .height = 48,
                       .layers = {{.name = "Things", .sprites = {{"spr_picture", 8, 4}}}}}};
        return game;
    }
    void SetUp() override { game.Frames(2); }
    // Empty when there is no such file.
    std::string Saved(const char* name) const {
        for (const auto& entry : std::filesystem::recursive_directory_iterator(own.path))
            if (entry.path().filename() == name) return entry.path();
        return "";
    }

    OwnFolder own;
    PicturedGame game{LittleGame()};
};

TEST_F(ImageSaving, ScreensAreOpaqueAndCutToTheWindow) {
    Start_Frame();
    Call("draw_clear_alpha", {0x0000FF, 0.25});
    Call("screen_save", {"whole.png"});
    Call("screen_save_part", {"part.png", -10, -10, 30, 100});
    Call("screen_save_part", {"beyond.png", 64, 0, 10, 10});
    End_Frame(false);
    Picture whole, part;
    ASSERT_TRUE(Picture_Load(Saved("whole.png"), whole) && Picture_Load(Saved("part.png"), part));
    EXPECT_EQ(whole.pixels, std::vector<uint32_t>(64 * 48, 0xFF0000FF));
    EXPECT_EQ(std::pair(part.width, part.height), std::pair(20, 48));
    EXPECT_EQ(Saved("beyond.png"), "");
}

TEST_F(ImageSaving, AnimationsHoldTheirFrames) {
    const int surface = ApplicationSurface.surface;
    const Picture shown = game.PictureOf(surface);
    Check({
        {"gif_open", {64}, "error: gif_open: must specify dimensions for gif"},
        {"gif_open", {0, 10}, "-1"},
        {"gif_open", {70000, 1}, "-1"},
        {"gif_open", {64, 48, 0xFFFFFF}, "0"},
        {"gif_open", {20, 25}, "1"},
        {"gif_add_surface", {1, surface, 1}, "error: Gif too small"},
        {"gif_add_surface", {0, 999, 1}, "-1"},
        {"gif_add_surface", {0, surface, 300, 0, 0, 3}, "0"},
        {"gif_add_surface", {0, surface, 2, 0, 0, 1}, "0"},
        {"gif_add_surface", {0, surface, 2, 8, -2, 0}, "0"},
        {"gif_save", {0, "film.gif"}, "0"},
        {"gif_save", {0, "film.gif"}, "-1"},
        {"gif_open", {1, 1}, "0"},
        {"gif_save", {0, "/no/such/place.gif"}, "-1"},
    });
    const IBuffer* small = Buffer_Get(int(Call("gif_save_buffer", {1}).real));
    EXPECT_EQ(std::string(small->data, small->data + 6), "GIF89a");
    EXPECT_EQ(small->data[small->size - 1], ';');

    int error = 0;
    GifFileType* film = DGifOpenFileName(Saved("film.gif").c_str(), &error);
    ASSERT_TRUE(film && DGifSlurp(film));
    ASSERT_EQ(film->ImageCount, 3);
    EXPECT_EQ(film->SBackGroundColor, 255);
    auto colourAt = [&](int frame, int x, int y) {
        const SavedImage& image = film->SavedImages[frame];
        const GifColorType colour = image.ImageDesc.ColorMap->Colors[image.RasterBits[y * 64 + x]];
        return 0xFF000000 | colour.Blue << 16 | colour.Green << 8 | colour.Red;
    };
    int distance = 0;
    for (int i = 0; i < 64 * 48; ++i)
        distance += Pixel_Distance(colourAt(0, i % 64, i / 64), shown.pixels[size_t(i)]);
    EXPECT_LT(distance, 64 * 48 * 4);
    EXPECT_EQ(colourAt(1, 0, 0), 0xFF000000);
    EXPECT_EQ(colourAt(2, 0, 0), 0xFFDFEFEF);  // outside the surface
    EXPECT_EQ(colourAt(2, 31, 6), 0xFF5F0FEF); // the sprite's upper right corner

    const SavedImage& first = film->SavedImages[0];
    ASSERT_EQ(first.ExtensionBlockCount, 3);
    EXPECT_EQ(std::string(first.ExtensionBlocks[0].Bytes, first.ExtensionBlocks[0].Bytes + 11),
              "NETSCAPE2.0");
    EXPECT_EQ(std::vector(first.ExtensionBlocks[2].Bytes, first.ExtensionBlocks[2].Bytes + 4),
              (std::vector<uint8_t>{0, 44, 1, 255}));
    EXPECT_EQ(film->SavedImages[2].ExtensionBlockCount, 3);
    DGifCloseFile(film, &error);
}

// The sums come from a second program. 998 pixels need another step, and few samples a decay after each.
TEST(Quantiser, LearnsTheSameColoursEverywhere) {
    const struct {
        uint32_t pixels, samplingFactor;
        uint64_t colourSum, indexSum;
    } cases[] = {
        {2048, 1, 322167748560, 264875}, {998, 10, 279591548178, 135590}, {2048, 30, 304490551008, 240921}};
    for (const auto& expected : cases) {
        std::vector<uint32_t> noise;
        for (uint32_t i = 0; i < expected.pixels; ++i)
            noise.push_back(i * 2654435761u >> 8);
        const NeuQuant quantiser(noise, int(expected.samplingFactor));
        uint64_t colourSum = 0, indexSum = 0;
        for (int i = 0; i < NeuQuant::COLOURS; ++i)
            colourSum += uint64_t(quantiser.Colour(i)) * uint64_t(i + 1);
        for (uint32_t pixel : noise)
            indexSum += uint64_t(quantiser.Search(pixel));
        EXPECT_EQ(colourSum, expected.colourSum) << expected.samplingFactor;
        EXPECT_EQ(indexSum, expected.indexSum) << expected.samplingFactor;
    }
}

} // namespace

#include <filesystem>
#include <fstream>
#include <functional>

#include <gmock/gmock.h>

#include "graphics/textures/textures.h"
#include "support/drawing_test.h"
#include "support/own_folder.h"
#include "text/text_game.h"

using testing::HasSubstr;

TEST(FontFiles, AreFoundByTheirPlainNames) {
    const LoadedTextGame game;
    const OwnFolder own;
    const std::filesystem::path home = own.path / "home";
    std::filesystem::create_directories(home / "fonts");
    std::ofstream(home / "fonts/broken.ttf") << "this is no font";
    std::ofstream(home / "secret.ttf") << "nobody may read this";
    const auto complaint = [](const char* name) {
        testing::internal::CaptureStdout();
        EXPECT_EQ(Font_Add(name, {}), -1);
        return testing::internal::GetCapturedStdout();
    };
    EXPECT_THAT(complaint("nowhere"), HasSubstr("FreeType :: unable to find font file nowhere\n"));
    EXPECT_THAT(complaint("../secret"), HasSubstr("FreeType :: unable to find font file ../secret\n"));
    EXPECT_THAT(complaint("broken"), HasSubstr(" :: Unable to open font file broken\n"));
    EXPECT_EQ(Font_Add("DejaVuSans", {}), 2);
    EXPECT_EQ(Font_Add("dejavusans.ttf", {}), 3);
}

TEST(FontFiles, KernWithinTheirRange) {
    const LoadedTextGame game;
    const auto kerning = [](const FontFileStyle& style, char32_t character) {
        const CFontZV& font = *Font_Get(AddSystemFont("DejaVuSans", style));
        const KerningPair* pair = font.FindKerning(*font.FindGlyph(character), 'A');
        return pair ? pair->amount : 0;
    };
    EXPECT_LT(kerning({.size = 40, .last = 1000}, 'V'), 0);
    EXPECT_EQ(kerning({.size = 40, .last = 'U'}, 'V'), 0);
    EXPECT_EQ(kerning({.size = 40, .last = 1000}, 0x176), 0) << "a character beyond 255";
}

// Accents may reach above the line, and slanted letters beyond the widest advance.
TEST_F(PictureDrawing, GlyphsOfFontFilesAreShownWholeAndStandOnTheLine) {
    const LoadedTextGame game;
    const int32_t index = AddSystemFont("DejaVuSansMono-Oblique", {.size = 30});
    Text_SetFont(index);
    struct Extent {
        int left = WIDTH, right = 0, bottom = 0;
    };
    const auto measure = [](const auto& draw, const char* text) {
        GR_Draw_Clear(0xFF000000);
        draw(text);
        const Picture picture = TakePicture();
        Extent extent;
        for (int y = 0; y < HEIGHT; ++y)
            for (int x = 0; x < WIDTH; ++x)
                if (picture.At(x, y) != 0xFF000000)
                    extent = {std::min(extent.left, x), std::max(extent.right, x + 1), y + 1};
        return extent;
    };
    const std::vector<std::function<void(const char*)>> ways = {
        [](const char* text) { Text_Draw(20, 20, text); },
        [](const char* text) { Text_DrawTransformed(20, 20, text, {}, {.yScale = 1.5f}); },
        [](const char* text) { Text_DrawTransformed(20, 20, text, {}, {.angle = 0.01f}); },
        [](const char* text) { Text_DrawColour(20, 20, text, {}, {}); },
        [](const char* text) { Text_DrawTransformedColour(20, 20, text, {}, {.yScale = 1.5f}, {}); }};
    for (size_t way = 0; way < ways.size(); ++way)
        EXPECT_EQ(measure(ways[way], "\u01D7").bottom, measure(ways[way], "U").bottom) << way;
    const int width = Font_Get(index)->FindGlyph('X')->width;
    const Extent letter = measure(ways[0], "X");
    EXPECT_EQ(letter.right - letter.left, width);
    EXPECT_GT(width, Font_Get(index)->GetCharWidth('X'));
}

// Whatever the cache has room for, text looks the same, also when it needs more letters than that at once.
TEST_F(PictureDrawing, GlyphsMoveThroughTheirCache) {
    const LoadedTextGame game;
    const auto draw = [](int32_t pageSize) {
        font_texture_page_size = pageSize;
        const int32_t font = AddSystemFont("DejaVuSans", {.size = 10});
        Text_SetFont(font);
        GR_Draw_Clear(0xFF000000);
        Text_Draw(2, 2, "The quick brown fox\njumps over the lazy dog\nQUICKLY AND OFTEN");
        Text_DrawColour(2, 60, "The quick brown fox", {}, {});
        const TextureEntry* cache = GR_Texture_GetEntry(Font_Get(font)->GetTextureId());
        return std::pair(TakePicture(), int(cache->width));
    };
    const auto [picture, width] = draw(1024);
    const auto [crowded, smallWidth] = draw(16);
    EXPECT_EQ(width, 1024);
    EXPECT_LE(smallWidth, 64);
    EXPECT_EQ(picture.pixels, crowded.pixels);
    EXPECT_NE(std::ranges::count(picture.pixels, 0xFF000000), WIDTH * HEIGHT);
}

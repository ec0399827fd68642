#include "support/drawing_test.h"
#include "text/text_game.h"
#include "text/text_layout.h"

namespace {

constexpr uint32_t RED = 0x0000FF, YELLOW = 0x00FFFF, GREEN = 0x00FF00, BLUE = 0xFF4040;

void DrawCross(float x, float y) {
    GR_Draw_SetColour(0x606060);
    GR_Draw_Line(x - 20, y, x + 20, y);
    GR_Draw_Line(x, y - 12, x, y + 12);
    GR_Draw_SetColour(0xFFFFFF);
}

} // namespace

// Accented letters, and a character that the font lacks: a box, or nothing where there is no box either.
TEST_F(PictureDrawing, TextInEveryKindOfFont) {
    const LoadedTextGame game;
    const char* text = "Straße äöü 一 AVATAR";
    Text_Draw(2, 2, text);
    Text_SetFont(LETTERS);
    Text_Draw(2, 18, text);
    Text_SetFont(AddSystemFont("DejaVuSerif", {.size = 10}));
    Text_Draw(2, 34, text);
    FontAntialiasing = false;
    Text_SetFont(AddSystemFont("DejaVuSans.ttf", {.size = 10, .first = 200}));
    Text_Draw(2, 50, text);
    Text_SetFont(BLOCKS);
    Text_Draw(2, 66, "ATTAT AT");
    Text_SetFont(Font_AddSprite(0, '0', {.proportional = true, .separation = 1}));
    Text_Draw(2, 76, "201 102 9");
    Text_SetFont(Font_AddSpriteExt(0, "abc", {}));
    Text_Draw(70, 76, "cab");
    LayersEnabled = false;
    Text_Free();
    Text_Draw(2, 90, "An older game's#letters");
    EXPECT_TRUE(MatchesStored(TakePicture(), "fonts"));
}

TEST_F(PictureDrawing, TextAroundItsPlace) {
    const LoadedTextGame game;
    Text_SetFont(LETTERS);
    for (int down = 0; down < 3; ++down)
        for (int across = 0; across < 3; ++across) {
            const float x = 10 + 70 * float(across), y = 8 + 52 * float(down);
            DrawCross(x, y);
            Text_SetHAlign(across);
            Text_SetVAlign(down);
            Text_Draw(x, y, "Place\nof it");
        }
    EXPECT_TRUE(MatchesStored(TakePicture(), "alignment"));
}

TEST_F(PictureDrawing, TextScaledTurnedAndColoured) {
    const LoadedTextGame game;
    const TextColours flag{{RED, YELLOW, GREEN, BLUE}, 1};
    Text_SetFont(LETTERS);
    Text_DrawColour(2, 2, "Colours from\nend to end", {}, flag);
    Text_DrawTransformed(80, 2, "Wide", {}, {.xScale = 2.5f});
    Text_DrawTransformedColour(80, 18, "Tall", {}, {.yScale = 2}, flag);
    Text_SetHAlign(ALIGN_MIDDLE);
    Text_SetVAlign(ALIGN_MIDDLE);
    for (const auto& [x, angle] : {std::pair(25.0f, 90.0f), {60.0f, 215.0f}}) {
        DrawCross(x, 70);
        Text_DrawTransformed(x, 70, "Turn\nround", {}, {.angle = angle});
    }
    DrawCross(115, 78);
    Text_DrawTransformedColour(115, 78, "Uphill\nin colour", {.separation = 10}, {1.5f, 1.5f, 30}, flag);
    Text_SetFont(Font_AddSprite(0, '0', {}));
    Text_DrawColour(140, 30, "012", {}, {{RED, 0xFFFFFF, 0xFFFFFF, BLUE}, 0.8f});
    Text_DrawTransformed(20, 112, "012", {}, {1.5f, 1, 10});
    EXPECT_TRUE(MatchesStored(TakePicture(), "transformed"));
}

TEST_F(PictureDrawing, TextInFrames) {
    const LoadedTextGame game;
    Text_SetFont(LETTERS);
    const char* text = "A text in a frame is wrapped.\nIts paragraphs stand apart.";
    GR_Draw_SetColour(0x404040);
    GR_Draw_Rectangle(0, 0, 75, 119, false);
    GR_Draw_Rectangle(80, 0, 155, 119, false);
    GR_Draw_SetColour(0xFFFFFF);
    Text_Draw(0, 0, text, {.separation = 11, .width = 75});
    TStringList lines;
    Text_LayoutElement(text, lines,
                       {.width = 75,
                        .height = 119,
                        .alignment = FRAME_JUSTIFY | FRAME_BOTTOM,
                        .wrap = true,
                        .paragraphSpacing = 6});
    Text_DrawElementLines(80, 0, lines, 0);
    EXPECT_TRUE(MatchesStored(TakePicture(), "frames"));
}

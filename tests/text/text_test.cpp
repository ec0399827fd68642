#include <gmock/gmock.h>

#include "files/formats/high_scores.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"
#include "text/builtin_tables.h"
#include "text/text_builtins.h"
#include "text/text_game.h"
#include "text/text_layout.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The characters of the program's own font are all equally wide.
float CharWidth() { return float(Text_SelectFont().GetCharWidth('A')); }

std::string Joined(const TStringList& list) {
    std::string text;
    for (const TextLine& line : list.lines) {
        if (&line != &list.lines.front()) text += '|';
        for (const char32_t* character = line.text; *character; ++character)
            text += char(*character);
    }
    return text;
}

// The limit is counted in characters.
std::string Split(const char* text, float limit = -1) {
    TStringList list;
    Text_SplitLines(Text_SelectFont(), text, limit < 0 ? -1 : int32_t(limit * CharWidth()), list);
    return Joined(list);
}

} // namespace

// --- lines -------------------------------------------------------------------------------------------------

TEST(Text, BreaksWhereItSaysSo) {
    const LoadedTextGame game;
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},           {"A", "A"},          {"A\r\nB", "A|B"}, {"A\n\rB", "A|B"},
        {"A\n\nB", "A||B"}, {"A\r\n\nB", "A|B"}, {"A\n", "A"},      {"\nA", "|A"},
    };
    for (const auto& [text, lines] : cases) {
        EXPECT_EQ(Split(text), lines);
        EXPECT_EQ(Split(text, 100), lines);
    }
    EXPECT_EQ(Split("a#b\\#c"), "a#b\\#c");
    LayersEnabled = false;
    EXPECT_EQ(Split("a#b\\#c"), "a|b#c");
}

TEST(Text, WrapsBetweenWords) {
    const LoadedTextGame game;
    struct Case {
        const char* text;
        float limit;
        const char* lines;
    };
    const Case cases[] = {
        {"ab cd", 5, "ab cd"},
        {"ab cd", 4.9f, "ab|cd"},
        {"ab cd", 2, "ab|cd"},
        {"ab cd\nef", 4, "ab|cd|ef"},
        {"ab    cd", 3, "ab|  cd"}, // blanks at the end go, those at the
                                    // beginning stay and don't count
        {"  ab cd", 2, "  ab|cd"},
        {"abcdef gh", 3, "abcdef|gh"},
        {"ab cdefgh", 3, "ab|cdefgh"},
        {"ab\tcd", 2, "ab|cd"},
    };
    for (const Case& wanted : cases)
        EXPECT_EQ(Split(wanted.text, wanted.limit), wanted.lines) << wanted.limit;

    Text_SelectFont().scaleX = 2;
    EXPECT_EQ(Split("ab cd", 5), "ab|cd");
    Text_SelectFont().scaleX = 1;

    testing::internal::CaptureStdout();
    EXPECT_EQ(Split("abc", 0), "");
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "string \"abc\" with width 0 - unable to fit\ncallstack - \n");
}

// --- sizes and places --------------------------------------------------------------------------------------

namespace {

class DrawnText : public RecordedDrawing {
  protected:
    using Corners = std::vector<std::pair<float, float>>;

    // The upper left corner of each glyph that was drawn.
    Corners TakeCorners() {
        Corners corners;
        for (const GpuRecordedDraw& draw : TakeDraws()) {
            const auto vertices = draw.As<TexturedVertex>();
            for (size_t i = 0; i < vertices.size(); i += 6)
                corners.emplace_back(vertices[i].x, vertices[i].y);
        }
        return corners;
    }
    void SetUp() override {
        RecordedDrawing::SetUp();
        game = std::make_unique<LoadedTextGame>();
    }
    void TearDown() override {
        game.reset();
        RecordedDrawing::TearDown();
    }
    std::unique_ptr<LoadedTextGame> game;
};

} // namespace

// Where the next character would come is where the measured text ends.
TEST_F(DrawnText, IsAsLargeAsGamesAreTold) {
    const std::pair<int32_t, const char*> texts[] = {
        {-1, "Hello there"},
        {BLOCKS, "TA AA"},
        {LETTERS, "Hind"},
        {Font_AddSprite(0, '0', {.proportional = true, .separation = 2}), "20 12"},
        {AddSystemFont("DejaVuSans", {.size = 13}), "Hind"},
    };
    for (const auto& [font, text] : texts) {
        Text_SetFont(font);
        const std::string last(1, text[std::strlen(text) - 1]);
        Text_Draw(0, 0, last.c_str());
        Text_Draw(0, 0, (text + last + "\n" + last).c_str());
        const auto corners = TakeCorners();
        const auto [alone, end, below] =
            std::tuple(corners.front(), corners[corners.size() - 2], corners.back());
        EXPECT_EQ(end.first - alone.first, Text_Width(text)) << text;
        EXPECT_EQ(below.second - alone.second, Text_Height("A\nA") - Text_Height("A")) << text;
    }
    EXPECT_EQ(Text_Height(""), 0);
    EXPECT_EQ(Text_Height("A\nA\nA", {.separation = 20}), Text_Height("A") + 40);
    Text_SetFont(BLOCKS);
    EXPECT_EQ(Text_Width("AA AA\nT", 11), 10);
}

TEST_F(DrawnText, IsAlignedByWholePixels) {
    const auto cornerOf = [this](const char* text, int across, int down) {
        Text_SetHAlign(across);
        Text_SetVAlign(down);
        Text_Draw(100, 100, text, {.separation = 15});
        return TakeCorners().front();
    };
    DirectCall_draw_set_font(BLOCKS);
    EXPECT_THAT(cornerOf("AAAAA\nA\nA", 0, 0), testing::Pair(99, 99));
    EXPECT_THAT(cornerOf("AAAAA\nA\nA", 1, 1), testing::Pair(99 - 12, 99 - 22));
    EXPECT_THAT(cornerOf("AAAAA\nA\nA", 2, 2), testing::Pair(99 - 25, 99 - 45));
    EXPECT_THAT(cornerOf("AAAAA\nA\nA", 3, -1), testing::Pair(99, 99)) << "no such alignment";

    const BuiltinTable table = Text_Builtins();
    DirectCall_draw_set_halign(2);
    EXPECT_EQ(CallBuiltin(table, "draw_get_halign").real, 2);
    EXPECT_EQ(CallBuiltin(table, "draw_get_font").real, BLOCKS);
    Font_Delete(BLOCKS);
    EXPECT_EQ(Text_SelectFont().faceName, "DejaVu Sans Mono");
    CallBuiltin(table, "draw_set_font", Real(BLOCKS));
    EXPECT_EQ(CallBuiltin(table, "draw_get_font").real, -1);
}

TEST_F(DrawnText, StandsWhereItStoodWhenItBeginsToTurn) {
    const auto cornersAt = [&](const TextTransform& transform) {
        Text_DrawTransformed(100, 100, "AT 102\nTA", {}, transform);
        Corners corners;
        for (const GpuRecordedDraw& draw : TakeDraws())
            for (const TexturedVertex& vertex : draw.As<TexturedVertex>())
                corners.emplace_back(vertex.x, vertex.y);
        return corners;
    };
    const auto checkFont = [&](int32_t font) {
        Text_SetFont(font);
        for (const auto& [xScale, yScale] : {std::pair(1.0f, 1.0f), {4.0f, 3.0f}, {-2.0f, 1.0f}}) {
            const Corners upright = cornersAt({xScale, yScale, 0}),
                          turned = cornersAt({xScale, yScale, 0.01f});
            ASSERT_EQ(upright.size(), turned.size());
            for (size_t i = 0; i < upright.size(); ++i) {
                EXPECT_NEAR(upright[i].first, turned[i].first, 0.1) << font << " " << xScale;
                EXPECT_NEAR(upright[i].second, turned[i].second, 0.1) << font << " " << xScale;
            }
        }
    };
    for (const int32_t font : {-1, int32_t(BLOCKS), int32_t(LETTERS),
                               AddSystemFont("DejaVuSans", {.size = 13}), Font_AddSprite(0, '0', {})})
        checkFont(font);
    LayersEnabled = false; // with the letters of older games
    Text_Free();
    checkFont(-1);
}

TEST_F(DrawnText, OfAScaledFontEndsInItsLastColour) {
    Font_Get(BLOCKS)->scaleX = 0.5f; // the measured line is shorter than the drawn one
    Text_SetFont(BLOCKS);
    Text_DrawColour(0, 0, "AAAA", {}, {.corners = {0, 0xFFFFFF, 0xFFFFFF, 0}, .alpha = 1});
    const auto vertices = TakeDraws().at(0).As<TexturedVertex>();
    EXPECT_EQ(vertices[vertices.size() - 3].colour, 0xFFFFFFFFu);
}

TEST_F(DrawnText, TakesItsArgumentsInOrder) {
    const BuiltinTable table = Text_Builtins();
    CallBuiltin(table, "draw_set_font", Real(BLOCKS));
    const ScopedValue text("A A");
    struct Drawing {
        float left, bottom;
        uint32_t colour;
        bool operator==(const Drawing&) const = default;
    };
    const auto draw = [&](const char* name, const auto&... arguments) {
        CallBuiltin(table, name, Real(10), Real(20), text, arguments...);
        std::vector<Drawing> drawn;
        for (const GpuRecordedDraw& draw : TakeDraws()) {
            const auto vertices = draw.As<TexturedVertex>();
            for (size_t i = 0; i < vertices.size(); i += 6)
                drawn.push_back({vertices[i].x, vertices[i + 2].y, vertices[i].colour});
        }
        return drawn.back();
    };
    const ScopedValue width = Real(6), separation = Real(30), red = Real(0x0000FF), alpha = Real(1),
                      one = Real(1), two = Real(2), angle = Real(0);
    constexpr uint32_t WHITE = 0xFFFFFFFF, RED = 0xFF0000FF;
    EXPECT_EQ(draw("draw_text"), (Drawing{17, 24, WHITE}));
    EXPECT_EQ(draw("draw_text_ext", separation, width), (Drawing{9, 54, WHITE}));
    EXPECT_EQ(draw("draw_text_colour", red, red, red, red, alpha), (Drawing{17, 24, RED}));
    EXPECT_EQ(draw("draw_text_ext_color", separation, width, red, red, red, red, alpha),
              (Drawing{9, 54, RED}));
    EXPECT_EQ(draw("draw_text_transformed", one, two, angle), (Drawing{17, 28, WHITE}));
    EXPECT_EQ(draw("draw_text_ext_transformed", separation, width, one, two, angle), (Drawing{9, 88, WHITE}));
    EXPECT_EQ(draw("draw_text_transformed_colour", one, two, angle, red, red, red, red, alpha),
              (Drawing{17, 29, RED}));
    EXPECT_EQ(draw("draw_text_ext_transformed_colour", separation, width, one, two, angle, red, red, red, red,
                   alpha),
              (Drawing{9, 89, RED}));
    EXPECT_EQ(CallBuiltin(table, "string_width_ext", text, separation, width).real, 5);
    EXPECT_EQ(CallBuiltin(table, "string_height_ext", text, separation, width).real, 34);
    EXPECT_EQ(CallBuiltin(table, "string_width", Real(1)).real, 0)
        << "a number, for which the font has no glyph";
}

TEST_F(DrawnText, ShowsTheBestScores) {
    Highscore_Reset();
    Highscore_Add("Ann", 1230);
    CallBuiltin(Text_Builtins(), "draw_highscore", Real(10), Real(5), Real(210), Real(110));
    const auto corners = TakeCorners();
    ASSERT_EQ(corners.size(), std::strlen("Ann1230") + 9 * std::strlen("<nobody>0"));
    const auto [x, y] = corners[6]; // the last digit of the first row
    EXPECT_EQ(corners.back(), std::pair(x, y + 90)) << "scores end at the right, rows are 10 pixels high";
    EXPECT_NEAR(x + CharWidth(), 210, 2);
    Highscore_Reset();
}

// --- frames ------------------------------------------------------------------------------------------------

TEST(Text, IsLaidOutInFrames) {
    const LoadedTextGame game;
    const float letter = CharWidth(), line = float(Text_SelectFont().lineHeight);
    struct Place {
        float x, y, gap;
        bool operator==(const Place&) const = default;
    };
    TStringList list;
    const auto layOut = [&](const char* text, TextFrame frame) {
        frame.width = int32_t(8 * letter);
        frame.height = int32_t(10 * line);
        const TextSize size = Text_LayoutElement(text, list, frame);
        return std::pair(size.width / letter, size.height);
    };
    const auto places = [&] {
        std::vector<Place> places;
        for (const TextLine& line : list.lines)
            places.push_back({line.xOffset, line.y, line.gap});
        return places;
    };

    EXPECT_EQ(layOut("A\n\n\nBC",
                     {.alignment = FRAME_RIGHT | FRAME_BOTTOM, .lineSpacing = 3, .paragraphSpacing = 10}),
              std::pair(2.0f, 2 * line + 3))
        << "paragraphs stand apart only where text is wrapped";
    EXPECT_EQ(Joined(list), "A|BC");
    EXPECT_THAT(places(), ElementsAre(Place{letter, 0, 0}, Place{0, line + 3, 0}));

    const char* text = "one    two three\nextraordinary fun";
    EXPECT_EQ(layOut(text, {.alignment = FRAME_JUSTIFY | FRAME_MIDDLE, .wrap = true, .paragraphSpacing = 4}),
              std::pair(13.0f, 4 * line + 4));
    EXPECT_EQ(Joined(list), "one two|three|extraordinary|fun");
    const float above = 3 * line - 2;
    EXPECT_THAT(places(), ElementsAre(Place{0, above, letter}, Place{0, above + line, 0},
                                      Place{0, above + 2 * line + 4, 0}, Place{0, above + 3 * line + 4, 0}));

    layOut("a b", {.alignment = FRAME_CENTRE, .wrap = true, .letterSpacing = 2});
    EXPECT_EQ(list.lines[0].width, 3 * letter + 4);
    EXPECT_EQ(list.lines[0].xOffset, std::ceil((5 * letter - 4) / 2));
    EXPECT_EQ(layOut("", {.wrap = true, .lineSpacing = 5}), std::pair(0.0f, 0.0f));
    EXPECT_EQ(layOut("  \nA", {.wrap = true, .lineSpacing = 5, .paragraphSpacing = 4}),
              std::pair(1.0f, 2 * line + 9))
        << "a paragraph without words is as high as any other";

    // The space before a word needs no room. Letters that it pushes out of the frame are not to be cut off.
    struct Case {
        const char* text;
        float spacing;
        const char* lines;
        float width;
    };
    for (const Case& wanted : {Case{"a bcd efgh i jk", 0, "a bcd|efgh i jk", 8},
                               {"a b c d e", letter, "a b c d|e", 8},
                               {"abcdefgh ", 0, "abcdefgh ", 8},
                               {"a abcdefghi jk", 0, "a|abcdefghi|jk", 9}}) {
        const auto [width, height] =
            layOut(wanted.text, {.alignment = FRAME_RIGHT, .wrap = true, .letterSpacing = wanted.spacing});
        EXPECT_EQ(Joined(list), wanted.lines);
        EXPECT_EQ(width, wanted.width) << wanted.text;
        for (const TextLine& line : list.lines) {
            const size_t length = std::char_traits<char32_t>::length(line.text);
            EXPECT_EQ(line.width, Text_SelectFont().TextWidthN(line.text, length, wanted.spacing));
            EXPECT_EQ(line.xOffset + line.width, 8 * letter) << "all lines end at the same edge";
        }
    }
}

// Also where the frame is smaller than the text, and where its middle is no whole number.
TEST_F(DrawnText, CentredInAFrameStandsWhereItIsDrawnPlainly) {
    Text_SetFont(LETTERS);
    Text_SetHAlign(ALIGN_MIDDLE);
    Text_SetVAlign(ALIGN_MIDDLE);
    for (const char* text : {"1", "12", "1\n234"}) {
        Text_Draw(50, 50, text);
        const Corners plain = TakeCorners();
        for (const int32_t size : {2, 100, 101}) {
            const float middle = float(size) / 2;
            TStringList lines;
            Text_LayoutElement(text, lines,
                               {.width = size,
                                .height = size,
                                .alignment = FRAME_CENTRE | FRAME_MIDDLE,
                                .wrap = true,
                                .xOrigin = middle,
                                .yOrigin = middle});
            Text_DrawElementLines(50 - middle, 50 - middle, lines, 0);
            EXPECT_EQ(TakeCorners(), plain) << text << " in " << size;
        }
    }
}

TEST_F(DrawnText, InAFrameBeginsAtItsTop) {
    const auto topOf = [&](int32_t font) {
        Text_SetFont(font);
        Text_Draw(0, 0, "1");
        const float plain = TakeCorners().front().second;
        TStringList lines;
        Text_LayoutElement("1", lines, {});
        Text_DrawElementLines(0, 0, lines, 0);
        return TakeCorners().front().second - plain;
    };
    for (const int32_t font :
         {-1, int32_t(LETTERS), AddSystemFont("DejaVuSans", {.size = 13}), Font_AddSprite(0, '0', {})})
        EXPECT_EQ(topOf(font), 0) << font;
    // Only fonts of the data file can say that their letters stand lower.
    Font_Get(LETTERS)->ascender -= 3;
    EXPECT_EQ(topOf(LETTERS), 3);
}

// Draws lines of text, glyph by glyph. Where exactly a glyph comes to lie differs a little between plain,
// scaled and coloured text. Games have placed their texts by what they saw, so these differences stay.
#include <algorithm>
#include <cmath>

#include "graphics/drawing/primitives.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/textures/textures.h"
#include "graphics/view/matrices.h"
#include "sprite/sprite_drawing.h"
#include "text/fonts.h"
#include "text/string_list.h"

namespace {

struct Point {
    float x = 0, y = 0;
};

// The way along a line of text, and the one across it to the next line. Angles count against the clock.
struct Direction {
    float cosine, sine;

    explicit Direction(float degrees) {
        cosine = std::cos(degrees * DEGREES_TO_RADIANS);
        sine = std::sin(degrees * DEGREES_TO_RADIANS);
    }
    Point Along(Point from, float distance) const {
        return {from.x + distance * cosine, from.y - distance * sine};
    }
    Point Down(Point from, float distance) const {
        return {from.x + distance * sine, from.y + distance * cosine};
    }
};

struct Spacing {
    float scale = 1;
    float letter = 0; // after every character
    float gap = 0;    // after every space
    bool kernsAcrossMissing = true;
};

// Calls `draw` with each glyph and the distance of its pen from the line's beginning.
template<class Draw>
void ForEachGlyph(CFontZV& font, const char32_t* text, const Spacing& spacing, Draw draw) {
    float pen = 0;
    char32_t before = 0;
    for (; *text; ++text) {
        if (const FontGlyph* glyph = font.GetGlyph(*text)) {
            const KerningPair* pair = before && glyph->pairCount ? font.FindKerning(*glyph, before) : nullptr;
            if (pair) pen += float(pair->amount) * spacing.scale;
            draw(*glyph, pen);
            pen += float(glyph->shift) * spacing.scale;
            before = glyph->character;
        } else if (!spacing.kernsAcrossMissing) {
            before = 0;
        }
        pen += spacing.letter + (*text == U' ' ? spacing.gap : 0);
    }
}

// --- glyphs as quads ---------------------------------------------------------------------------------------

// The texture that a font's glyphs are cut from. The quads are one texel larger than the glyph on every side,
// so that smooth edges have room to fade.
class GlyphSheet {
  public:
    explicit GlyphSheet(const CFontZV& font)
        : texture(GR_Texture_GetEntry(font.GetTextureId())), border(font.border) {
        if (font.page) origin = {float(font.page->x), float(font.page->y)};
    }
    explicit operator bool() const { return texture; }

    struct Corners {
        Point upperLeft, upperRight, lowerRight, lowerLeft;
    };
    static Corners Upright(float left, float top, float right, float bottom) {
        return {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    }
    void Draw(const FontGlyph& glyph, const Corners& at, const std::array<uint32_t, 4>& words) const {
        const float left = origin.x + float(glyph.x) - 1, top = origin.y + float(glyph.y) - 1;
        const float right = left + float(glyph.width + 2), bottom = top + float(glyph.height + 2);
        GR_EmitTexturedQuad(texture->texture, at.upperLeft.x, at.upperLeft.y, at.upperRight.x,
                            at.upperRight.y, at.lowerRight.x, at.lowerRight.y, at.lowerLeft.x, at.lowerLeft.y,
                            (left - border) * texture->texelWidth, (top - border) * texture->texelHeight,
                            (right + border) * texture->texelWidth, (bottom + border) * texture->texelHeight,
                            words[0], words[1], words[2], words[3]);
    }

  private:
    const TextureEntry* texture;
    float border;
    Point origin;
};

// --- sprite fonts ------------------------------------------------------------------------------------------

void DrawFrames(CFontZV& font, Point start, const char32_t* text, const Spacing& spacing, float yScale,
                float angle, uint32_t colour, float alpha) {
    const CSprite* frames = Sprite_Get(font.sprite);
    if (!frames) return;
    const Direction direction(angle);
    ForEachGlyph(font, text, spacing, [&](const FontGlyph& glyph, float pen) {
        if (glyph.character == U' ') return;
        const Point at = direction.Along(start, pen + float(glyph.offset) * spacing.scale);
        SpriteDraw(frames, float(glyph.frame), at.x, at.y, spacing.scale, yScale, angle, colour, alpha);
    });
}

// --- plain lines -------------------------------------------------------------------------------------------

void DrawPlain(CFontZV& font, Point start, const char32_t* text, Spacing spacing, uint32_t colour,
               float alpha) {
    spacing.scale = font.scaleX;
    spacing.kernsAcrossMissing = false;
    if (font.sprite >= 0) return DrawFrames(font, start, text, spacing, font.scaleY, 0, colour, alpha);
    const GlyphSheet sheet(font);
    if (!sheet) return;
    const auto words = GR_GetCornerColours(colour, alpha);
    ForEachGlyph(font, text, spacing, [&](const FontGlyph& glyph, float pen) {
        const float left = start.x + pen + float(glyph.offset) * font.scaleX - 1;
        const float top = start.y - float(glyph.above) * font.scaleY - 1;
        sheet.Draw(glyph,
                   GlyphSheet::Upright(left - font.border, top - font.border,
                                       left + font.border + float(glyph.width + 2) * font.scaleX,
                                       top + font.border + float(glyph.height + 2) * font.scaleY),
                   words);
    });
}

} // namespace

void CFontZV::DrawLine(float x, float y, const char32_t* text, uint32_t colour, float alpha) {
    DrawPlain(*this, {x, y - float(ascenderOffset) * scaleY}, text, {}, colour, alpha);
}

void CFontZV::DrawLineSpaced(float x, float y, const TextLine& line, uint32_t colour, float alpha,
                             float letterSpacing) {
    // Only fonts of the data file have an ascender.
    const bool isOfDataFile = page && !ownedPage;
    const float drop = isOfDataFile ? float(lineHeight) - float(ascender) : 0;
    const float top = y + (drop - float(ascenderOffset)) * scaleY;
    DrawPlain(*this, {x, top}, line.text, {.letter = letterSpacing, .gap = line.gap}, colour, alpha);
}

// --- scaled and turned -------------------------------------------------------------------------------------

void CFontZV::DrawLineTransformed(float x, float y, const char32_t* text, float xScale, float yScale,
                                  float angle, uint32_t colour, float alpha) {
    constexpr float SMALLEST_ANGLE = 0.001f;
    const Direction direction(angle);
    const Point start = direction.Down({x, y}, -float(ascenderOffset) * yScale);
    const Spacing spacing{.scale = xScale};
    if (sprite >= 0) return DrawFrames(*this, start, text, spacing, yScale, angle, colour, alpha);
    const GlyphSheet sheet(*this);
    if (!sheet) return;
    const auto words = GR_GetCornerColours(colour, alpha);

    if (std::abs(angle) < SMALLEST_ANGLE)
        return ForEachGlyph(*this, text, spacing, [&](const FontGlyph& glyph, float pen) {
            const float left = float(glyph.offset - 1) * xScale + x + pen;
            const float top = y - (float(ascenderOffset) + 1 + float(glyph.above)) * yScale;
            sheet.Draw(glyph,
                       GlyphSheet::Upright(left - border, top - border,
                                           left + float(glyph.width + 2) * xScale + border,
                                           top + float(glyph.height + 2) * yScale + border),
                       words);
        });
    ForEachGlyph(*this, text, spacing, [&](const FontGlyph& glyph, float pen) {
        const Point left =
            direction.Down(direction.Along(start, pen + float(glyph.offset - 1) * xScale - border),
                           -float(glyph.above + 1) * yScale - border);
        const Point right = direction.Along(left, float(glyph.width + 2) * xScale + 2 * border);
        const float height = float(glyph.height + 2) * yScale + 2 * border;
        sheet.Draw(glyph, {left, right, direction.Down(right, height), direction.Down(left, height)}, words);
    });
}

// --- colours from end to end -------------------------------------------------------------------------------

namespace {

struct ColouredLine {
    Point start;
    float xScale, yScale;
    float angle;  // degrees
    float margin; // how large the extra texel around a glyph is drawn
};

// The colours of one glyph's corners, as it covers a part of the line.
class LineColours {
  public:
    LineColours(const CFontZV& font, const char32_t* text, const std::array<uint32_t, 4>& corners)
        : corners(corners), lineWidth(float(font.TextWidth(text, 0))) {}

    std::array<uint32_t, 4> Next(float width) {
        const float from = FractionAt(covered), to = FractionAt(covered += width);
        return {Colour_Merge(corners[0], corners[1], from), Colour_Merge(corners[0], corners[1], to),
                Colour_Merge(corners[3], corners[2], to), Colour_Merge(corners[3], corners[2], from)};
    }

  private:
    // The width of a scaled font's line is cut to whole pixels, and a colour merged beyond its end wraps
    // around.
    float FractionAt(float position) const {
        return lineWidth != 0 ? std::min(position / lineWidth, 1.0f) : 0;
    }

    const std::array<uint32_t, 4>& corners;
    float lineWidth;
    float covered = 0;
};

void DrawColoured(CFontZV& font, const ColouredLine& line, const char32_t* text,
                  const std::array<uint32_t, 4>& corners, float alpha) {
    const Direction direction(line.angle);
    const float radians = line.angle * DEGREES_TO_RADIANS;
    const CSprite* frames = font.sprite >= 0 ? Sprite_Get(font.sprite) : nullptr;
    // Glyphs are measured as they are stored, however large the font's picture is shown.
    TPageEntry stored = font.page ? *font.page : TPageEntry();
    stored.sourceWidth = stored.targetWidth;
    stored.sourceHeight = stored.targetHeight;
    LineColours colours(font, text, corners);
    ForEachGlyph(font, text, {.scale = line.xScale}, [&](const FontGlyph& glyph, float pen) {
        const auto [first, second, third, fourth] = colours.Next(float(glyph.shift) * font.scaleX);
        const Point from = direction.Along(line.start, pen);
        if (font.sprite >= 0) {
            if (!frames || glyph.character == U' ') return;
            const Point at = direction.Along(from, float(glyph.offset) * line.xScale);
            return frames->DrawGeneral(glyph.frame, 0, 0, float(frames->width), float(frames->height), at.x,
                                       at.y, line.xScale, line.yScale, line.angle, first, second, third,
                                       fourth, alpha);
        }
        const Point at = direction.Down(direction.Along(from, float(glyph.offset - 1) * line.margin),
                                        -line.margin - float(glyph.above) * line.yScale);
        const float left = float(glyph.x - 1), top = float(glyph.y - 1);
        const float width = float(glyph.width + 2), height = float(glyph.height + 2);
        if (font.page)
            GR_TPE_DrawGeneral(&stored, left, top, width, height, at.x, at.y, line.xScale, line.yScale,
                               radians, first, second, third, fourth, alpha);
        else
            GR_Texture_DrawGeneral(font.GetTextureId(), left, top, width, height, at.x, at.y, line.xScale,
                                   line.yScale, radians, first, second, third, fourth, alpha);
    });
}

} // namespace

void CFontZV::DrawLineColour(float x, float y, const char32_t* text, const std::array<uint32_t, 4>& colours,
                             float alpha) {
    DrawColoured(*this, {{x, y - float(ascenderOffset) * scaleY}, scaleX, scaleY, 0, 1}, text, colours,
                 alpha);
}

void CFontZV::DrawLineTransformedColour(float x, float y, const char32_t* text, float xScale, float yScale,
                                        float angle, const std::array<uint32_t, 4>& colours, float alpha) {
    const Point start = Direction(angle).Down({x, y}, -float(ascenderOffset) * yScale);
    DrawColoured(*this, {start, xScale, yScale, angle, xScale}, text, colours, alpha);
}

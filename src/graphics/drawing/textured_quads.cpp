#include "graphics/drawing/textured_quads.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "core/game_format.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "graphics/upcalls.h"
#include "graphics/view/view.h"
#include "value/conversions.h"

namespace {

// From which angle on a picture is turned at all. It differs from function to function, and game pictures
// depend on it.
constexpr float SMALL_ANGLE = 0.001f, SMALLEST_ANGLE = 0.0001f;

struct Point {
    float x, y;
};
using Corners = std::array<Point, 4>; // clockwise from the upper left, like everything of four in here
using Colours = std::array<uint32_t, 4>;

// What is drawn: a rectangle of a texture, in texture coordinates.
struct Area {
    TextureD3D* texture;
    float left, top, right, bottom;
};

Corners Rectangle(float left, float top, float right, float bottom) {
    return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
}

// Corners that two triangles share are written twice, not copied: reading back what was just written takes
// longer.
template<size_t... Corner> void WriteTriangles(const Area& area, const Corners& at, const Colours& colours) {
    auto* out = static_cast<TexturedVertex*>(
        VertexBuilder_Alloc(TRIANGLE_LIST, area.texture, FORMAT_TEXTURED, sizeof...(Corner)));
    const Corners from = Rectangle(area.left, area.top, area.right, area.bottom);
    ((*out++ = {from[Corner].x, from[Corner].y, colours[Corner], at[Corner].x, at[Corner].y, GR_Depth}), ...);
}

// The diagonal along which a quad is divided shows when its corners differ in colour.
constexpr auto WriteQuad = WriteTriangles<0, 1, 2, 2, 3, 0>;
constexpr auto WriteOtherQuad = WriteTriangles<0, 1, 3, 1, 2, 3>;
constexpr auto WriteTile = WriteTriangles<3, 0, 1, 1, 2, 3>;

// --- where the corners lie --------------------------------------------------------------------------------

struct Turn {
    float cosine = 1, sine = 0;

    Turn(float angle, float threshold) {
        if (std::abs(angle) < threshold) return;
        cosine = std::cos(angle);
        sine = std::sin(angle);
    }
    // Offsets from the point that the picture turns around.
    Point Place(Point centre, float x, float y) const {
        return {centre.x + x * cosine + y * sine, centre.y - x * sine + y * cosine};
    }
    Corners Place(Point centre, float left, float top, float right, float bottom) const {
        if (sine == 0 && cosine == 1)
            return Rectangle(centre.x + left, centre.y + top, centre.x + right, centre.y + bottom);
        return {Place(centre, left, top), Place(centre, right, top), Place(centre, right, bottom),
                Place(centre, left, bottom)};
    }
};

// --- colours ----------------------------------------------------------------------------------------------

Colours OneColour(uint32_t word) { return {word, word, word, word}; }

uint32_t TruncatedAlpha(uint32_t colour, float alpha) {
    return Colour_PackAlpha(colour, Colour_AlphaToByte(alpha));
}

uint32_t RoundedAlpha(uint32_t colour, float alpha) {
    return Colour_PackAlpha(colour, uint32_t(std::lround(std::clamp(alpha * 255, 0.0f, 255.0f))));
}

// --- what is cut out of the texture -----------------------------------------------------------------------

Area WholeTexture(const TextureEntry& entry) {
    return {entry.texture, 0, 0, float(entry.width) * entry.texelWidth,
            float(entry.height) * entry.texelHeight};
}

Area PartOf(const TextureEntry& entry, float left, float top, float right, float bottom) {
    return {entry.texture, left * entry.texelWidth, top * entry.texelHeight, right * entry.texelWidth,
            bottom * entry.texelHeight};
}

const TextureEntry* PageOf(const TPageEntry* entry) {
    return entry ? GR_Texture_GetEntry(entry->texture) : nullptr;
}

Area WholeEntry(const TPageEntry& entry, const TextureEntry& page) {
    float x = entry.x, y = entry.y;
    return PartOf(page, x, y, x + float(entry.sourceWidth), y + float(entry.sourceHeight));
}

} // namespace

// --- plain ------------------------------------------------------------------------------------------------

bool GR_Texture_Draw(int texture, float x, float y) {
    const TextureEntry* entry = GR_Texture_GetEntry(texture);
    if (!entry) return false;
    WriteQuad(WholeTexture(*entry), Rectangle(x, y, x + float(entry->width), y + float(entry->height)),
              GR_GetCornerColours(0xFFFFFF, GR_Draw_GetAlpha()));
    return true;
}

bool GR_TPE_Draw(const TPageEntry* entry, float x, float y) {
    const TextureEntry* page = PageOf(entry);
    if (!page) return false;
    float left = x + float(entry->xOffset), top = y + float(entry->yOffset);
    float width = std::max<float>(entry->targetWidth, 1), height = std::max<float>(entry->targetHeight, 1);
    WriteQuad(WholeEntry(*entry, *page), Rectangle(left, top, left + width, top + height),
              GR_GetCornerColours(0xFFFFFF, GR_Draw_GetAlpha()));
    return true;
}

// --- scaled and turned ------------------------------------------------------------------------------------

bool GR_Texture_DrawExt(int texture, float originX, float originY, float x, float y, float scaleX,
                        float scaleY, float angle, uint32_t colour, float alpha) {
    TextureEntry* entry = GR_Texture_GetEntry(texture);
    if (!entry) return false;
    if (!entry->width || !entry->height) { // made from a block without a word on its size
        entry->width = entry->height = 8;
        entry->texelWidth = entry->texelHeight = 0.125f;
    }
    float left = -originX * scaleX, top = -originY * scaleY;
    float right = (float(entry->width) - originX) * scaleX,
          bottom = (float(entry->height) - originY) * scaleY;
    WriteQuad(WholeTexture(*entry), Turn(angle, SMALL_ANGLE).Place({x, y}, left, top, right, bottom),
              OneColour(TruncatedAlpha(colour, alpha)));
    return true;
}

bool GR_TPE_DrawExt(const TPageEntry* entry, float originX, float originY, float x, float y, float scaleX,
                    float scaleY, float angle, uint32_t colour, float alpha) {
    const TextureEntry* page = PageOf(entry);
    if (!page) return false;
    float left = (float(entry->xOffset) - originX) * scaleX, top = (float(entry->yOffset) - originY) * scaleY;
    float right = left + std::max<float>(entry->targetWidth, 1) * scaleX;
    float bottom = top + std::max<float>(entry->targetHeight, 1) * scaleY;
    WriteQuad(WholeEntry(*entry, *page), Turn(angle, SMALL_ANGLE).Place({x, y}, left, top, right, bottom),
              GR_GetCornerColours(colour, alpha));
    return true;
}

// The corners are those of what the packer has left of the picture, not of the whole: existing games have
// found theirs by eye.
bool GR_TPE_DrawPos(const TPageEntry* entry, float x1, float y1, float x2, float y2, float x3, float y3,
                    float x4, float y4, uint32_t colour, float alpha) {
    const TextureEntry* page = PageOf(entry);
    if (!page) return false;
    WriteQuad(WholeEntry(*entry, *page), {{{x1, y1}, {x2, y2}, {x3, y3}, {x4, y4}}},
              GR_GetCornerColours(colour, alpha));
    return true;
}

// --- parts ------------------------------------------------------------------------------------------------

namespace {

// A rectangle of the whole picture, moved into what the packer has left of it. What it loses on the left and
// above moves the point where it is drawn.
struct CroppedPart {
    float left, top, width, height;
    Point at;

    CroppedPart(const TPageEntry& entry, float left, float top, float width, float height, Point at,
                float scaleX, float scaleY, const Turn& turn)
        : left(left - float(entry.xOffset)), top(top - float(entry.yOffset)), width(width), height(height),
          at(at) {
        if (this->left < 0) {
            this->width += this->left;
            this->at = turn.Place(this->at, -this->left * scaleX, 0);
            this->left = 0;
        }
        if (this->top < 0) {
            this->height += this->top;
            this->at = turn.Place(this->at, 0, -this->top * scaleY);
            this->top = 0;
        }
        this->width = std::min(this->width, float(entry.targetWidth) - this->left);
        this->height = std::min(this->height, float(entry.targetHeight) - this->top);
    }
    bool IsEmpty() const { return !(width > 0 && height > 0); }

    // A page may hold its pictures smaller than they are drawn.
    Area Find(const TPageEntry& entry, const TextureEntry& page) const {
        const float across = float(entry.sourceWidth) / float(entry.targetWidth);
        const float down = float(entry.sourceHeight) / float(entry.targetHeight);
        const float x = entry.x, y = entry.y;
        return PartOf(page, x + left * across, y + top * down, x + (left + width) * across,
                      y + (top + height) * down);
    }
};

} // namespace

bool GR_Texture_DrawPart(int texture, float left, float top, float width, float height, float x, float y,
                         float scaleX, float scaleY, float angle, uint32_t colour, float alpha) {
    const TextureEntry* entry = GR_Texture_GetEntry(texture);
    if (!entry) return false;
    WriteQuad(PartOf(*entry, left, top, left + width, top + height),
              Turn(angle, SMALL_ANGLE).Place({x, y}, 0, 0, width * scaleX, height * scaleY),
              OneColour(TruncatedAlpha(colour, alpha)));
    return true;
}

bool GR_Texture_DrawGeneral(int texture, float left, float top, float width, float height, float x, float y,
                            float scaleX, float scaleY, float angle, uint32_t colour1, uint32_t colour2,
                            uint32_t colour3, uint32_t colour4, float alpha) {
    const TextureEntry* entry = GR_Texture_GetEntry(texture);
    if (!entry) return false;
    WriteQuad(PartOf(*entry, left, top, left + width, top + height),
              Turn(angle, SMALLEST_ANGLE).Place({x, y}, 0, 0, width * scaleX, height * scaleY),
              {TruncatedAlpha(colour1, alpha), TruncatedAlpha(colour2, alpha), TruncatedAlpha(colour3, alpha),
               TruncatedAlpha(colour4, alpha)});
    return true;
}

bool GR_TPE_DrawPart(const TPageEntry* entry, float left, float top, float width, float height, float x,
                     float y, float scaleX, float scaleY, float angle, uint32_t colour, float alpha) {
    const TextureEntry* page = PageOf(entry);
    if (!page) return false;
    Turn turn(angle, SMALL_ANGLE);
    CroppedPart part(*entry, left, top, width, height, {x, y}, scaleX, scaleY, turn);
    if (part.IsEmpty()) return true;
    WriteOtherQuad(part.Find(*entry, *page),
                   turn.Place(part.at, 0, 0, part.width * scaleX, part.height * scaleY),
                   GR_GetCornerColours(colour, alpha));
    return true;
}

bool GR_TPE_DrawGeneral(const TPageEntry* entry, float left, float top, float width, float height, float x,
                        float y, float scaleX, float scaleY, float angle, uint32_t colour1, uint32_t colour2,
                        uint32_t colour3, uint32_t colour4, float alpha) {
    const TextureEntry* page = PageOf(entry);
    if (!page) return false;
    Turn turn(angle, SMALLEST_ANGLE);
    CroppedPart part(*entry, left, top, width, height, {x, y}, scaleX, scaleY, turn);
    if (part.IsEmpty()) return true;
    WriteQuad(part.Find(*entry, *page), turn.Place(part.at, 0, 0, part.width * scaleX, part.height * scaleY),
              GR_AddCornerIds({RoundedAlpha(colour1, alpha), RoundedAlpha(colour2, alpha),
                               RoundedAlpha(colour3, alpha), RoundedAlpha(colour4, alpha)}));
    return true;
}

bool GR_EmitTexturedQuad(TextureD3D* texture, float x1, float y1, float x2, float y2, float x3, float y3,
                         float x4, float y4, float left, float top, float right, float bottom, uint32_t word1,
                         uint32_t word2, uint32_t word3, uint32_t word4) {
    WriteQuad({texture, left, top, right, bottom}, {{{x1, y1}, {x2, y2}, {x3, y3}, {x4, y4}}},
              {word1, word2, word3, word4});
    return true;
}

// --- tiled ------------------------------------------------------------------------------------------------

namespace {

// Where copies lie along one axis.
struct TileRow {
    float first;
    float step;
    int count = 1;
    float At(int tile) const { return first + float(tile) * step; }
};

// One for each pixel of the target, or of a large screen; more show nothing but noise.
bool IsTooMuch(const TileRow& columns, const TileRow& rows) {
    constexpr int64_t LARGE_SCREEN = 1 << 21, Overhang = 8;
    const int64_t pixels = (std::clamp(CurrentViewport.width, 0, MaxTextureSize) + Overhang) *
                           (std::clamp(CurrentViewport.height, 0, MaxTextureSize) + Overhang);
    return int64_t(columns.count) * rows.count > std::max(pixels, LARGE_SCREEN);
}
int ToCount(float count) { return std::clamp(Real_ToInt32(double(count)), 0, 1 << 30); }

// How far copies reach back from their places: as long as they are, when they are mirrored.
float ReachBack(float length) { return std::max(-length, 0.0f); }

TileRow CoverView(float at, float length, float from, float to) {
    const float step = std::abs(length);
    from += ReachBack(length);
    to += ReachBack(length);
    return {std::fmod(at - from, step) + from - step, step, ToCount((to - from + step - 1) / step) + 2};
}

// Narrows an area to where a tile can be seen that is drawn from `offset` behind its place on.
void KeepVisible(float& from, float& length, float offset, float seenFrom, float seenTo) {
    constexpr float MARGIN = 1; // by which tiles may overlap
    const float to = std::min(from + length, seenTo - offset + MARGIN);
    from = std::max(from, seenFrom - offset - MARGIN);
    length = to - from;
}

// The textures' own way: whole steps, from the last copy that touches the edge on.
TileRow CoverArea(float at, float tileLength, float from, float length) {
    const int step = int(std::abs(tileLength));
    from += ReachBack(tileLength);
    int first = int(std::lround(at)) % step;
    if (first > 0) first -= step;
    float behind = from - float(first + step);
    float start = float(first) + (behind > 0 ? std::ceil(behind / float(step)) * float(step) : 0);
    return {start, float(step), ToCount(std::ceil((from + length - start) / float(step)))};
}

} // namespace

bool GR_TPE_DrawTiled(const TPageEntry* entry, float originX, float originY, float x, float y, float scaleX,
                      float scaleY, bool across, bool down, uint32_t colour, float alpha) {
    constexpr float SMALLEST_SCALE = 0.0001f;
    const TextureEntry* page = PageOf(entry);
    if (!page || !(std::abs(scaleX) >= SMALLEST_SCALE && std::abs(scaleY) >= SMALLEST_SCALE)) return false;
    const CullRectangle seen = GR_FindAreaToTile();
    if (std::isinf(seen.right) || (!across && !down))
        return GR_TPE_DrawExt(entry, originX, originY, x, y, scaleX, scaleY, 0, colour, alpha);

    const float fullWidth = float(entry->fullWidth) * scaleX, fullHeight = float(entry->fullHeight) * scaleY;
    if (fullWidth == 0 || fullHeight == 0) return false;
    TileRow columns{x, fullWidth}, rows{y, fullHeight};
    if (across) columns = CoverView(x, fullWidth, seen.left, seen.right);
    if (down) rows = CoverView(y, fullHeight, seen.top, seen.bottom);
    if (IsTooMuch(columns, rows)) return false;

    const Area area = WholeEntry(*entry, *page);
    // Tiles begin with their lower left corner, and so does the numbering of their colours.
    Colours colours = GR_GetCornerColours(colour, alpha);
    std::rotate(colours.begin(), colours.begin() + 1, colours.end());
    float width = float(entry->targetWidth) * scaleX, height = float(entry->targetHeight) * scaleY;
    for (int row = 0; row < rows.count; ++row)
        for (int column = 0; column < columns.count; ++column) {
            float left = columns.At(column) + float(entry->xOffset) * scaleX;
            float top = rows.At(row) + float(entry->yOffset) * scaleY;
            WriteTile(area, Rectangle(left, top, left + width, top + height), colours);
        }
    return true;
}

bool GR_Texture_DrawTiled(int texture, float originX, float originY, float x, float y, float scaleX,
                          float scaleY, bool across, bool down, float left, float top, float width,
                          float height, uint32_t colour, float alpha) {
    const TextureEntry* entry = GR_Texture_GetEntry(texture);
    if (!entry) return false;
    float tileWidth = float(entry->width) * scaleX, tileHeight = float(entry->height) * scaleY;
    const auto canRepeat = [](float length) { return std::abs(length) >= 1 && std::abs(length) < 1e6f; };
    if (!canRepeat(tileWidth) || !canRepeat(tileHeight)) return false;
    TileRow columns{std::round(x), tileWidth}, rows{std::round(y), tileHeight};
    const CullRectangle seen = GR_FindAreaToTile();
    KeepVisible(left, width, -originX * scaleX, seen.left, seen.right);
    KeepVisible(top, height, -originY * scaleY, seen.top, seen.bottom);
    if (across) columns = CoverArea(x, tileWidth, left, width);
    if (down) rows = CoverArea(y, tileHeight, top, height);
    if (IsTooMuch(columns, rows)) return false;

    const Area area = WholeTexture(*entry);
    const Colours colours = OneColour(RoundedAlpha(colour, alpha));
    for (int row = 0; row < rows.count; ++row)
        for (int column = 0; column < columns.count; ++column) {
            float tileX = columns.At(column) - originX * scaleX, tileY = rows.At(row) - originY * scaleY;
            WriteQuad(area, Rectangle(tileX, tileY, tileX + tileWidth, tileY + tileHeight), colours);
        }
    return true;
}

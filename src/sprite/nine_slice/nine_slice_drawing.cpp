// Draws a frame in nine slices. The two axes are cut independently of each other, and quads come from
// crossing their pieces.
#include <algorithm>
#include <cmath>

#include "graphics/colours.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/textures.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprites.h"

namespace {

// --- one axis ----------------------------------------------------------------------------------------------

using Slices = std::array<SliceSpan, 3>;

// A panel that is too small gives up its centre first, then the far slice.
Slices Cut(const SliceAxis& axis, int32_t nearSlice, int32_t farSlice) {
    const float before = float(nearSlice), after = float(farSlice);
    const float centre = axis.size - before - after;
    const float first = std::min(before, axis.target);
    const float last = before > axis.target ? 0 : std::min(after, axis.target - before);
    const float stretched = centre == 0 ? 0 : std::max(0.0f, axis.target - before - after);
    return {{{0, first, 0, first},
             {first, first + stretched, first, first + centre},
             {first + stretched, first + stretched + last, first + centre, first + centre + last}}};
}

// The margin that a trimmed frame has lost stays empty. What lies wholly in it has no length afterwards.
SliceSpan Trim(const SliceSpan& span, const SliceAxis& axis) {
    const float from = std::min(std::max(span.sourceFrom, axis.visibleFrom), axis.visibleTo);
    const float to = std::min(std::max(span.sourceTo, axis.visibleFrom), axis.visibleTo);
    if (from == to) return {span.from, span.from, from, to};
    const float factor = (span.to - span.from) / (span.sourceTo - span.sourceFrom);
    return {span.from + (from - span.sourceFrom) * factor, span.to + (to - span.sourceTo) * factor, from, to};
}

float CountTiles(const SliceSpan& slice) {
    return std::ceil((slice.to - slice.from) / (slice.sourceTo - slice.sourceFrom));
}

std::vector<SliceSpan> Tile(const SliceSpan& slice, const SliceAxis& axis, int32_t mode) {
    std::vector<SliceSpan> tiles;
    const auto add = [&](const SliceSpan& tile) {
        if (const SliceSpan visible = Trim(tile, axis); visible.to > visible.from) tiles.push_back(visible);
    };
    if (mode == NINE_SLICE_STRETCH) {
        add(slice);
        return tiles;
    }
    const float size = slice.sourceTo - slice.sourceFrom;
    const int count = mode == NINE_SLICE_ONCE ? 1 : int(CountTiles(slice));
    for (int number = 0; number < count; ++number) {
        const float from = slice.from + float(number) * size, length = std::min(size, slice.to - from);
        if (mode == NINE_SLICE_MIRROR && number % 2)
            add({from, from + length, slice.sourceTo, slice.sourceTo - length});
        else
            add({from, from + length, slice.sourceFrom, slice.sourceFrom + length});
    }
    return tiles;
}

bool IsEmpty(const SliceSpan& slice) { return !(slice.sourceTo > slice.sourceFrom && slice.to > slice.from); }

// Game code can store any number as a mode.
bool IsSpecial(int32_t mode) { return mode > NINE_SLICE_STRETCH && mode <= NINE_SLICE_HIDE; }

// --- quads -------------------------------------------------------------------------------------------------

// From pixels of the frame to texture coordinates.
struct TextureAxis {
    TextureAxis(float start, float kept, float offset, float shown, float texel)
        : factor(shown > 0 ? kept / shown * texel : 0), shift(start * texel - offset * factor) {}
    float At(float source) const { return source * factor + shift; }
    float factor, shift;
};

struct Panel {
    TextureD3D* texture;
    TextureAxis u, v;
    float x, y;             // of its first corner
    float acrossX, acrossY; // a pixel along its rows, mirrored and turned
    float downX, downY;
    uint32_t colour;
    bool mirroredOnce; // the triangles are wound the other way, so that they still face the viewer

    TexturedVertex Corner(float across, float down, float sourceX, float sourceY) const {
        return {u.At(sourceX),
                v.At(sourceY),
                colour,
                x + across * acrossX + down * downX,
                y + across * acrossY + down * downY,
                GR_Depth};
    }

    void Write(TexturedVertex* out, const SliceSpan& column, const SliceSpan& row) const {
        const TexturedVertex topRight = Corner(column.to, row.from, column.sourceTo, row.sourceFrom);
        const TexturedVertex bottomLeft = Corner(column.from, row.to, column.sourceFrom, row.sourceTo);
        out[0] = Corner(column.from, row.from, column.sourceFrom, row.sourceFrom);
        out[1] = out[4] = mirroredOnce ? bottomLeft : topRight;
        out[2] = out[3] = mirroredOnce ? topRight : bottomLeft;
        out[5] = Corner(column.to, row.to, column.sourceTo, row.sourceTo);
    }

    void DrawGeometry(std::span<const SliceSpan> columns, std::span<const SliceSpan> rows) const {
        constexpr size_t CORNERS = 6, MOST_QUADS = VertexBuilder_GetMaxVerts() / CORNERS;
        size_t left = columns.size() * rows.size(), reserved = 0;
        TexturedVertex* out = nullptr;
        for (const SliceSpan& row : rows)
            for (const SliceSpan& column : columns) {
                if (reserved == 0) {
                    reserved = std::min(left, MOST_QUADS);
                    left -= reserved;
                    out = static_cast<TexturedVertex*>(VertexBuilder_Alloc(
                        TRIANGLE_LIST, texture, FORMAT_TEXTURED, int(reserved * CORNERS)));
                }
                Write(out, column, row);
                out += CORNERS;
                --reserved;
            }
    }
};

// A frame without an entry covers a texture of its own.
TPageEntry FindPicture(const CSprite& sprite, int32_t frame) {
    const size_t number = sprite.WrapFrame(frame);
    if (!sprite.frameEntries.empty())
        return sprite.frameEntries[number] ? *sprite.frameEntries[number] : TPageEntry{};
    TPageEntry whole;
    whole.sourceWidth = whole.targetWidth = int16_t(sprite.width);
    whole.sourceHeight = whole.targetHeight = int16_t(sprite.height);
    whole.texture = int32_t(sprite.GetFrameTexture(frame));
    return whole;
}

SliceAxis MakeAxis(float target, int32_t size, int offset, int shown) {
    return {std::abs(target), float(size), float(std::max(0, offset)), float(offset + shown)};
}

} // namespace

void CNineSliceData::BuildGeometry(const SliceAxis& across, const SliceAxis& down) {
    constexpr int CORNER = -1, MODE_OF_AREA[] = {CORNER, 1, CORNER, 0, 4, 2, CORNER, 3, CORNER};
    constexpr float MOST_TILES = 1 << 22; // a screen full of single pixels; beyond that it is stretched
    const Slices columns = Cut(across, left, right), rows = Cut(down, top, bottom);
    for (size_t number = 0; number < areas.size(); ++number) {
        const SliceSpan &column = columns[number % 3], &row = rows[number / 3];
        int32_t mode = MODE_OF_AREA[number] == CORNER ? NINE_SLICE_STRETCH : tileModes[MODE_OF_AREA[number]];
        areas[number] = {};
        if (mode == NINE_SLICE_HIDE || IsEmpty(column) || IsEmpty(row)) continue;
        const bool tooMany = mode != NINE_SLICE_ONCE && !(CountTiles(column) * CountTiles(row) <= MOST_TILES);
        if (!IsSpecial(mode) || tooMany) mode = NINE_SLICE_STRETCH;
        areas[number] = {Tile(column, across, mode), Tile(row, down, mode)};
    }
    cachedAcross = across;
    cachedDown = down;
    dirty = false;
}

void CNineSliceData::Draw(float x, float y, float width, float height, float angle, uint32_t colour,
                          float alpha, int32_t frame, const CSprite* sprite, bool ignoreOrigin) {
    if (!sprite || sprite->type != SPRITE_BITMAP || sprite->frameCount <= 0) return;
    const TPageEntry entry = FindPicture(*sprite, frame);
    const TextureEntry* page = GR_Texture_GetEntry(entry.texture);
    if (!page) return;

    const float sine = angle == 0 ? 0 : std::sin(angle * DEGREES_TO_RADIANS);
    const float cosine = angle == 0 ? 1 : std::cos(angle * DEGREES_TO_RADIANS);
    const float signX = width < 0 ? -1 : 1, signY = height < 0 ? -1 : 1;
    const float originX = ignoreOrigin ? 0 : width / float(sprite->width) * float(sprite->xOrigin);
    const float originY = ignoreOrigin ? 0 : height / float(sprite->height) * float(sprite->yOrigin);
    const Panel panel{
        .texture = page->texture,
        .u = TextureAxis(entry.x, entry.sourceWidth, entry.xOffset, entry.targetWidth, page->texelWidth),
        .v = TextureAxis(entry.y, entry.sourceHeight, entry.yOffset, entry.targetHeight, page->texelHeight),
        .x = x - originX * cosine - originY * sine,
        .y = y + originX * sine - originY * cosine,
        .acrossX = signX * cosine,
        .acrossY = signX * -sine,
        .downX = signY * sine,
        .downY = signY * cosine,
        .colour = Colour_PackAlpha(colour, Colour_AlphaToByte(alpha)),
        .mirroredOnce = signX != signY};

    const SliceAxis across = MakeAxis(width, sprite->width, entry.xOffset, entry.targetWidth);
    const SliceAxis down = MakeAxis(height, sprite->height, entry.yOffset, entry.targetHeight);
    if (std::ranges::none_of(tileModes, IsSpecial)) {
        Slices columns = Cut(across, left, right), rows = Cut(down, top, bottom);
        for (SliceSpan& column : columns)
            column = Trim(column, across);
        for (SliceSpan& row : rows)
            row = Trim(row, down);
        return panel.DrawGeometry(columns, rows);
    }
    if (dirty || across != cachedAcross || down != cachedDown) BuildGeometry(across, down);
    for (const Area& area : areas)
        panel.DrawGeometry(area.columns, area.rows);
}

// Sprites with their collision masks, backgrounds with their tiles, fonts.
#include <algorithm>
#include <cmath>

#include "packer/chunks/game_packer.h"
#include "packer/font_baker.h"
#include "packer/vector_data.h"
#include "sprite/skeleton_payload.h"

namespace packer {

namespace {

PictureBounds CollisionBox(const Sprite& sprite) {
    const int width = sprite.frames[0].width, height = sprite.frames[0].height;
    if (sprite.boxMode == BoxMode::manual) return sprite.box;
    if (sprite.boxMode == BoxMode::fullImage) return {0, 0, width - 1, height - 1};
    PictureBounds box{width - 1, height - 1, 0, 0};
    bool visible = false;
    for (const Picture& frame : sprite.frames) {
        const PictureBounds part = VisibleBounds(frame, sprite.alphaTolerance);
        if (part.Empty()) continue;
        visible = true;
        box = {std::min(box.left, part.left), std::min(box.top, part.top), std::max(box.right, part.right),
               std::max(box.bottom, part.bottom)};
    }
    return visible ? box : PictureBounds{0, 0, 0, 0};
}

struct Outline {
    int width, height;
    PictureBounds box;
};

// A skeleton has no size of its own: its box counts while none of its bounding boxes is attached.
Outline FindOutline(const Sprite& sprite) {
    const bool isManual = sprite.boxMode == BoxMode::manual;
    if (sprite.skeleton) {
        const PictureBounds box = isManual ? sprite.box : PictureBounds{0, 0, 0, 0};
        return {std::max(1, box.right), std::max(1, box.bottom), box};
    }
    if (!sprite.shapes.empty()) {
        const PictureBounds all = ShapeBounds(sprite);
        return {std::max(1, all.right), std::max(1, all.bottom), isManual ? sprite.box : ShapeBox(sprite)};
    }
    if (sprite.frames.empty())
        throw PackError(sprite.name.Place() + "The sprite " + sprite.name.text + " has no picture");
    const int width = sprite.frames[0].width, height = sprite.frames[0].height;
    for (const Picture& frame : sprite.frames)
        if (frame.width != width || frame.height != height)
            throw PackError(sprite.name.Place() + "The pictures of " + sprite.name.text + " differ in size");
    return {width, height, CollisionBox(sprite)};
}

void CheckTiles(const Background& background) {
    const TileGrid& grid = *background.tiles;
    const std::string whose = background.name.Place() + "The tileset " + background.name.text;
    if (grid.width < 1 || grid.height < 1 || grid.width > background.picture.width ||
        grid.height > background.picture.height)
        throw PackError(whose + " has a picture smaller than one tile");
    const int count = (background.picture.width / grid.width) * (background.picture.height / grid.height);
    for (const auto& [tile, frames] : grid.animations)
        if (tile < 0 || tile >= count)
            throw PackError(whose + " has no tile " + std::to_string(tile) + " to animate");
}

// The picture with a border around every tile that repeats the tile's edge.
Picture SpreadTiles(const Picture& picture, const TileGrid& grid) {
    const int columns = picture.width / grid.width, rows = picture.height / grid.height;
    const int stepX = grid.width + 2 * grid.borderX, stepY = grid.height + 2 * grid.borderY;
    Picture spread(columns * stepX, rows * stepY);
    for (int y = 0; y < spread.height; ++y)
        for (int x = 0; x < spread.width; ++x) {
            const int inTileX = std::clamp(x % stepX - grid.borderX, 0, grid.width - 1);
            const int inTileY = std::clamp(y % stepY - grid.borderY, 0, grid.height - 1);
            spread.At(x, y) = picture.At(x / stepX * grid.width + inTileX, y / stepY * grid.height + inTileY);
        }
    return spread;
}

// Text is drawn with one pixel more on every side of a letter. At the sheet's edges it must be free as well.
constexpr int SHEET_EDGE = 1;

struct GlyphSheet {
    Picture picture;
    std::vector<std::pair<int, int>> positions;
};

// Glyphs in rows, apart enough for smooth scaling.
GlyphSheet ArrangeGlyphs(const std::vector<Glyph>& glyphs) {
    constexpr int GAP = 2;
    int area = 0, widest = 1;
    for (const Glyph& glyph : glyphs) {
        area += (glyph.picture.width + GAP) * (glyph.picture.height + GAP);
        widest = std::max(widest, glyph.picture.width);
    }
    const int width = std::max(widest, static_cast<int>(std::sqrt(area) * 1.1));

    GlyphSheet sheet;
    int x = SHEET_EDGE, y = SHEET_EDGE, rowHeight = 0;
    for (const Glyph& glyph : glyphs) {
        if (x + glyph.picture.width > SHEET_EDGE + width) {
            x = SHEET_EDGE;
            y += rowHeight + GAP;
            rowHeight = 0;
        }
        sheet.positions.emplace_back(x, y);
        x += glyph.picture.width + GAP;
        rowHeight = std::max(rowHeight, glyph.picture.height);
    }
    constexpr uint32_t CLEAR_WHITE = 0xFFFFFF; // so that edges never darken
    sheet.picture = Picture(width + 2 * SHEET_EDGE, y + rowHeight + SHEET_EDGE, CLEAR_WHITE);
    for (size_t i = 0; i < glyphs.size(); ++i) {
        const Picture& glyph = glyphs[i].picture;
        for (int row = 0; row < glyph.height; ++row)
            for (int column = 0; column < glyph.width; ++column)
                sheet.picture.At(sheet.positions[i].first + column, sheet.positions[i].second + row) =
                    glyph.At(column, row);
    }
    return sheet;
}

} // namespace

// --- sprites ----------------------------------------------------------------------------------------------

void GamePacker::WriteSprites() {
    writer.Chunk("SPRT",
                 [&] { writer.List(game.sprites, [&](const Sprite& sprite) { WriteSprite(sprite); }); });
}

void GamePacker::WriteSprite(const Sprite& sprite) {
    const Outline outline = FindOutline(sprite);
    const PictureBounds& box = outline.box;
    writer.Text(sprite.name.text);
    for (int value : {outline.width, outline.height, box.left, box.right, box.bottom, box.top})
        writer.Int32(value);
    writer.Bool(true);  // transparent
    writer.Bool(false); // smooth
    writer.Bool(false); // preload
    writer.Int32(static_cast<int>(sprite.boxMode));
    writer.Int32(static_cast<int>(sprite.collision));
    writer.Int32(sprite.originX);
    writer.Int32(sprite.originY);

    enum Type { BITMAP, VECTOR, SKELETON };
    const Type type = sprite.skeleton ? SKELETON : sprite.shapes.empty() ? BITMAP : VECTOR;
    constexpr int32_t EXTENDED = -1, RECORD_VERSION = 3;
    if (game.layers || type != BITMAP)
        for (int32_t value : {EXTENDED, RECORD_VERSION, int32_t(type)})
            writer.Int32(value);
    DataWriter::Place nineSlice{}, sequence{};
    if (game.layers) {
        writer.Float(sprite.speed);
        writer.Int32(sprite.speedPerGameFrame);
        if (sprite.sequence.Empty())
            writer.NoOffset();
        else
            sequence = writer.OffsetToLater();
        if (sprite.nineSlice)
            nineSlice = writer.OffsetToLater();
        else
            writer.NoOffset();
    }
    if (type == BITMAP) WriteFrames(sprite);
    if (type == SKELETON) WriteSkeleton(*sprite.skeleton);
    if (type == VECTOR) {
        const std::vector<uint8_t> data = EncodeVectorData(sprite);
        writer.Int32(VECTOR_DATA_VERSION);
        writer.Bytes(data.data(), data.size());
    }

    if (game.layers && !sprite.sequence.Empty()) {
        writer.Align();
        writer.Mark(sequence);
        WriteSequenceOf(sprite);
    }
    if (game.layers && sprite.nineSlice) {
        const NineSlice& slices = *sprite.nineSlice;
        writer.Mark(nineSlice);
        for (int value : {slices.left, slices.top, slices.right, slices.bottom})
            writer.Int32(value);
        writer.Bool(slices.enabled);
        for (int mode : slices.tileModes)
            writer.Int32(mode);
    }
}

void GamePacker::WriteFrames(const Sprite& sprite) {
    writer.UInt32(static_cast<uint32_t>(sprite.frames.size()));
    for (const Picture& frame : sprite.frames)
        writer.Offset(pages.Add(frame, sprite.trimmed));
    WriteMasks(sprite);
}

void GamePacker::WriteSkeleton(const Skeleton& skeleton) {
    constexpr size_t VERSION = 3;
    for (size_t value :
         {VERSION, size_t(0), skeleton.json.size(), skeleton.atlas.size(), skeleton.pages.size()})
        writer.UInt32(static_cast<uint32_t>(value));
    for (const std::string* text : {&skeleton.json, &skeleton.atlas}) {
        SkeletonTextKey key;
        for (char letter : *text)
            writer.Byte(static_cast<uint8_t>(letter + key.Next()));
    }
    for (const Picture& page : skeleton.pages) {
        const std::vector<uint8_t> image = EncodeImageBlock(page, game.pageFormat);
        for (int value : {page.width, page.height, static_cast<int>(image.size())})
            writer.Int32(value);
        writer.Bytes(image.data(), image.size());
    }
    writer.Align();
}

// One bit for each pixel, every row in whole bytes. Only precise sprites have masks; a single one holds what
// any frame covers.
void GamePacker::WriteMasks(const Sprite& sprite) {
    if (sprite.collision != CollisionShape::precise) {
        writer.UInt32(0);
        return;
    }
    const int width = sprite.frames[0].width, height = sprite.frames[0].height;
    const size_t rowSize = (width + 7) / 8;
    std::vector<std::vector<uint8_t>> masks(sprite.maskPerFrame ? sprite.frames.size() : 1,
                                            std::vector<uint8_t>(rowSize * height));
    for (size_t frame = 0; frame < sprite.frames.size(); ++frame)
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                if (sprite.frames[frame].Alpha(x, y) > sprite.alphaTolerance)
                    masks[frame % masks.size()][y * rowSize + x / 8] |= 0x80 >> x % 8;
    writer.UInt32(static_cast<uint32_t>(masks.size()));
    for (const std::vector<uint8_t>& mask : masks)
        writer.Bytes(mask.data(), mask.size());
    writer.Align();
}

// --- backgrounds ------------------------------------------------------------------------------------------

void GamePacker::WriteBackgrounds() {
    writer.Chunk("BGND", [&] {
        writer.List(game.backgrounds, [&](const Background& background) {
            const bool hasTiles = background.tiles.has_value();
            if (hasTiles) CheckTiles(background);
            writer.Text(background.name.text);
            writer.Bool(false);
            writer.Bool(false);
            writer.Bool(false); // preload
            writer.Offset(pages.Add(hasTiles ? SpreadTiles(background.picture, *background.tiles)
                                             : background.picture));
            constexpr int32_t TILESET_VERSION = 2;
            writer.Int32(hasTiles ? TILESET_VERSION : 0);
            if (hasTiles) WriteTileGrid(*background.tiles, background.picture);
        });
    });
}

void GamePacker::WriteTileGrid(const TileGrid& grid, const Picture& picture) {
    const int columns = picture.width / grid.width;
    const int count = columns * (picture.height / grid.height);
    size_t framesPerTile = 1;
    for (const auto& [tile, frames] : grid.animations)
        framesPerTile = std::max(framesPerTile, frames.size());

    // A tile without animation shows itself all the time; a shorter animation starts again.
    std::vector<uint32_t> table(count * framesPerTile);
    for (size_t i = 0; i < table.size(); ++i)
        table[i] = static_cast<uint32_t>(i / framesPerTile);
    for (const auto& [tile, frames] : grid.animations)
        for (size_t frame = 0; frame < framesPerTile && !frames.empty(); ++frame)
            table[tile * framesPerTile + frame] = frames[frame % frames.size()];

    for (int value : {grid.width, grid.height, grid.borderX, grid.borderY, columns,
                      static_cast<int>(framesPerTile), count, 0})
        writer.Int32(value);
    writer.Int64(grid.frameTime);
    for (uint32_t tile : table)
        writer.UInt32(tile);
}

// --- fonts ------------------------------------------------------------------------------------------------

void GamePacker::WriteFonts() {
    writer.Chunk("FONT", [&] {
        writer.List(game.fonts,
                    [&](const Font& font) { WriteFont(font.file.empty() ? font : BakeFont(font)); });
    });
}

void GamePacker::WriteFont(const Font& font) {
    std::vector<Glyph> glyphs = font.glyphs;
    std::ranges::sort(glyphs, {}, &Glyph::character);
    for (Glyph& glyph : glyphs) {
        // No text has the character 0, so its pair tells the engine what a glyph has no other field for.
        if (glyph.above > 0) glyph.kerning.emplace_back(0, glyph.above);
        std::ranges::sort(glyph.kerning);
    }
    if (glyphs.empty())
        throw PackError(font.name.Place() + "The font " + font.name.text + " has no characters");
    const GlyphSheet sheet = ArrangeGlyphs(glyphs);

    writer.Text(font.name.text);
    writer.Text(font.faceName);
    writer.Float(font.size);
    writer.Bool(font.bold);
    writer.Bool(font.italic);
    constexpr uint32_t CHARSET = 1, SMOOTH_LEVEL = 3;
    const bool baked = !font.file.empty();
    const uint32_t first = baked ? font.first : glyphs.front().character;
    writer.UInt32((first & 0xFFFF) | CHARSET << 16 | ((font.smooth ? SMOOTH_LEVEL : 0) + 1) << 24);
    writer.UInt32(baked ? font.last : glyphs.back().character);
    writer.Offset(pages.Add(sheet.picture, false, SHEET_EDGE));
    writer.Float(font.scaleX);
    writer.Float(font.scaleY);
    writer.Int32(font.ascenderOffset);
    writer.Int32(font.ascender);

    size_t number = 0;
    writer.List(glyphs, [&](const Glyph& glyph) {
        const auto [x, y] = sheet.positions[number++];
        for (int value : {static_cast<int>(glyph.character), x, y, glyph.picture.width, glyph.picture.height,
                          glyph.shift, glyph.offset, static_cast<int>(glyph.kerning.size())})
            writer.Int16(static_cast<int16_t>(value));
        for (const auto& [other, amount] : glyph.kerning) {
            writer.Int16(static_cast<int16_t>(other));
            writer.Int16(static_cast<int16_t>(amount));
        }
    });
}

// --- pictures of the engine itself ------------------------------------------------------------------------

void GamePacker::WriteEmbeddedImages() {
    if (game.embeddedImages.empty()) return;
    writer.Chunk("EMBI", [&] {
        writer.UInt32(1);
        writer.UInt32(static_cast<uint32_t>(game.embeddedImages.size()));
        for (const EmbeddedImage& image : game.embeddedImages) {
            writer.Text(image.name);
            writer.Offset(pages.Add(image.picture));
        }
    });
}

} // namespace packer

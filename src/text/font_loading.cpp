// Where the glyphs of fonts come from: the data file, the program's own pictures, sprites and font files.
#include <algorithm>
#include <cmath>
#include <optional>

#include "core/consoles.h"
#include "files/load_save.h"
#include "graphics/images/builtin_images.h"
#include "graphics/textures/textures.h"
#include "host/os/files.h"
#include "host/os/folders.h"
#include "script/game_code.h"
#include "sprite/sprites.h"
#include "text/font_face.h"
#include "text/fonts.h"
#include "text/glyph_cache.h"
#include "value/conversions.h"

void CFontZV::FinishGlyphs() {
    std::ranges::stable_sort(glyphs, {}, &FontGlyph::character);
    lineHeight = 0;
    for (const FontGlyph& glyph : glyphs)
        lineHeight = std::max(lineHeight, glyph.height);
}

// --- the data file -----------------------------------------------------------------------------------------

void CFontZV::LoadFromChunk(ByteReader record, const ByteReader& file) {
    constexpr int WITH_ASCENDER = 17; // bytecode version
    const bool current = GameCode.bytecodeVersion >= WITH_ASCENDER;
    if (const uint32_t nameOffset = record.ReadUInt32()) faceName = file.TextAt(nameOffset);
    size = std::abs(current ? record.ReadFloat() : float(record.ReadInt32()));
    bold = record.ReadBool32();
    italic = record.ReadBool32();
    first = record.ReadUInt16();
    charset = record.ReadUInt8();
    if (const int32_t level = record.ReadUInt8()) antialias = level - 1;
    last = record.ReadInt32();
    page = TexturePage_At(file, record.ReadUInt32());
    scaleX = record.ReadFloat();
    scaleY = record.ReadFloat();
    if (current) {
        ascenderOffset = record.ReadInt32();
        ascender = record.ReadInt32();
    }
    for (int count = record.ReadCount(sizeof(uint32_t)); count > 0; --count)
        if (const uint32_t offset = record.ReadUInt32()) glyphs.push_back(ReadGlyph(file.At(offset), file));
    FinishGlyphs();
}

FontGlyph CFontZV::ReadGlyph(ByteReader record, const ByteReader& file) {
    constexpr size_t BYTES_PER_PAIR = 4;
    FontGlyph glyph{.character = record.ReadUInt16()};
    for (int32_t* field : {&glyph.x, &glyph.y, &glyph.width, &glyph.height, &glyph.shift, &glyph.offset})
        *field = record.ReadInt16();
    glyph.firstPair = static_cast<uint32_t>(pairs.size());
    glyph.pairCount = record.ReadUInt16();
    // Records that lie on top of each other would make more of them than the file can hold.
    if (pairs.size() + glyph.pairCount > file.End() / BYTES_PER_PAIR) record.Fail("too many kerning pairs");
    for (uint32_t i = 0; i < glyph.pairCount; ++i) {
        const char32_t before = record.ReadUInt16();
        pairs.push_back({before, record.ReadInt16()});
    }
    // No text has the character 0. A pair for it says how far an accent rises above the line.
    if (glyph.pairCount > 0 && pairs[glyph.firstPair].before == 0) {
        glyph.above = pairs[glyph.firstPair++].amount;
        --glyph.pairCount;
    }
    return glyph;
}

// --- the program's own fonts -------------------------------------------------------------------------------

void CFontZV::SetOwnTexture(int texture) {
    ownedPage = TexturePage_NewEntry();
    ownedPage->texture = texture;
    if (const TextureEntry* picture = GR_Texture_GetEntry(texture)) {
        ownedPage->sourceWidth = ownedPage->targetWidth = ownedPage->fullWidth = picture->width;
        ownedPage->sourceHeight = ownedPage->targetHeight = ownedPage->fullHeight = picture->height;
    }
    page = ownedPage.get();
}

void CFontZV::LoadBuiltin() {
    const BuiltinFontPage source = BuiltinImage_GetFontPage();
    faceName = source.faceName;
    size = float(source.size);
    bold = source.bold;
    last = 127;
    charset = 1;
    antialias = 2;
    SetOwnTexture(GR_Texture_CreateFromEncoded(source.block.data(), source.block.size(), faceName));
    for (const BuiltinFontGlyph& glyph : source.glyphs)
        glyphs.push_back({.character = static_cast<char32_t>(glyph.character),
                          .x = glyph.x,
                          .y = glyph.y,
                          .width = glyph.width,
                          .height = glyph.height,
                          .shift = glyph.shift,
                          .offset = glyph.offset});
    FinishGlyphs();
}

void CFontZV::LoadDebugLetters() {
    faceName = "debug";
    size = 10;
    first = FIRST_DEBUG_GLYPH;
    last = LAST_DEBUG_GLYPH;
    antialias = 3;
    border = 0.5f;
    SetOwnTexture(GR_Texture_AddTexture(BuiltinImage_Decode(BUILTIN_DEBUG_LETTERS), 256, 128));
    for (int32_t character = first; character <= last; ++character) {
        const DebugGlyph glyph = BuiltinImage_GetDebugGlyph(character);
        glyphs.push_back({.character = static_cast<char32_t>(character),
                          .x = glyph.x,
                          .y = glyph.y,
                          .width = glyph.width,
                          .height = glyph.height,
                          .shift = glyph.width});
    }
    FinishGlyphs();
}

// --- sprites -----------------------------------------------------------------------------------------------

namespace {

struct Extent {
    float left, right;
};

Extent VisibleExtent(const CSprite& frames, int32_t frame) {
    const auto number = static_cast<size_t>(frame);
    if (frames.type != SPRITE_VECTOR && number < frames.frameEntries.size())
        if (const TPageEntry* entry = frames.frameEntries[number])
            return {float(entry->xOffset), float(entry->xOffset + entry->targetWidth)};
    const SpriteBox bounds = frames.GetFrameBounds(frame);
    return {bounds.left, bounds.right};
}

} // namespace

bool CFontZV::LoadSprite(int32_t spriteIndex, std::vector<char32_t> characters,
                         const SpriteFontStyle& style) {
    const CSprite* frames = Sprite_Get(spriteIndex);
    if (!frames || frames->frameEntries.empty() || !frames->frameEntries[0]) return false;
    faceName = frames->name;
    sprite = spriteIndex;
    if (characters.size() > size_t(frames->frameCount)) characters.resize(size_t(frames->frameCount));

    int32_t widest = 0;
    for (const char32_t character : characters) {
        const auto frame = static_cast<int32_t>(glyphs.size());
        const Extent extent =
            style.proportional ? VisibleExtent(*frames, frame) : Extent{0, float(frames->width)};
        const int32_t shift = Real_ToInt32(extent.right - extent.left + float(style.separation));
        if (character != U' ') widest = std::max(widest, shift);
        glyphs.push_back({.character = character,
                          .height = frames->height,
                          .shift = shift,
                          .offset = Real_ToInt32(-extent.left),
                          .frame = frame});
    }
    if (std::ranges::find(characters, U' ') == characters.end())
        glyphs.push_back({.character = U' ',
                          .height = frames->height,
                          .shift = widest,
                          .frame = static_cast<int32_t>(glyphs.size())});
    FinishGlyphs();
    first = static_cast<int32_t>(glyphs.front().character);
    last = first + static_cast<int32_t>(glyphs.size());
    return true;
}

// --- font files --------------------------------------------------------------------------------------------

namespace {

using FileBytes = std::optional<std::vector<uint8_t>>;

FileBytes Font_ReadSystemFont(const std::string& name) {
    const std::string path = Host_FindFont(name);
    HostFile file;
    if (path.empty() || !file.Open(path, "rb")) return {};
    std::vector<uint8_t> bytes(size_t(Host_GetFileInfo(path).size));
    size_t length = 0;
    if (!file.Read(bytes.data(), bytes.size(), length)) return {};
    bytes.resize(length);
    return bytes;
}

FileBytes FindFontFile(const std::string& name) {
    FileBytes bytes = LoadSave_ReadSaveFile(name.c_str());
    if (!bytes) bytes = LoadSave_ReadFile(name.c_str());
    if (!bytes) bytes = Font_ReadSystemFont(name);
    if (!bytes) OutputConsole.Output("FreeType :: unable to find font file %s\n", name.c_str());
    return bytes;
}

} // namespace

bool CFontZV::LoadFace() {
    FileBytes file = FindFontFile(faceName);
    if (!file) return false;
    face = FontFace::Open(std::move(*file), faceName, size);
    if (!face) return false;

    // The space is never drawn, so it needs no cell of the cache.
    glyphs = {{.character = U' ', .shift = face->GetAdvance(U' ')}};
    const std::vector<char32_t> characters = face->Characters();
    std::vector<char32_t> kerned; // the characters between which there is kerning
    if (face->HasKerning())
        std::ranges::copy_if(characters, std::back_inserter(kerned), [this](char32_t character) {
            return character >= char32_t(first) && int64_t(character) <= last;
        });
    for (const char32_t character : characters) {
        constexpr char32_t BEYOND = 0x10000;
        if (character >= BEYOND || character == U' ') continue;
        FontGlyph glyph{.character = character, .x = -1, .y = -1};
        face->Measure(glyph);
        if (std::ranges::binary_search(kerned, character)) AddKerning(glyph, kerned);
        glyphs.push_back(glyph);
    }
    FinishGlyphs();
    lineHeight = face->LineHeight();
    cache = std::make_unique<GlyphCache>(*face, static_cast<int32_t>(characters.size()) + 1,
                                         std::ranges::max(glyphs, {}, &FontGlyph::width).width);
    return true;
}

void CFontZV::AddKerning(FontGlyph& glyph, const std::vector<char32_t>& before) {
    glyph.firstPair = static_cast<uint32_t>(pairs.size());
    for (const char32_t character : before)
        if (int32_t amount; face->GetKerning(character, glyph.character, amount))
            pairs.push_back({character, amount});
    glyph.pairCount = static_cast<uint32_t>(pairs.size()) - glyph.firstPair;
}

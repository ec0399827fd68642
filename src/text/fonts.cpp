#include "text/fonts.h"

#include <algorithm>
#include <numeric>

#include "core/start_value.h"
#include "core/text/text_encodings.h"
#include "graphics/textures/textures.h"
#include "sprite/resource_table.h"
#include "sprite/sprites.h"
#include "text/font_face.h"
#include "text/glyph_cache.h"
#include "value/conversions.h"

bool FontAntialiasing = true;
int32_t font_texture_page_size = 1024;
const StartValue FontsAtStart(FontAntialiasing, font_texture_page_size);

// --- one font ----------------------------------------------------------------------------------------------

CFontZV::CFontZV() = default;

CFontZV::~CFontZV() {
    if (ownedPage) GR_Texture_Free(ownedPage->texture);
}

int CFontZV::GetTextureId() const { return page ? page->texture : cache ? cache->TextureId() : -1; }

int64_t CFontZV::GetTexture() const { return page ? reinterpret_cast<intptr_t>(page) : GetTextureId(); }

const FontGlyph* CFontZV::FindGlyph(char32_t character) const {
    auto glyph = std::ranges::lower_bound(glyphs, character, {}, &FontGlyph::character);
    if (glyph != glyphs.end() && glyph->character == character) return &*glyph;
    return character != MISSING_GLYPH ? FindGlyph(MISSING_GLYPH) : nullptr;
}

const FontGlyph* CFontZV::GetGlyph(char32_t character) {
    const FontGlyph* found = FindGlyph(character);
    if (!found || !cache) return found;
    FontGlyph& glyph = glyphs[size_t(found - glyphs.data())];
    if (glyph.x == -1 && glyph.y == -1) cache->AddGlyph(glyph, antialias != 0);
    cache->Touch(glyph);
    return &glyph;
}

const KerningPair* CFontZV::FindKerning(const FontGlyph& glyph, char32_t before) const {
    const KerningPair* end = Pairs(glyph) + glyph.pairCount;
    const KerningPair* pair =
        std::lower_bound(Pairs(glyph), end, before,
                         [](const KerningPair& pair, char32_t before) { return pair.before < before; });
    return pair != end && pair->before == before ? pair : nullptr;
}

int32_t CFontZV::GetCharWidth(char32_t character) const {
    const FontGlyph* glyph = FindGlyph(character);
    return glyph ? glyph->shift : 0;
}

int32_t CFontZV::GetLineHeight() const { return Real_ToInt32(float(lineHeight) * scaleY); }

int32_t CFontZV::AddCharWidth(int32_t width, char32_t character) const {
    return Real_ToInt32(float(width) + float(GetCharWidth(character)) * scaleX);
}

int32_t CFontZV::TextWidth(const char32_t* text, float spacing) const {
    int32_t width = 0;
    for (; *text; ++text) {
        width = AddCharWidth(width, *text);
        if (text[1]) width = Real_ToInt32(float(width) + spacing);
    }
    return width;
}

float CFontZV::TextWidthN(const char32_t* text, size_t count, float spacing) const {
    float width = 0;
    for (size_t i = 0; i < count; ++i)
        width += float(GetCharWidth(text[i])) * scaleX + (i + 1 < count ? spacing : 0);
    return width;
}

// --- the table ---------------------------------------------------------------------------------------------

namespace {

ResourceTable<CFontZV> Fonts("Font");

int32_t AddToTable(std::unique_ptr<CFontZV> font) {
    if (!font) return -1;
    return Fonts.Add(std::move(font), "__newfont" + std::to_string(Fonts.Size()));
}

bool ReplaceInTable(int32_t index, std::unique_ptr<CFontZV> font) {
    if (!font || index < 0 || index >= Fonts.Size()) return false;
    Fonts.Replace(index, std::move(font));
    return true;
}

} // namespace

void Font_Init() {
    FontFaces_Start();
    Fonts.Clear();
}

void Font_Free() {
    Fonts.Clear();
    FontFaces_Stop();
}

bool Font_Load(ByteReader chunk, const ByteReader& file) {
    Fonts.Load(chunk, file, &CFontZV::LoadFromChunk);
    return true;
}

CFontZV* Font_Get(int32_t index) { return Fonts.Get(index); }
bool Font_Exists(int32_t index) { return Font_Get(index); }
int32_t Font_Find(const char* name) { return Fonts.Find(name); }
const char* Font_GetName(int32_t index) { return Fonts.GetName(index); }
int32_t Font_Count() { return Fonts.Count(); }

bool Font_Delete(int32_t index) {
    if (!Font_Exists(index)) return false;
    Fonts.Delete(index);
    return true;
}

// --- fonts made while the game runs ------------------------------------------------------------------------

int32_t Font_Add(const char* fileName, const FontFileStyle& style) {
    auto font = std::make_unique<CFontZV>();
    font->faceName = fileName;
    font->size = style.size;
    font->bold = style.bold;
    font->italic = style.italic;
    font->first = std::max(style.first, 0);
    font->last = std::min(style.last, 255);
    font->antialias = FontAntialiasing ? 3 : 0;
    return AddToTable(font->LoadFace() ? std::move(font) : nullptr);
}

namespace {

// One for each frame.
std::vector<char32_t> CharactersFrom(int32_t first, int32_t sprite) {
    constexpr int32_t MOST = 0x110000; // there are no more, and animations have frames without end
    const CSprite* frames = Sprite_Get(sprite);
    std::vector<char32_t> characters(size_t(frames ? std::clamp(frames->frameCount, 0, MOST) : 0));
    std::iota(characters.begin(), characters.end(), static_cast<char32_t>(first));
    return characters;
}

std::vector<char32_t> CharactersOf(const char* text) {
    std::vector<char32_t> characters;
    while (*text)
        characters.push_back(static_cast<char32_t>(UTF8_Decode(text)));
    return characters;
}

std::unique_ptr<CFontZV> MakeSpriteFont(int32_t sprite, const std::vector<char32_t>& characters,
                                        const SpriteFontStyle& style) {
    auto font = std::make_unique<CFontZV>();
    return font->LoadSprite(sprite, characters, style) ? std::move(font) : nullptr;
}

} // namespace

int32_t Font_AddSprite(int32_t sprite, int32_t firstCharacter, const SpriteFontStyle& style) {
    return AddToTable(MakeSpriteFont(sprite, CharactersFrom(firstCharacter, sprite), style));
}

int32_t Font_AddSpriteExt(int32_t sprite, const char* characters, const SpriteFontStyle& style) {
    return AddToTable(MakeSpriteFont(sprite, CharactersOf(characters), style));
}

bool Font_ReplaceSprite(int32_t index, int32_t sprite, int32_t firstCharacter, const SpriteFontStyle& style) {
    return ReplaceInTable(index, MakeSpriteFont(sprite, CharactersFrom(firstCharacter, sprite), style));
}

bool Font_ReplaceSpriteExt(int32_t index, int32_t sprite, const char* characters,
                           const SpriteFontStyle& style) {
    return ReplaceInTable(index, MakeSpriteFont(sprite, CharactersOf(characters), style));
}

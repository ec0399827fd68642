// Fonts: what text is drawn with. Each is a table of glyphs and a place where their pictures come from: a
// texture page (fonts of the data file and the program's own), the frames of a sprite, or a font file whose
// glyphs are drawn into a cache when they are needed. Game code names fonts by their place in the table. A
// place is never used twice, so a number that once meant a font means no other one later.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/byte_reader.h"
#include "core/memory_manager.h"
#include "graphics/textures/texture_pages.h"

class CSprite;
class FontFace;
class GlyphCache;
struct TextLine;

// Moves a glyph that follows `before`.
struct KerningPair {
    char32_t before = 0;
    int32_t amount = 0;
};

struct FontGlyph {
    char32_t character = 0;
    int32_t x = 0, y = 0; // on the page or in the cache; both -1 while the cache does not hold it
    int32_t width = 0, height = 0;
    int32_t shift = 0;  // from this character to the next one
    int32_t offset = 0; // of the picture from there
    int32_t above = 0;  // how far the picture reaches beyond the line's upper edge
    int32_t frame = 0;  // of the sprite, in sprite fonts
    uint32_t firstPair = 0, pairCount = 0;
    int32_t cell = -1; // of the cache
};

// Letters that are the frames of a sprite.
struct SpriteFontStyle {
    bool proportional = false; // each as wide as what is seen of it, else all as the sprite
    int32_t separation = 0;    // between them
};

// Drawn in place of characters that a font lacks, if the font has at least this one: a white box.
constexpr char32_t MISSING_GLYPH = 0x25AF;

class CFontZV : public EngineObject {
  public:
    CFontZV();
    ~CFontZV();
    CFontZV(const CFontZV&) = delete;
    CFontZV& operator=(const CFontZV&) = delete;

    // --- what it is ---
    std::string faceName; // of sprite fonts the sprite's
    float size = 12;      // points
    bool bold = false, italic = false;
    int32_t first = 32, last = 128; // characters, as its maker named them
    int32_t charset = 0;
    int32_t antialias = 0; // 0 for none
    int32_t sprite = -1;   // of sprite fonts
    int32_t lineHeight = 0;
    int32_t ascender = 0, ascenderOffset = 0; // the offset lifts all drawn text
    float scaleX = 1, scaleY = 1;             // of what is drawn, advances included
    float border = 0;                         // by which plain quads grow on every side

    const TPageEntry* page = nullptr; // null for sprite fonts and font files
    const std::vector<FontGlyph>& Glyphs() const { return glyphs; }
    const KerningPair* Pairs(const FontGlyph& glyph) const { return pairs.data() + glyph.firstPair; }

    // What game code holds as the font's texture: the address of its page entry, or the id of the cache's
    // texture. -1 for none.
    int64_t GetTexture() const;
    int GetTextureId() const; // -1 for none

    // --- making one; false when there is nothing to make it from ---
    void LoadFromChunk(ByteReader record, const ByteReader& file);
    void LoadBuiltin();      // the program's own font
    void LoadDebugLetters(); // the same for games without layers
    bool LoadSprite(int32_t spriteIndex, std::vector<char32_t> characters, const SpriteFontStyle& style);
    bool LoadFace(); // the font file that is named like the face, with the size and range set before

    // --- glyphs ---
    const FontGlyph* FindGlyph(char32_t character) const; // this one or MISSING_GLYPH; null for neither
    // The same, for drawing it now: the cache holds it until the frame ends, or flushes the batch.
    const FontGlyph* GetGlyph(char32_t character);
    const KerningPair* FindKerning(const FontGlyph& glyph, char32_t before) const; // null for none

    // --- sizes ---
    int32_t GetCharWidth(char32_t character) const; // unscaled
    int32_t GetLineHeight() const;
    // Of a text that ends in a zero, without kerning. Whole pixels after every character, as drawing aligns
    // it.
    int32_t TextWidth(const char32_t* text, float spacing) const;
    int32_t AddCharWidth(int32_t width, char32_t character) const; // of a text that goes on with it
    float TextWidthN(const char32_t* text, size_t count, float spacing) const;

    // --- drawing one line, a text that ends in a zero ---
    void DrawLine(float x, float y, const char32_t* text, uint32_t colour, float alpha);
    void DrawLineSpaced(float x, float y, const TextLine& line, uint32_t colour, float alpha,
                        float letterSpacing);
    void DrawLineTransformed(float x, float y, const char32_t* text, float xScale, float yScale, float angle,
                             uint32_t colour, float alpha);
    // Four colours run from end to end of the line, clockwise from the upper left.
    void DrawLineColour(float x, float y, const char32_t* text, const std::array<uint32_t, 4>& colours,
                        float alpha);
    void DrawLineTransformedColour(float x, float y, const char32_t* text, float xScale, float yScale,
                                   float angle, const std::array<uint32_t, 4>& colours, float alpha);

  private:
    FontGlyph ReadGlyph(ByteReader record, const ByteReader& file);
    void FinishGlyphs(); // sorts them; the highest one gives the line height
    void SetOwnTexture(int texture);
    void AddKerning(FontGlyph& glyph, const std::vector<char32_t>& before);

    std::vector<FontGlyph> glyphs;  // sorted by character
    std::vector<KerningPair> pairs; // each glyph's together, sorted by character
    OwnedPageEntry ownedPage;       // of the program's own fonts, with a texture of their own
    std::unique_ptr<FontFace> face;
    std::unique_ptr<GlyphCache> cache; // with a face only
};

// --- the table ---
void Font_Init(); // empties it; before any game is loaded
bool Font_Load(ByteReader chunk, const ByteReader& file);
void Font_Free();

CFontZV* Font_Get(int32_t index); // null when there is none
bool Font_Exists(int32_t index);
int32_t Font_Find(const char* name);     // -1 when there is none
const char* Font_GetName(int32_t index); // "<undefined>" when there is none
int32_t Font_Count();                    // without the empty places

// --- fonts made while the game runs; the new index, or -1 ---
struct FontFileStyle {
    float size = 12; // points
    bool bold = false, italic = false;
    int32_t first = 32, last = 127; // kerning is looked up between these, up to 255
};
int32_t Font_Add(const char* fileName, const FontFileStyle& style);

// From the first character on, one for each frame of the sprite, or just the characters given.
int32_t Font_AddSprite(int32_t sprite, int32_t firstCharacter, const SpriteFontStyle& style);
int32_t Font_AddSpriteExt(int32_t sprite, const char* characters, const SpriteFontStyle& style);
// In the place of another font, which stays when this fails.
bool Font_ReplaceSprite(int32_t index, int32_t sprite, int32_t firstCharacter, const SpriteFontStyle& style);
bool Font_ReplaceSpriteExt(int32_t index, int32_t sprite, const char* characters,
                           const SpriteFontStyle& style);
bool Font_Delete(int32_t index);

extern bool FontAntialiasing;          // of font files added from now on
extern int32_t font_texture_page_size; // the largest side of their caches

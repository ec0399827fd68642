#include <span>

#include "core/text/text_encodings.h"
#include "graphics/textures/page_coordinates.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "script/structs_as_numbers.h"
#include "sprite/sprite_info.h"
#include "sprite/sprites.h"
#include "text/builtin_tables.h"
#include "text/fonts.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

const CFontZV* FontFrom(const RValue* args) { return Font_Get(Arg_GetInt32(args, 0)); }

// --- what a font is ----------------------------------------------------------------------------------------

void font_exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(FontFrom(args) != nullptr);
}
void font_get_name(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::String(Font_GetName(Arg_GetInt32(args, 0)));
}
void font_get_fontname(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CFontZV* font = FontFrom(args);
    result = RValue::String(font ? font->faceName.c_str() : "");
}
template<auto CFontZV::*Field, int WithoutFont>
void GetField(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CFontZV* font = FontFrom(args);
    result = RValue::Real(font ? font->*Field : WithoutFont);
}

// --- adding, replacing and deleting ------------------------------------------------------------------------

void font_add_enable_aa(RValue&, CInstance*, CInstance*, int, RValue* args) {
    FontAntialiasing = Arg_GetBool(args, 0);
}
void font_add_get_enable_aa(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(FontAntialiasing);
}

void font_add(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const FontFileStyle style{.size = Arg_GetFloat(args, 1),
                              .bold = Arg_GetBool(args, 2),
                              .italic = Arg_GetBool(args, 3),
                              .first = Arg_GetInt32(args, 4),
                              .last = Arg_GetInt32(args, 5)};
    result = RValue::Real(Font_Add(Arg_GetString(args, 0), style));
}

SpriteFontStyle StyleFrom(const RValue* args, int first) {
    return {.proportional = Arg_GetBool(args, first), .separation = Arg_GetInt32(args, first + 1)};
}

bool HasSprite(const RValue* args, int index, const char* complaint) {
    if (Sprite_Exists(Arg_GetInt32(args, index))) return true;
    Error_Raise("%s", complaint);
    return false;
}
constexpr char NOTHING_TO_ADD[] = "Trying to create font from non-existing sprite.";

void font_add_sprite(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    if (HasSprite(args, 0, NOTHING_TO_ADD))
        result =
            RValue::Real(Font_AddSprite(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1), StyleFrom(args, 2)));
}
void font_add_sprite_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    if (HasSprite(args, 0, NOTHING_TO_ADD))
        result = RValue::Real(
            Font_AddSpriteExt(Arg_GetInt32(args, 0), Arg_GetString(args, 1), StyleFrom(args, 2)));
}

// A place that has lost its font may be filled again, once the error was dealt with.
bool CanReplace(const RValue* args) {
    if (!FontFrom(args)) Error_Raise("Trying to replace non-existing font.");
    return HasSprite(args, 1, "Trying to replace font from non-existing sprite.");
}

void font_replace_sprite(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    if (CanReplace(args))
        result = RValue::Real(Font_ReplaceSprite(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1),
                                                 Arg_GetInt32(args, 2), StyleFrom(args, 3)));
}
void font_replace_sprite_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    if (CanReplace(args))
        result = RValue::Real(Font_ReplaceSpriteExt(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1),
                                                    Arg_GetString(args, 2), StyleFrom(args, 3)));
}

void font_delete(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Font_Delete(Arg_GetInt32(args, 0)));
    if (result.real == 0) Error_Raise("Trying to delete non-existing font.");
}

// --- glyphs and textures -----------------------------------------------------------------------------------

// Null after a runtime error.
CFontZV* FontWithTexture(const RValue* args) {
    CFontZV* font = Font_Get(Arg_GetInt32(args, 0));
    if (!font) Error_Raise("trying to get texture from non-existing font");
    return font;
}

InfoStruct& AddPosition(InfoStruct& info, const CFontZV& font, const FontGlyph& glyph) {
    return info.Number("x", glyph.x + (font.page ? font.page->x : 0))
        .Number("y", glyph.y + (font.page ? font.page->y : 0));
}

void font_cache_glyph(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    CFontZV* font = FontWithTexture(args);
    if (!font) return;
    const auto character = static_cast<char32_t>(Arg_GetInt32(args, 1));
    const FontGlyph* glyph = font->GetGlyph(character);
    if (!glyph || glyph->character != character) return;
    InfoStruct position;
    RValue_CopyConstruct(result, AddPosition(position, *font, *glyph));
}

void font_get_texture(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (const CFontZV* font = FontWithTexture(args))
        result = RValue::Ptr(reinterpret_cast<void*>(static_cast<intptr_t>(font->GetTexture())));
}

void font_get_uvs(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CFontZV* font = FontWithTexture(args);
    if (!font) return;
    constexpr int SIDES = 4; // fonts are not trimmed, so the rest says nothing
    Array_CreateFromReals(result, SIDES, TexturePage_GetUVs(font->GetTexture()).data());
}

// --- everything about a font -------------------------------------------------------------------------------

std::vector<double> ListKerning(const CFontZV& font, const FontGlyph& glyph) {
    std::vector<double> numbers;
    for (const KerningPair& pair : std::span(font.Pairs(glyph), glyph.pairCount))
        numbers.insert(numbers.end(), {double(pair.before), double(pair.amount)});
    return numbers;
}

InfoStruct DescribeGlyph(const CFontZV& font, const FontGlyph& glyph) {
    InfoStruct info;
    if (font.sprite >= 0) return info.Number("char", glyph.frame);
    info.Number("char", glyph.character);
    AddPosition(info, font, glyph)
        .Number("w", glyph.width)
        .Number("h", glyph.height)
        .Number("shift", glyph.shift)
        .Number("offset", glyph.offset);
    if (glyph.pairCount) info.List("kerning", ListKerning(font, glyph), RValue::Real);
    return info;
}

InfoStruct DescribeGlyphs(const CFontZV& font) {
    InfoStruct glyphs;
    for (const FontGlyph& glyph : font.Glyphs()) {
        char name[5] = "";
        char* end = name;
        UTF8_Encode(end, static_cast<int32_t>(glyph.character));
        glyphs.Value(name, DescribeGlyph(font, glyph));
    }
    return glyphs;
}

void font_get_info(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CFontZV* font = FontFrom(args);
    if (!font) return;
    InfoStruct info;
    info.Number("ascenderOffset", font->ascenderOffset)
        .Number("ascender", font->ascender)
        .Number("size", font->size)
        .Number("spriteIndex", font->sprite)
        .Number("texture", font->GetTextureId())
        .Text("name", font->faceName)
        .Flag("bold", font->bold)
        .Flag("italic", font->italic)
        .Value("glyphs", DescribeGlyphs(*font));
    RValue_CopyConstruct(result, info);
}

constexpr BuiltinRow TABLE[] = {
    {"font_exists", font_exists, 1},
    {"font_get_name", font_get_name, 1},
    {"font_get_fontname", font_get_fontname, 1},
    {"font_get_size", GetField<&CFontZV::size, 0>, 1},
    {"font_get_bold", GetField<&CFontZV::bold, 0>, 1},
    {"font_get_italic", GetField<&CFontZV::italic, 0>, 1},
    {"font_get_first", GetField<&CFontZV::first, -1>, 1},
    {"font_get_last", GetField<&CFontZV::last, -1>, 1},
    {"font_add_enable_aa", font_add_enable_aa, 1},
    {"font_add_get_enable_aa", font_add_get_enable_aa, 0},
    {"font_add", font_add, 6},
    {"font_add_sprite", font_add_sprite, 4},
    {"font_add_sprite_ext", font_add_sprite_ext, 4},
    {"font_replace_sprite", font_replace_sprite, 5},
    {"font_replace_sprite_ext", font_replace_sprite_ext, 5},
    {"font_delete", font_delete, 1},
    // The cache of a font file has the size that font_texture_page_size gives it.
    {"font_set_cache_size", Builtin_Answer<0>, 2},
    {"font_cache_glyph", StructsAsNumbers<font_cache_glyph>, 2},
    {"font_get_texture", font_get_texture, 1},
    {"font_get_uvs", font_get_uvs, 2},
    {"font_get_info", font_get_info, 1},
};

} // namespace

BuiltinTable Font_Builtins() { return TABLE; }

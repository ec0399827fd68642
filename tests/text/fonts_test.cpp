#include <gmock/gmock.h>

#include "packer/data_writer.h"
#include "support/call_builtin.h"
#include "text/builtin_tables.h"
#include "text/text_game.h"
#include "value/object_world.h"
#include "value/text/text_form.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::vector<int> SizesOf(const CFontZV& font, char32_t character) {
    const FontGlyph* glyph = font.FindGlyph(character);
    if (!glyph) return {};
    return {glyph->width, glyph->height, glyph->shift, glyph->offset};
}

std::vector<std::pair<char, int>> ShiftsOf(const CFontZV& font) {
    std::vector<std::pair<char, int>> shifts;
    for (const FontGlyph& glyph : font.Glyphs())
        shifts.emplace_back(char(glyph.character), glyph.shift);
    return shifts;
}

} // namespace

// --- the data file -----------------------------------------------------------------------------------------

TEST(Fonts, ComeAsTheyWerePacked) {
    const LoadedTextGame game;
    EXPECT_EQ(Font_Find("fnt_letters"), LETTERS);
    EXPECT_EQ(Font_Find("fnt_LETTERS"), -1);
    const CFontZV& blocks = *Font_Get(BLOCKS);
    EXPECT_EQ(blocks.faceName, "Blocks");
    EXPECT_EQ(blocks.size, 9);
    EXPECT_TRUE(blocks.bold);
    EXPECT_THAT((std::vector{blocks.first, blocks.last, blocks.charset, blocks.antialias, blocks.lineHeight,
                             blocks.ascender}),
                ElementsAre(' ', 'T', 1, 3, 4, 4));
    EXPECT_THAT(SizesOf(blocks, 'T'), ElementsAre(4, 4, 6, 1));
    EXPECT_EQ(blocks.FindGlyph('B'), nullptr);
    const FontGlyph& letter = *blocks.FindGlyph('T');
    EXPECT_EQ(blocks.FindKerning(letter, 'A')->amount, -2);
    EXPECT_EQ(blocks.FindKerning(letter, 'T')->amount, 1);
    EXPECT_EQ(blocks.FindKerning(letter, 'B'), nullptr);

    const CFontZV& letters = *Font_Get(LETTERS);
    EXPECT_EQ(letters.faceName, "DejaVu Sans");
    EXPECT_EQ(letters.FindGlyph(0x4E00), letters.FindGlyph(MISSING_GLYPH));
    EXPECT_NE(letters.FindGlyph(0xFC), letters.FindGlyph(MISSING_GLYPH));
}

TEST(Fonts, AccentsRiseAboveTheLineAsInFontFiles) {
    packer::GameBuilder description = TextGame();
    description.fonts[LETTERS].size = 20;
    description.fonts[LETTERS].moreCharacters = "Â";
    const LoadedTextGame game(description);
    const CFontZV& packed = *Font_Get(LETTERS);
    CFontZV& added = *Font_Get(AddSystemFont("DejaVuSans.ttf", {.size = 20}));
    for (const char32_t letter : {U'A', U'Â', U'g'}) {
        EXPECT_EQ(packed.FindGlyph(letter)->above, added.GetGlyph(letter)->above) << int(letter);
        EXPECT_EQ(packed.FindKerning(*packed.FindGlyph(letter), 0), nullptr);
    }
    EXPECT_GT(packed.FindGlyph(U'Â')->above, 0);
    EXPECT_EQ(packed.lineHeight, packed.FindGlyph('g')->height) << "no higher than without accents";
}

TEST(Fonts, OfOlderFilesHaveNoAscender) {
    packer::DataWriter writer;
    writer.Chunk("FONT", [&] {
        writer.List(std::vector{0}, [&](int) {
            writer.Text("fnt_old");
            writer.Text("Old");
            writer.Int32(-12);
            writer.Bool(false);
            writer.Bool(true);
            writer.UInt32(32); // neither a character set nor a level of smoothness
            writer.UInt32(90);
            writer.NoOffset();
            writer.Float(2);
            writer.Float(3);
            writer.List(std::vector{'A', 'B'}, [&](int character) {
                for (int value : {character, 1, 2, 3, 4, 5, 6, 0})
                    writer.Int16(int16_t(value));
            });
        });
    });
    const LoadedTextGame game;
    const PackedGame old(writer.Finish());
    GameCode.bytecodeVersion = 16;
    ASSERT_TRUE(Font_Load(old.Chunk("FONT"), old.File()));
    const CFontZV& font = *Font_Get(0);
    EXPECT_EQ(font.size, 12);
    EXPECT_TRUE(font.italic);
    EXPECT_THAT((std::vector{font.first, font.last, font.charset, font.antialias, font.ascender}),
                ElementsAre(32, 90, 0, 0, 0));
    EXPECT_THAT(SizesOf(font, 'B'), ElementsAre(3, 4, 5, 6));
    EXPECT_EQ(font.GetLineHeight(), 12);
    EXPECT_EQ(font.TextWidth(U"ABA", 1.5f), 32);
}

TEST(Fonts, GapsAndDamageLeaveEmptyPlaces) {
    LoadedTextGame game;
    ByteReader chunk = game.packed.Chunk("FONT");
    const size_t offsets = chunk.Position() + 4;
    chunk.Skip(8);
    const uint32_t letters = chunk.ReadUInt32();
    std::memset(&game.packed.bytes[offsets], 0, 4);
    std::memset(&game.packed.bytes[letters + 48], 0x70, 4); // very many characters
    testing::internal::CaptureStdout();
    ASSERT_TRUE(Font_Load(game.packed.Chunk("FONT"), game.packed.File()));
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("Font 1 is damaged: "));
    EXPECT_EQ(Font_Count(), 0);
    EXPECT_STREQ(Font_GetName(BLOCKS), "<undefined>");
}

TEST(Fonts, MayLackACharacter) {
    LoadedTextGame game;
    ByteReader chunk = game.packed.Chunk("FONT");
    chunk.Skip(4);
    const size_t glyphOffsets = chunk.ReadUInt32() + 52;
    std::memset(&game.packed.bytes[glyphOffsets + 4], 0, 4);
    ASSERT_TRUE(Font_Load(game.packed.Chunk("FONT"), game.packed.File()));
    EXPECT_THAT(ShiftsOf(*Font_Get(BLOCKS)), ElementsAre(testing::Pair(' ', 3), testing::Pair('T', 6)));
}

// --- sprites and the table ---------------------------------------------------------------------------------

TEST(Fonts, AreMadeOfSprites) {
    const LoadedTextGame game;
    const auto shifts = [](int32_t font) { return ShiftsOf(*Font_Get(font)); };
    using testing::Pair;
    EXPECT_THAT(shifts(Font_AddSprite(0, '0', {.separation = 1})),
                ElementsAre(Pair(' ', 9), Pair('0', 9), Pair('1', 9), Pair('2', 9)));
    const int32_t proportional = Font_AddSpriteExt(0, "zyx and more", {.proportional = true});
    EXPECT_THAT(shifts(proportional), ElementsAre(Pair(' ', 6), Pair('x', 6), Pair('y', 4), Pair('z', 6)))
        << "as many characters as there are pictures, and a blank as wide as the widest";
    EXPECT_EQ(Font_Get(proportional)->FindGlyph('y')->offset, -2);
    EXPECT_THAT(shifts(Font_AddSpriteExt(0, "a b", {})),
                ElementsAre(Pair(' ', 8), Pair('a', 8), Pair('b', 8)));
    EXPECT_EQ(Font_AddSprite(7, '0', {}), -1);
}

TEST(Fonts, KeepTheirNumbers) {
    const LoadedTextGame game;
    const int32_t added = Font_AddSprite(0, '0', {});
    EXPECT_EQ(added, 2);
    EXPECT_TRUE(Font_Delete(added));
    EXPECT_FALSE(Font_Delete(added));
    EXPECT_EQ(Font_AddSprite(0, '0', {}), 3) << "a place is never used again";
    EXPECT_STREQ(Font_GetName(3), "__newfont3");
    EXPECT_EQ(Font_Count(), 3);

    EXPECT_TRUE(Font_ReplaceSprite(BLOCKS, 0, '0', {}));
    EXPECT_EQ(Font_Get(BLOCKS)->faceName, "spr_digits");
    EXPECT_STREQ(Font_GetName(BLOCKS), "fnt_blocks");
    EXPECT_FALSE(Font_ReplaceSpriteExt(LETTERS, 7, "abc", {}));
    EXPECT_EQ(Font_Get(LETTERS)->faceName, "DejaVu Sans");
    EXPECT_FALSE(Font_ReplaceSprite(4, 0, '0', {}));
}

// --- game code ---------------------------------------------------------------------------------------------

namespace {

class FontsInGameCode : public ObjectWorld {
  protected:
    template<class... Arguments> ScopedValue Call(const char* name, const Arguments&... arguments) {
        return CallBuiltin(Font_Builtins(), name, arguments...);
    }
    std::string TextOf(const RValue& value) {
        std::string text;
        RValue_AppendAsText(text, value);
        return text;
    }
    const LoadedTextGame game;
};

} // namespace

TEST_F(FontsInGameCode, TellAllAboutThemselves) {
    const std::string info = TextOf(Call("font_get_info", Real(BLOCKS)));
    const TPageEntry& page = *Font_Get(BLOCKS)->page;
    const FontGlyph& glyph = *Font_Get(BLOCKS)->FindGlyph('T');
    for (const std::string& part :
         {std::string("name : \"Blocks\""), std::string("spriteIndex : -1"),
          "x : " + std::to_string(page.x + glyph.x), std::string("kerning : [ 65,-2,84,1 ]")})
        EXPECT_THAT(info, HasSubstr(part));
    const ScopedValue sprite =
        Call("font_get_info", Call("font_add_sprite", Real(0), Real('0'), Real(0), Real(0)));
    EXPECT_THAT(TextOf(sprite.object->GetVarByName("glyphs").object->GetVarByName("2")), "{ char : 2 }");
    EXPECT_EQ(RValue_GetKind(Call("font_get_info", Real(9))), uint32_t(VALUE_UNDEFINED));

    EXPECT_EQ(TexturePage_FindEntry(Call("font_get_texture", Real(BLOCKS)).int64), &page);
    const std::vector<double> uvs = RealsOf(Call("font_get_uvs", Real(BLOCKS), Real(0)));
    EXPECT_EQ(uvs[2] - uvs[0], page.targetWidth * (uvs[0] / page.x));
}

TEST_F(FontsInGameCode, AnswerForFontsThatAreNotThere) {
    const BuiltinTable table = Font_Builtins();
    EXPECT_EQ(TextOf(Call("font_get_name", Real(9))), "<undefined>");
    for (const auto& [name, answer] : {std::pair("font_exists", 0),
                                       {"font_get_size", 0},
                                       {"font_get_bold", 0},
                                       {"font_get_first", -1},
                                       {"font_get_last", -1}})
        EXPECT_EQ(Call(name, Real(9)).real, answer) << name;
    for (const char* name : {"font_cache_glyph", "font_get_uvs", "font_get_texture"})
        EXPECT_EQ(ErrorOf(table, name, Real(9)), "trying to get texture from non-existing font");
    EXPECT_EQ(ErrorOf(table, "font_delete", Real(9)), "Trying to delete non-existing font.");
    EXPECT_EQ(ErrorOf(table, "font_add_sprite", Real(7), Real('0'), Real(0), Real(0)),
              "Trying to create font from non-existing sprite.");
    EXPECT_EQ(ErrorOf(table, "font_replace_sprite", Real(9), Real(0), Real('0'), Real(0), Real(0)),
              "Trying to replace non-existing font.");
    EXPECT_EQ(ErrorOf(table, "font_replace_sprite", Real(0), Real(7), Real('0'), Real(0), Real(0)),
              "Trying to replace font from non-existing sprite.");

    // A game that has silenced its errors gets the font all the same, where there is a place for it.
    const ErrorSuppression silence;
    Call("font_delete", Real(BLOCKS));
    EXPECT_EQ(Call("font_replace_sprite", Real(BLOCKS), Real(0), Real('0'), Real(0), Real(0)).real, 1);
    EXPECT_EQ(Call("font_replace_sprite", Real(9), Real(0), Real('0'), Real(0), Real(0)).real, 0);
}

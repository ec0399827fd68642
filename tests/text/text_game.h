// A game with one font of each kind that a data file can hold, loaded as the runner loads it: glyphs that the
// test has drawn itself, whose sizes it therefore knows, letters of a font file, and a sprite with digits.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>

#include "core/game_format.h"
#include "script/game_code.h"
#include "sprite/sprites.h"
#include "support/packed_game.h"
#include "text/fonts.h"
#include "text/text_drawing.h"

enum TextGameFont : int { BLOCKS, LETTERS };

inline packer::GameBuilder TextGame() {
    using packer::DrawPicture;
    const auto digit = [](auto... rows) { return DrawPicture({rows...}); };
    packer::GameBuilder game;
    game.fonts = {
        {.name = "fnt_blocks",
         .faceName = "Blocks",
         .size = -9,
         .bold = true,
         .glyphs = {{.character = ' ', .shift = 3},
                    {.character = 'A',
                     .picture = DrawPicture({"....", ".##.", "####"}),
                     .shift = 5,
                     .kerning = {{'B', 3}}},
                    {.character = 'T',
                     .picture = DrawPicture({"....", "####", ".##.", ".##."}),
                     .shift = 6,
                     .offset = 1,
                     .kerning = {{'T', 1}, {'A', -2}}}},
         .ascender = 4},
        {.name = "fnt_letters",
         .file = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf",
         .size = 9,
         .moreCharacters = "äöüß"},
    };
    game.sprites = {
        {.name = "spr_digits",
         .frames = {digit("........", ".rrrrrr.", ".rr..rr.", ".rr..rr.", ".rr..rr.", ".rrrrrr."),
                    digit("........", "...yy...", "..yyy...", "...yy...", "...yy...", "..yyyy.."),
                    digit("........", ".cccccc.", "....ccc.", "..ccc...", ".ccc....", ".cccccc.")},
         .trimmed = true}};
    return game;
}

class LoadedTextGame {
  public:
    explicit LoadedTextGame(const packer::GameBuilder& game = TextGame()) : packed(game) {
        LayersEnabled = true;
        GameCode.bytecodeVersion = 17;
        TexturePages_Init();
        Font_Init();
        Texture_Load(packed.Chunk("TXTR"), packed.File());
        Sprite_Load(packed.Chunk("SPRT"), packed.File());
        Font_Load(packed.Chunk("FONT"), packed.File());
    }
    ~LoadedTextGame() {
        Text_Free();
        Font_Free();
        Sprite_FreeAll();
        font_texture_page_size = 1024;
        FontAntialiasing = true;
        LayersEnabled = false;
    }
    LoadedTextGame(const LoadedTextGame&) = delete;
    LoadedTextGame& operator=(const LoadedTextGame&) = delete;

    PackedGame packed;
};

// A font of the system, without which a test has nothing to look at.
inline int32_t AddSystemFont(const char* name, const FontFileStyle& style) {
    const int32_t font = Font_Add(name, style);
    if (font < 0)
        throw std::runtime_error(std::string("the font ") + name +
                                 " is missing: on Debian, fonts-dejavu-core and fonts-dejavu-extra have it");
    return font;
}

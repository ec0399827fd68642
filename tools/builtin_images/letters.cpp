#include "letters.h"

#include <algorithm>

#include "packer/data_writer.h"
#include "packer/font_baker.h"

namespace {

// Codes 128 to 136 as Windows-1252 has them. The unassigned one stays empty.
constexpr int FIRST = 32, LAST_ASCII = 126, LAST = 136;
constexpr char32_t UPPER[] = {0x20AC, 0, 0x201A, 0x192, 0x201E, 0x2026, 0x2020, 0x2021, 0x2C6};
constexpr const char* UPPER_TEXT = "€‚ƒ„…†‡ˆ";

const packer::Glyph* Find(const packer::Font& font, char32_t character) {
    auto glyph = std::ranges::find(font.glyphs, character, &packer::Glyph::character);
    return glyph == font.glyphs.end() ? nullptr : &*glyph;
}

// Fills a page row by row, with some room around every letter for smooth filters.
class Shelf {
  public:
    explicit Shelf(packer::Picture& page) : page(page) {}

    std::array<int, 2> Take(int width, int height) {
        if (x + width + GAP > page.width) {
            x = GAP;
            y += rowHeight + GAP;
            rowHeight = 0;
        }
        if (y + height + GAP > page.height)
            throw packer::PackError("The letters do not fit onto their picture");
        int left = x;
        x += width + GAP;
        rowHeight = std::max(rowHeight, height);
        return {left, y};
    }

    // Whatever leaves the cell is cut off.
    void Draw(const packer::Picture& letter, int left, int top, int offset, int width, int height) {
        for (int row = 0; row < std::min(letter.height, height); ++row)
            for (int column = 0; column < letter.width; ++column)
                if (column + offset >= 0 && column + offset < width)
                    page.At(left + column + offset, top + row) = letter.At(column, row);
    }

  private:
    static constexpr int GAP = 2;
    packer::Picture& page;
    int x = GAP, y = GAP, rowHeight = 0;
};

} // namespace

DebugLetters DrawDebugLetters(const std::string& fontFile) {
    packer::Font font = packer::BakeFont({.file = fontFile, .size = 10, .moreCharacters = UPPER_TEXT});
    const int width = Find(font, ' ')->shift;
    int height = 0;
    for (const packer::Glyph& glyph : font.glyphs)
        height = std::max(height, glyph.picture.height);
    DebugLetters letters;
    Shelf shelf(letters.picture);
    for (int code = FIRST; code <= LAST; ++code) {
        auto [x, y] = shelf.Take(width, height);
        char32_t character = code <= LAST_ASCII ? char32_t(code) : code < 128 ? 0 : UPPER[code - 128];
        if (const packer::Glyph* glyph = Find(font, character))
            shelf.Draw(glyph->picture, x, y, glyph->offset, width, height);
        letters.cells.push_back({x, y, width, height});
    }
    return letters;
}

FontPage DrawFontPage(const std::string& fontFile) {
    packer::Font font = packer::BakeFont({.file = fontFile, .size = 11, .bold = true});
    FontPage page;
    Shelf shelf(page.picture);
    for (int code = FIRST; code <= LAST_ASCII + 1; ++code) {
        const packer::Glyph* glyph = Find(font, code <= LAST_ASCII ? char32_t(code) : 0x25AF);
        const packer::Picture& letter = glyph->picture;
        auto [x, y] = shelf.Take(letter.width, letter.height);
        shelf.Draw(letter, x, y, 0, letter.width, letter.height);
        page.letters.push_back({code, x, y, letter.width, letter.height, glyph->shift, glyph->offset});
    }
    return page;
}

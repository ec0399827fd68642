// Takes a text apart into lines: where it has line breaks, and where it would grow too wide.
#include <algorithm>
#include <string>

#include "core/consoles.h"
#include "core/text/text_encodings.h"
#include "text/fonts.h"
#include "text/text_drawing.h"

bool Text_IsBreakSpace(char32_t character) {
    switch (character) {
    case 0:
    case U' ':
    case 0x0085:
    case 0x1680:
    case 0x180E:
    case 0x2028:
    case 0x2029:
    case 0x205F:
    case 0x3000:
        return true;
    case 0x2007: // as wide as a digit, and never broken
        return false;
    default:
        return (character >= 9 && character <= 13) || (character >= 0x2000 && character <= 0x200D);
    }
}

namespace {

constexpr int32_t NO_LIMIT = 10'000'000;

class LineSplitter {
  public:
    LineSplitter(const CFontZV& font, TStringList& list)
        : font(font), list(list), text(list.characters.data()), length(list.characters.size() - 1),
          latest(text[0]) {}

    void SplitAtBreaks() {
        while (start < length) {
            while (scan < length && !Text_IsLineBreak(text[scan]))
                ++scan;
            if (SkipSecondHalf()) continue;
            latest = text[scan];
            AddLine(scan, scan);
        }
    }

    // False when not even one character fits into a line.
    bool Wrap(int32_t limit) {
        while (start < length) {
            while (text[scan] == U' ')
                ++scan;
            int32_t width = 0;
            while (scan < length && width < limit && !Text_IsLineBreak(text[scan])) {
                width = font.AddCharWidth(width, text[scan]);
                latest = text[++scan];
            }
            if (SkipSecondHalf()) continue;
            size_t end = width > limit ? scan - 1 : scan;
            if (Text_IsLineBreak(text[end])) {
                AddLine(end, end);
                continue;
            }
            if (end == start) return false;
            if (!Text_IsBreakSpace(text[end])) end = FindWordBreak(end);
            size_t lastLetter = end;
            while (lastLetter > start && Text_IsBreakSpace(text[lastLetter - 1]))
                --lastLetter;
            AddLine(lastLetter, end);
        }
        return true;
    }

  private:
    // A line break may consist of two characters, in either order.
    bool SkipSecondHalf() {
        const bool isPair = Text_IsLineBreak(latest) && Text_IsLineBreak(text[scan]) && latest != text[scan];
        if (scan != start || !isPair) return false;
        start = ++scan;
        return true;
    }

    // The last space before the place that is too far; for a word that is longer than a line, its end.
    size_t FindWordBreak(size_t place) const {
        size_t space = place - 1;
        while (space > start && text[space] != U' ')
            --space;
        if (space > start) return space;
        while (!Text_IsBreakSpace(text[place]))
            ++place;
        return place;
    }

    // The next line begins behind the character at `breakAt`, which is dropped.
    void AddLine(size_t end, size_t breakAt) {
        text[end] = 0;
        list.lines.push_back({.text = text + start});
        start = scan = breakAt + 1;
    }

    const CFontZV& font;
    TStringList& list;
    char32_t* text; // ends in a zero
    size_t length;
    size_t start = 0, scan = 0;
    char32_t latest; // what followed the latest character that was looked at
};

} // namespace

void TStringList::SetText(const char* source) {
    Clear();
    std::string text = source;
    const int32_t length = Str_LengthChars(text.data());
    characters.resize(size_t(length) + 1);
    const char* cursor = text.data();
    std::generate_n(characters.begin(), length, [&] { return char32_t(UTF8_Decode(cursor)); });
}

void Text_SplitLines(const CFontZV& font, const char* text, int32_t width, TStringList& list) {
    list.SetText(text);
    LineSplitter splitter(font, list);
    if (width < 0 || width == NO_LIMIT)
        splitter.SplitAtBreaks();
    else if (!splitter.Wrap(width))
        DebugConsole.Output("string \"%s\" with width %d - unable to fit\ncallstack - %s\n", text, width, "");
}

#include "text/text_layout.h"

#include <algorithm>
#include <cmath>

#include "graphics/drawing/primitives.h"
#include "text/fonts.h"
#include "text/text_drawing.h"

namespace {

class FrameLayout {
  public:
    FrameLayout(TStringList& list, const TextFrame& frame) : list(list), frame(frame) {}

    // The paragraph is a text that ends in a zero.
    void AddParagraph(char32_t* text, size_t length) {
        if (frame.wrap) return Wrap(text, length);
        const float width = float(font.TextWidth(text, frame.letterSpacing));
        AddLine(text, width, 0);
        widest = std::max(widest, width);
    }

    TextSize Finish() {
        if (!frame.wrap) EndParagraph();
        const float height = y - float(frame.lineSpacing) - float(frame.paragraphSpacing);
        if (frame.wrap) AlignDown(height);
        for (TextLine& line : list.lines)
            AlignAcross(line);
        return {widest, height};
    }

  private:
    void Wrap(char32_t* text, size_t length) {
        // Words stand one space apart, however many were written.
        char32_t* end = std::unique(
            text, text + length, [](char32_t left, char32_t right) { return left == U' ' && right == U' '; });
        *end = 0;
        if (*text == U' ') ++text;
        if (text == end) {
            NextLine();
            y += float(frame.paragraphSpacing);
            return;
        }
        char32_t* line = text;
        float width = 0;
        int32_t words = 0;
        for (char32_t* word = text; word < end;) {
            char32_t* wordEnd = std::find(word, end, U' ');
            const float wordWidth = WidthOf(word, wordEnd);
            // The space before the word needs no room: games were laid out by this rule.
            if (width + wordWidth <= float(frame.width)) {
                width += wordWidth + (words > 0 ? betweenWords : 0);
                ++words;
            } else if (words > 0) {
                word[-1] = 0;
                AddWords(line, word - 1, words, width);
                line = word;
                width = wordWidth;
                words = 1;
            } else { // longer than a line
                *wordEnd = 0;
                AddWords(line, wordEnd, 1, wordWidth);
                line = wordEnd + 1;
            }
            word = wordEnd + 1;
        }
        if (line < end) AddWords(line, end, words, width);
        EndParagraph();
    }

    float WidthOf(const char32_t* text, const char32_t* end) const {
        return font.TextWidthN(text, size_t(end - text), frame.letterSpacing);
    }

    // Several words may reach a little beyond the frame, where they are not to be cut off. So only a single
    // word that is too long answers a width beyond the frame's.
    void AddWords(const char32_t* text, const char32_t* end, int32_t words, float runningWidth) {
        const float width = WidthOf(text, end);
        AddLine(text, width, words);
        widest = std::max(widest, words > 1 ? std::min(width, float(frame.width)) : runningWidth);
    }
    void AddLine(const char32_t* text, float width, int32_t words) {
        list.lines.push_back({.text = text, .y = y, .width = width, .wordCount = words});
        NextLine();
    }
    void NextLine() { y += float(font.GetLineHeight()) + float(frame.lineSpacing); }
    void EndParagraph() {
        list.lines.back().endsParagraph = true;
        y += float(frame.paragraphSpacing);
    }

    // Centred text stands where `draw_text` has it, as it blurs between pixels. Where letters glide apart, a
    // line that keeps to pixels would tremble.
    static float Half(float room, float origin) {
        const float place = room * 0.5f - origin;
        return origin + (2 * place == std::floor(2 * place) ? std::ceil(place) : place);
    }

    void AlignDown(float height) {
        const int32_t alignment = frame.alignment & 0xFF00;
        const float room = float(frame.height) - height;
        const float above = alignment == FRAME_MIDDLE   ? Half(room, frame.yOrigin)
                            : alignment == FRAME_BOTTOM ? room
                                                        : 0;
        for (TextLine& line : list.lines)
            line.y += above;
    }
    void AlignAcross(TextLine& line) const {
        const float room = (frame.wrap ? float(frame.width) : widest) - line.width;
        switch (frame.alignment & 0xFF) {
        case FRAME_CENTRE:
            line.xOffset = Half(room, frame.xOrigin);
            break;
        case FRAME_RIGHT:
            line.xOffset = room;
            break;
        case FRAME_JUSTIFY:
            if (!line.endsParagraph && line.wordCount > 1) line.gap = room / float(line.wordCount - 1);
            break;
        }
    }

    const CFontZV& font = Text_SelectFont();
    TStringList& list;
    const TextFrame& frame;
    // Without the font's scale: this, too, is how games were laid out.
    const float betweenWords = float(font.GetCharWidth(U' ')) + frame.letterSpacing;
    float y = 0, widest = 0;
};

} // namespace

TextSize Text_LayoutElement(const char* text, TStringList& list, const TextFrame& frame) {
    list.SetText(text);
    const size_t length = list.characters.size() - 1;
    if (length == 0) return {};
    char32_t* characters = list.characters.data();
    FrameLayout layout(list, frame);
    for (size_t begin = 0; begin < length;) {
        size_t end = begin;
        while (end < length && !Text_IsLineBreak(characters[end]))
            ++end;
        // Several line breaks end a paragraph no more than one does.
        size_t next = end;
        while (next < length && Text_IsLineBreak(characters[next]))
            characters[next++] = 0;
        layout.AddParagraph(characters + begin, end - begin);
        begin = next;
    }
    return layout.Finish();
}

void Text_DrawElementLines(float x, float y, const TStringList& list, float letterSpacing) {
    CFontZV& font = Text_SelectFont();
    for (const TextLine& line : list.lines)
        if (*line.text)
            font.DrawLineSpaced(x + line.xOffset, y + line.y, line, GR_Draw_GetColour(), GR_Draw_GetAlpha(),
                                letterSpacing);
}

// A text, taken apart into the lines in which it is drawn. The list owns the characters; its lines point into
// them and end in a zero each.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct TextLine {
    const char32_t* text = nullptr;

    // Only for texts in a frame, see text_layout.h.
    float xOffset = 0, y = 0;
    float gap = 0; // added to every space, to fill the frame's width
    float width = 0;
    bool endsParagraph = false;
    int32_t wordCount = 0;
};

class TStringList {
  public:
    std::vector<TextLine> lines;
    std::vector<char32_t> characters; // whoever takes the text apart writes the zeros

    void SetText(const char* text); // with a zero behind it, and no lines yet
    void Clear() {
        lines.clear();
        characters.clear();
    }
};

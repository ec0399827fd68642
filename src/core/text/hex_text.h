// Digests as text: each word with all of its digits, in small letters.
#pragma once

#include <cstddef>
#include <string>

template<class Word, size_t Count> std::string HexText(const Word (&words)[Count]) {
    std::string text;
    for (Word word : words)
        for (int shift = 8 * sizeof(Word) - 4; shift >= 0; shift -= 4)
            text += "0123456789abcdef"[word >> shift & 15];
    return text;
}

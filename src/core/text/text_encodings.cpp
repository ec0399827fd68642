#include "core/text/text_encodings.h"

#include <cstring>
#include <new>
#include <string>

#include "core/game_format.h"
#include "host/os/process.h"

namespace {

int SequenceLength(uint8_t lead) {
    if (lead < 0x80) return 1;
    if ((lead & 0xF8) == 0xF0) return 4;
    return lead & 0x20 ? 3 : 2;
}

int32_t LowerCase(int32_t codePoint) {
    return codePoint >= 'A' && codePoint <= 'Z' ? codePoint + ('a' - 'A') : codePoint;
}

OwnedText NewText(size_t length) {
    OwnedText text(static_cast<char*>(MemoryManager_Alloc(length + 1, false)));
    if (!text) throw std::bad_alloc();
    text[length] = 0;
    return text;
}

} // namespace

int32_t UTF8_DecodeSequence(const char*& cursor) {
    const auto lead = static_cast<uint8_t>(*cursor++);
    const int length = SequenceLength(lead);
    int32_t codePoint = lead & (length == 4 ? 0x07 : length == 3 ? 0x0F : 0x1F);
    for (int i = 1; i < length; ++i) {
        codePoint <<= 6;
        if (*cursor) codePoint |= *cursor++ & 0x3F; // a text may end in the middle
    }
    return codePoint;
}

void UTF8_Encode(char*& cursor, int32_t codePoint) {
    const auto bits = static_cast<uint32_t>(codePoint);
    auto continuation = [bits](int shift) { return static_cast<char>(0x80 | (bits >> shift & 0x3F)); };
    if (bits < 0x80) {
        *cursor++ = static_cast<char>(bits);
    } else if (bits < 0x800) {
        *cursor++ = static_cast<char>(0xC0 | bits >> 6);
        *cursor++ = continuation(0);
    } else if (bits < 0x10000) {
        *cursor++ = static_cast<char>(0xE0 | bits >> 12);
        *cursor++ = continuation(6);
        *cursor++ = continuation(0);
    } else {
        *cursor++ = static_cast<char>(0xF0 | (bits >> 18 & 0x07));
        *cursor++ = continuation(12);
        *cursor++ = continuation(6);
        *cursor++ = continuation(0);
    }
}

int32_t UTF8_Length(const char* text) {
    int32_t length = 0;
    for (; *text; ++length)
        UTF8_Decode(text);
    return length;
}

int32_t Str_LengthChars(char* text) {
    if (!text) return 0;
    if (LayersEnabled) return UTF8_Length(text);
    char* out = text;
    for (const char* in = text; *in; ++in) {
        const bool escaped = *in == '#' && in != text && in[-1] == '\\';
        if (escaped)
            out[-1] = '#';
        else
            *out++ = *in == '#' ? '\n' : *in;
    }
    *out = 0;
    return UTF8_Length(text);
}

int32_t UTF8_CompareNoCase(const char* left, const char* right) {
    while (*left && *right) {
        const char* nextLeft = left;
        const char* nextRight = right;
        if (LowerCase(UTF8_Decode(nextLeft)) != LowerCase(UTF8_Decode(nextRight))) break;
        left = nextLeft;
        right = nextRight;
    }
    return UTF8_Decode(left) - UTF8_Decode(right);
}

int32_t UTF8_CompareN(const char* left, const char* right, int32_t count) {
    for (; count > 0; --count) {
        const int32_t codePoint = UTF8_Decode(left);
        const int32_t difference = codePoint - UTF8_Decode(right);
        if (difference || !codePoint) return difference;
    }
    return 0;
}

const char* UTF8_FindLastOf(const char* text, char first, char second) {
    // The bytes of longer characters are never those of an ASCII character.
    for (const char* place = text + std::strlen(text);; --place) {
        if (static_cast<uint8_t>(*place) < 0x80 && (*place == first || *place == second)) return place;
        if (place == text) return nullptr;
    }
}

size_t WideString_Length(const char32_t* text) { return std::char_traits<char32_t>::length(text); }

OwnedText Platform_GetEnv(const char* name) {
    std::optional<std::string> value = Host_GetEnvironment(name);
    if (!value) return nullptr;
    OwnedText text = NewText(value->size());
    std::memcpy(text.get(), value->data(), value->size());
    return text;
}

// Texts are UTF-8 by convention, but game files hold whatever somebody once typed. So these routines take any
// bytes: the first byte of a character alone says how long it is, and nothing reads beyond the zero byte at
// the end of a text.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/memory_manager.h"

int32_t UTF8_DecodeSequence(const char*& cursor); // of 2 to 4 bytes

// The code point at the cursor, which moves past it. At the end of the text: 0, and the cursor stays.
inline int32_t UTF8_Decode(const char*& cursor) {
    const auto first = static_cast<uint8_t>(*cursor);
    if (first >= 0x80) return UTF8_DecodeSequence(cursor);
    if (first) ++cursor;
    return first;
}
// Writes 1 to 4 bytes and moves the cursor past them.
void UTF8_Encode(char*& cursor, int32_t codePoint);
int32_t UTF8_Length(const char* text); // in code points
// The length of a text that is about to be shown. In games without layers "#" begins a new line there, and
// "\#" is a plain "#": the text is changed accordingly. Null is fine.
int32_t Str_LengthChars(char* text);

// 0 when the texts are equal but for the case of ASCII letters.
int32_t UTF8_CompareNoCase(const char* left, const char* right);
// Compares at most `count` code points; the sign as in strncmp.
int32_t UTF8_CompareN(const char* left, const char* right, int32_t count);
// The last place of one of two ASCII characters, or null. A zero character is found at the end of the text.
const char* UTF8_FindLastOf(const char* text, char first, char second);

size_t WideString_Length(const char32_t* text);

// Null when the variable is not set.
OwnedText Platform_GetEnv(const char* name);

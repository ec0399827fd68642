// Numbers and truth values read from texts. All follow the C library: leading blanks and trailing text are
// ignored, and at least one character must have been understood. They are pure and may run on any thread,
// unless they are told to raise errors.
#pragma once

#include <cstdint>

// `failed` is set when nothing could be read and left alone otherwise; with `raise` that is a runtime error.
bool Str_ToBool(const char* text, bool raise, bool& failed); // a number above 0.5, or "true" in any case
double Str_ToReal(const char* text, bool raise, bool& failed);
int64_t Str_ToInt64(const char* text, bool raise, bool& failed);

// True when something was read. Numbers always receive what the parser made of the text.
bool Str_TryParseBool(const char* text, bool& out); // a failure leaves `out` as it is
bool Str_TryParseReal(const char* text, double& out);
bool Str_TryParseInt32(const char* text, int32_t& out); // ends at the smallest or largest number
bool Str_TryParseInt64(const char* text, int64_t& out);

const char* Str_Empty(); // the one shared empty text
// A minus sign only in radix 10; other radices show the bits. `buffer` must hold 33 characters.
char* Str_IntToText(int value, char* buffer, int radix);

bool JS_IsRadixDigit(int character, int radix);
// What the script-object conversion of texts to numbers skips.
bool JS_IsWhiteSpace(int codePoint);

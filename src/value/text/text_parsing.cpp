#include "value/text/text_parsing.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "value/upcalls.h"

bool Str_TryParseReal(const char* text, double& out) {
    out = 0;
    if (!text) return false;
    // Most texts are a few digits and nothing else, for which the library has no short way.
    int64_t whole = 0;
    int digits = 0;
    for (; digits < 15 && text[digits] >= '0' && text[digits] <= '9'; ++digits)
        whole = whole * 10 + (text[digits] - '0');
    if (text[digits] == 0) {
        out = static_cast<double>(whole);
        return digits > 0;
    }
    char* end;
    out = strtod(text, &end);
    return end != text;
}

bool Str_TryParseInt64(const char* text, int64_t& out) {
    out = 0;
    if (!text) return false;
    char* end;
    out = strtoll(text, &end, 10);
    return end != text;
}

bool Str_TryParseInt32(const char* text, int32_t& out) {
    int64_t number;
    bool parsed = Str_TryParseInt64(text, number);
    out = static_cast<int32_t>(std::clamp<int64_t>(number, INT32_MIN, INT32_MAX));
    return parsed;
}

bool Str_TryParseBool(const char* text, bool& out) {
    double number;
    if (Str_TryParseReal(text, number)) {
        out = number > 0.5;
        return true;
    }
    if (!text || (strcasecmp(text, "true") != 0 && strcasecmp(text, "false") != 0)) return false;
    out = strcasecmp(text, "true") == 0;
    return true;
}

namespace {

void ReportUnreadable(const char* text, bool raise, bool& failed, const char* type) {
    failed = true;
    if (raise) Error_Raise("unable to convert string \"%s\" to %s", text ? text : "", type);
}

} // namespace

bool Str_ToBool(const char* text, bool raise, bool& failed) {
    bool truth = false;
    if (!Str_TryParseBool(text, truth)) ReportUnreadable(text, raise, failed, "bool");
    return truth;
}

double Str_ToReal(const char* text, bool raise, bool& failed) {
    double number;
    if (!Str_TryParseReal(text, number)) ReportUnreadable(text, raise, failed, "float");
    return number;
}

int64_t Str_ToInt64(const char* text, bool raise, bool& failed) {
    int64_t number;
    if (!Str_TryParseInt64(text, number)) ReportUnreadable(text, raise, failed, "int64");
    return number;
}

const char* Str_Empty() { return ""; }

char* Str_IntToText(int value, char* buffer, int radix) {
    char digits[33];
    int count = 0;
    bool negative = radix == 10 && value < 0;
    unsigned rest = negative ? 0u - static_cast<unsigned>(value) : static_cast<unsigned>(value);
    do {
        digits[count++] = "0123456789abcdefghijklmnopqrstuvwxyz"[rest % radix];
        rest /= radix;
    } while (rest);
    char* out = buffer;
    if (negative) *out++ = '-';
    out = std::reverse_copy(digits, digits + count, out);
    *out = 0;
    return buffer;
}

bool JS_IsRadixDigit(int character, int radix) {
    int value = 36;
    if (character >= '0' && character <= '9') value = character - '0';
    if (character >= 'a' && character <= 'z') value = character - 'a' + 10;
    if (character >= 'A' && character <= 'Z') value = character - 'A' + 10;
    return value < radix;
}

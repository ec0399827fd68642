#include "core/text/number_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

// No double has more decimal digits than this.
constexpr int MOST_DIGITS = 767;

// A number as 0.DIGITS times ten to the power of `pointPlace`.
struct Decimal {
    char digits[MOST_DIGITS + 16];
    int count;
    int pointPlace;
};

void ToDecimal(double number, int digits, Decimal& out) {
    // "d.ddde-xx", correctly rounded either way
    char* const buffer = out.digits;
    char* const limit = buffer + sizeof out.digits;
    const std::to_chars_result result =
        digits < 1 ? std::to_chars(buffer, limit, number, std::chars_format::scientific)
                   : std::to_chars(buffer, limit, number, std::chars_format::scientific,
                                   std::min(digits, MOST_DIGITS) - 1);
    char* exponent = std::find(buffer, result.ptr, 'e');
    *result.ptr = 0;
    out.pointPlace = std::atoi(exponent + 1) + 1;

    char* end = std::remove(buffer, exponent, '.');
    while (end > buffer + 1 && end[-1] == '0')
        --end;
    out.count = static_cast<int>(end - buffer);
}

std::string Layout(const Decimal& decimal) {
    const int point = decimal.pointPlace;
    std::string text(decimal.digits, decimal.count);
    // The limit on the right grows with the digits: 1e+21, but 1.5e21 is written out.
    if (point <= -6 || point > decimal.count + 20) {
        if (decimal.count > 1) text.insert(1, ".");
        return text + (point > 0 ? "e+" : "e-") + std::to_string(std::abs(point - 1));
    }
    if (point <= 0) return "0." + std::string(-point, '0') + text;
    if (point < decimal.count) return text.insert(point, ".");
    return text.append(point - decimal.count, '0');
}

} // namespace

char* Dtoa_Format(char* buffer, double number, int digits, size_t bufferSize) {
    if (bufferSize < static_cast<size_t>(std::max(digits, 0)) + 10) return nullptr;
    std::string text;
    if (std::isnan(number)) {
        text = "NaN";
    } else {
        if (std::signbit(number)) text = "-";
        if (std::isinf(number)) {
            text += "Infinity";
        } else if (number == 0) {
            text += "0";
        } else {
            Decimal decimal;
            ToDecimal(std::fabs(number), digits, decimal);
            if (bufferSize < static_cast<size_t>(decimal.count) + 6) return nullptr;
            text += Layout(decimal);
        }
    }
    if (text.size() >= bufferSize) return nullptr;
    std::memcpy(buffer, text.c_str(), text.size() + 1);
    return buffer + text.size();
}

#include "builtins/strings.h"

#include <algorithm>
#include <cstring>

namespace {

size_t NextChar(std::string_view text, size_t offset) {
    const auto lead = static_cast<uint8_t>(text[offset]);
    const size_t length = lead < 0x80 ? 1 : (lead & 0xF8) == 0xF0 ? 4 : lead & 0x20 ? 3 : 2;
    return std::min(offset + length, text.size()); // a text may end in the middle
}

// Most texts are ASCII, which can be passed in blocks.
constexpr size_t BLOCK = 8;
bool IsAsciiBlock(std::string_view text, size_t offset) {
    uint64_t bytes;
    std::memcpy(&bytes, text.data() + offset, BLOCK);
    return !(bytes & 0x8080808080808080);
}

// Passes whole characters until the offset or the count is reached. Answers how many they were.
size_t Walk(std::string_view text, size_t& offset, size_t until, size_t mostChars) {
    size_t passed = 0;
    while (offset < until && passed < mostChars) {
        if (until - offset >= BLOCK && mostChars - passed >= BLOCK && IsAsciiBlock(text, offset)) {
            offset += BLOCK;
            passed += BLOCK;
        } else {
            offset = NextChar(text, offset);
            ++passed;
        }
    }
    return passed;
}

} // namespace

int32_t String_CountChars(std::string_view text) {
    size_t offset = 0;
    return static_cast<int32_t>(Walk(text, offset, text.size(), SIZE_MAX));
}

size_t String_SkipChars(std::string_view text, size_t offset, int32_t count) {
    if (count > 0) Walk(text, offset, text.size(), static_cast<size_t>(count));
    return offset;
}

size_t String_Find(std::string_view text, std::string_view part, size_t offset) {
    for (;;) {
        const size_t found = text.find(part, offset);
        if (found == text.npos) return found;
        Walk(text, offset, found, SIZE_MAX);
        if (offset == found) return found;
    }
}

void String_DeleteChars(std::string& text, int32_t position, int32_t count) {
    if (position < 1 || count < 1) return;
    const size_t start = String_SkipChars(text, 0, position - 1);
    text.erase(start, String_SkipChars(text, start, count) - start);
}

std::string String_Replace(std::string_view text, std::string_view part, std::string_view with, bool all) {
    std::string out;
    size_t offset = 0;
    while (!part.empty()) {
        const size_t found = String_Find(text, part, offset);
        if (found == text.npos) break;
        out.append(text, offset, found - offset).append(with);
        offset = found + part.size();
        if (!all) break;
    }
    return out.append(text, offset, text.npos);
}

#include "builtins/strings.h"

#include <algorithm>
#include <cstring>

#include "value/arguments.h"

namespace {

size_t NextChar(std::string_view text, size_t offset) {
    const auto lead = static_cast<uint8_t>(text[offset]);
    const size_t length = lead < 0x80 ? 1 : (lead & 0xF8) == 0xF0 ? 4 : lead & 0x20 ? 3 : 2;
    return std::min(offset + length, text.size()); // a text may end in the middle
}

// Texts with a few other characters are mostly ASCII all the same, which can be passed in blocks.
constexpr size_t BLOCK = 8;
bool IsAsciiBlock(std::string_view text, size_t offset) {
    uint64_t bytes;
    std::memcpy(&bytes, text.data() + offset, BLOCK);
    return !(bytes & 0x8080808080808080);
}

// Passes whole characters until the offset or the count is reached. Answers how many they were.
size_t Walk(const GameText& text, size_t& offset, size_t until, size_t mostChars) {
    size_t passed = 0;
    if (text.isAscii) {
        passed = std::min(until - offset, mostChars);
        offset += passed;
    }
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

GameText GameText::FromArgument(const RValue* args, int index) {
    const RValue& value = args[index];
    const bool isAscii = value.kind == VALUE_STRING && value.string && value.string->IsAscii();
    if (!isAscii) return GameText(Arg_GetString(args, index));
    return GameText({value.string->Text(), static_cast<size_t>(value.string->Length())}, true);
}

int32_t String_CountChars(const GameText& text) {
    size_t offset = 0;
    return static_cast<int32_t>(Walk(text, offset, text.size(), SIZE_MAX));
}

size_t String_SkipChars(const GameText& text, size_t offset, int32_t count) {
    if (count > 0) Walk(text, offset, text.size(), static_cast<size_t>(count));
    return offset;
}

size_t String_Find(const GameText& text, std::string_view part, size_t offset) {
    for (;;) {
        const size_t found = text.find(part, offset);
        if (found == text.npos) return found;
        Walk(text, offset, found, SIZE_MAX);
        if (offset == found) return found;
    }
}

std::string String_DeleteChars(const GameText& text, int32_t position, int32_t count) {
    std::string rest(text);
    if (position < 1 || count < 1) return rest;
    const size_t start = String_SkipChars(text, 0, position - 1);
    return rest.erase(start, String_SkipChars(text, start, count) - start);
}

std::string String_Replace(const GameText& text, std::string_view part, std::string_view with, bool all) {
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

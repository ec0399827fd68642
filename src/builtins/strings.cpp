#include "builtins/strings.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "value/upcalls.h"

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

// Where every eighth character of a long text begins, as far as anybody has asked. Games walk texts by
// positions, and would otherwise count from the beginning for each. An index belongs to its text, whose
// record notes the index's number, and goes along when the text grows.
class CharIndex {
  public:
    // Null for a text that is counted faster than indexed.
    static CharIndex* Of(const GameText& text);
    static void Drop(uint16_t number);

    size_t OffsetOf(const GameText& text, size_t chars) {
        while (starts.size() <= chars / STRIDE && Extend(text))
            ;
        const size_t known = std::min(chars / STRIDE, starts.size() - 1);
        size_t offset = starts[known];
        Walk(text, offset, text.size(), chars - known * STRIDE);
        return offset;
    }
    size_t CharsBefore(const GameText& text, size_t until) {
        while (starts.back() < until && Extend(text))
            ;
        if (until == text.size()) return count;
        const size_t known = std::upper_bound(starts.begin(), starts.end(), until) - starts.begin() - 1;
        size_t offset = starts[known];
        return known * STRIDE + Walk(text, offset, until, SIZE_MAX);
    }

  private:
    static constexpr size_t STRIDE = 8, SHORTEST = 48;

    [[gnu::noinline]] void FollowGrowth(size_t newSize) {
        // The old end came after fewer characters than the other entries, or in the middle of one.
        if (starts.size() > 1 && starts.back() == size) starts.pop_back();
        count = (starts.size() - 1) * STRIDE;
        size = newSize;
    }
    bool Extend(const GameText& text) {
        size_t offset = starts.back();
        if (offset == text.size()) return false;
        count += Walk(text, offset, text.size(), STRIDE);
        starts.push_back(static_cast<uint32_t>(offset));
        return true;
    }

    std::vector<uint32_t> starts = {0}; // the last one may be the end, after fewer characters
    size_t count = 0;                   // of the characters before the last one
    size_t size = 0;                    // of the text
};

// By their numbers, from 1 on. Texts are still let go of while the program ends, so these stay.
std::vector<CharIndex>& Indexes = *new std::vector<CharIndex>;
std::vector<uint16_t>& UnusedIndexes = *new std::vector<uint16_t>;

[[gnu::noinline]] uint16_t NewIndex() {
    if (!UnusedIndexes.empty()) {
        const uint16_t number = UnusedIndexes.back();
        UnusedIndexes.pop_back();
        return number;
    }
    if (Indexes.size() == UINT16_MAX) return 0;
    Indexes.emplace_back();
    return static_cast<uint16_t>(Indexes.size());
}

CharIndex* CharIndex::Of(const GameText& text) {
    if (!text.record || text.size() < SHORTEST) return nullptr;
    uint16_t& number = text.record->Noted().index;
    if (number == 0) number = NewIndex();
    if (number == 0) return nullptr;
    CharIndex& index = Indexes[number - 1];
    if (index.size != text.size()) index.FollowGrowth(text.size());
    return &index;
}

void CharIndex::Drop(uint16_t number) {
    constexpr size_t WORTH_KEEPING = 64;
    CharIndex& index = Indexes[number - 1];
    index.starts.resize(1);
    if (index.starts.capacity() > WORTH_KEEPING) index.starts.shrink_to_fit();
    index.size = 0;
    UnusedIndexes.push_back(number);
}

} // namespace

void String_DropIndex(uint16_t index) { CharIndex::Drop(index); }

int32_t strings_detail::CountWideChars(const GameText& text, size_t until) {
    size_t offset = 0;
    CharIndex* index = CharIndex::Of(text);
    return static_cast<int32_t>(index ? index->CharsBefore(text, until)
                                      : Walk(text, offset, until, SIZE_MAX));
}

size_t strings_detail::SkipWideChars(const GameText& text, size_t offset, size_t count) {
    if (CharIndex* index = offset == 0 ? CharIndex::Of(text) : nullptr) return index->OffsetOf(text, count);
    Walk(text, offset, text.size(), count);
    return offset;
}

size_t String_Find(const GameText& text, std::string_view part, size_t offset) {
    for (;;) {
        const size_t found = text.find(part, offset);
        if (found == text.npos || text.isAscii) return found;
        Walk(text, offset, found, SIZE_MAX);
        if (offset == found) return found;
    }
}

RefString* String_DeleteChars(const GameText& text, int32_t position, int32_t count) {
    const size_t start = position < 1 ? text.size() : String_SkipChars(text, 0, position - 1);
    const std::string_view behind = text.substr(String_SkipChars(text, start, count));
    char* buffer;
    RefString* rest = RefString_CreateEmpty(static_cast<int>(start + behind.size()), buffer);
    std::copy(behind.begin(), behind.end(), std::copy_n(text.begin(), start, buffer));
    if (text.isAscii) rest->MarkAsAscii();
    return rest;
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

#include "vm/debugging/source_lines.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "script/code.h"

namespace {

bool BeginsCharacter(char byte) { return (byte & 0xC0) != 0x80; }

struct SourceLine {
    int start; // character of its newline, or 0 for the first
    int number;
    std::shared_ptr<std::string> name; // from a #line mark, or null
    const char* text;
};

// Line tables count characters, not bytes.
struct SourceIndex {
    std::vector<SourceLine> lines;
    int characterCount = 0;
};

// "#line NAME NUMBER" names the lines that follow it and counts them anew.
bool ReadLineMark(std::string_view text, std::string_view& name, int& number) {
    constexpr std::string_view MARK = "#line ";
    constexpr std::string_view BLANKS = " \t\r";
    if (!text.starts_with(MARK)) return false;
    text.remove_prefix(MARK.size());
    const size_t nameEnd = text.find_first_of(BLANKS);
    if (nameEnd == text.npos) return false;
    name = text.substr(0, nameEnd);
    text.remove_prefix(std::min(text.find_first_not_of(BLANKS, nameEnd), text.size()));
    return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

SourceIndex IndexLines(const char* source) {
    std::vector<SourceLine> lines{{0, 1, nullptr, source}};
    int character = 0;
    for (const char* at = source; *at; ++at) {
        if (!BeginsCharacter(*at)) continue;
        if (*at == '\n') {
            SourceLine line{character, lines.back().number + 1, lines.back().name, at + 1};
            std::string_view name;
            if (ReadLineMark({at + 1, strcspn(at + 1, "\n")}, name, line.number))
                line.name = std::make_shared<std::string>(name);
            lines.push_back(line);
        }
        ++character;
    }
    return {std::move(lines), character};
}

std::unordered_map<const char*, SourceIndex>& Indexes() {
    static std::unordered_map<const char*, SourceIndex> indexes;
    return indexes;
}

const SourceIndex& IndexOf(const char* source) {
    const auto [index, isNew] = Indexes().try_emplace(source);
    if (isNew) index->second = IndexLines(source);
    return index->second;
}

} // namespace

void Debug_ForgetSourceLines() { Indexes().clear(); }

const LineTableEntry* Debug_FindLineEntry(const VMBuffer* lineTable, int codeOffset) {
    if (!lineTable) return nullptr;
    const std::span entries(reinterpret_cast<const LineTableEntry*>(lineTable->code),
                            static_cast<size_t>(lineTable->size) / sizeof(LineTableEntry));
    const auto next =
        std::upper_bound(entries.begin(), entries.end(), codeOffset,
                         [](int offset, const LineTableEntry& entry) { return offset < entry.codeOffset; });
    return next == entries.begin() ? nullptr : &*(next - 1);
}

int Debug_GetSourceLine(const LineTableEntry* entry, const char* source, std::string* name) {
    if (!entry || !source) return -1;
    const std::vector<SourceLine>& lines = IndexOf(source).lines;
    auto next = std::upper_bound(lines.begin(), lines.end(), entry->sourceOffset,
                                 [](int offset, const SourceLine& line) { return offset < line.start; });
    if (next == lines.begin()) ++next;
    const SourceLine& line = *(next - 1);
    if (name && line.name) *name = *line.name;
    return line.number;
}

const char* Debug_GetSourceLineText(const LineTableEntry* entry, const char* source) {
    static char text[256];
    if (!entry || !source) return "<unknown source line>";
    const auto& [lines, characterCount] = IndexOf(source);
    const int character = std::min(entry->sourceOffset, characterCount - 1);
    // A newline belongs to the line that it ends.
    auto next = std::lower_bound(lines.begin(), lines.end(), character,
                                 [](const SourceLine& line, int offset) { return line.start < offset; });
    if (next == lines.begin()) ++next;
    const char* start = (next - 1)->text;
    const size_t length = std::min(strcspn(start, "\n"), sizeof(text) - 1);
    memcpy(text, start, length);
    text[length] = 0;
    return text;
}

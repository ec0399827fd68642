// Texts by their characters, for the string functions of game code. Game files hold whatever somebody once
// typed, so any bytes will do: the first byte of a character alone says how long it is. Offsets count bytes
// from 0; positions, as game code has them, count characters from 1.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "value/arguments.h"

// A text that knows whether characters can be found by counting bytes, as in most texts.
class GameText : public std::string_view {
  public:
    explicit GameText(std::string_view text) : std::string_view(text) {}
    explicit GameText(const RefString& record)
        : std::string_view(record.View()), isAscii(record.IsAscii()), record(&record) {}
    static GameText FromArgument(const RValue* args, int index) {
        const RValue& value = args[index];
        return value.kind == VALUE_STRING && value.string ? GameText(*value.string)
                                                          : GameText(Arg_GetString(args, index));
    }

    const bool isAscii = false;
    const RefString* const record = nullptr; // of a whole string
};

namespace strings_detail {
int32_t CountWideChars(const GameText& text, size_t offset);
size_t SkipWideChars(const GameText& text, size_t offset, size_t count);
} // namespace strings_detail

// Of those that begin before the offset.
inline int32_t String_CountCharsBefore(const GameText& text, size_t offset) {
    return text.isAscii ? static_cast<int32_t>(offset) : strings_detail::CountWideChars(text, offset);
}
inline int32_t String_CountChars(const GameText& text) { return String_CountCharsBefore(text, text.size()); }

// The offset so many characters further on, at most the end.
inline size_t String_SkipChars(const GameText& text, size_t offset, int32_t count) {
    if (count <= 0) return offset;
    return text.isAscii ? std::min(offset + count, text.size())
                        : strings_detail::SkipWideChars(text, offset, count);
}

// Where `part` stands next, from the beginning of some character on. npos when it does not. It is only found
// where a character begins, however the bytes before may look.
size_t String_Find(const GameText& text, std::string_view part, size_t offset);

// The text as it is when no character has the position.
RefString* String_DeleteChars(const GameText& text, int32_t position, int32_t count);

// Replaces the first place or every place where `part` stands. What was put in is not looked at again.
std::string String_Replace(const GameText& text, std::string_view part, std::string_view with, bool all);

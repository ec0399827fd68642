// Texts by their characters, for the string functions of game code. Game files hold whatever somebody once
// typed, so any bytes will do: the first byte of a character alone says how long it is. Offsets count bytes
// from 0; positions, as game code has them, count characters from 1.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct RValue;

// A text that knows whether characters can be found by counting bytes, as in most texts.
class GameText : public std::string_view {
  public:
    explicit GameText(std::string_view text, bool isAscii = false)
        : std::string_view(text), isAscii(isAscii) {}
    static GameText FromArgument(const RValue* args, int index);

    const bool isAscii;
};

int32_t String_CountChars(const GameText& text);

// The offset so many characters further on, at most the end.
size_t String_SkipChars(const GameText& text, size_t offset, int32_t count);

// Where `part` stands next, from the beginning of some character on. npos when it does not. It is only found
// where a character begins, however the bytes before may look.
size_t String_Find(const GameText& text, std::string_view part, size_t offset);

// The text as it is when no character has the position.
std::string String_DeleteChars(const GameText& text, int32_t position, int32_t count);

// Replaces the first place or every place where `part` stands. What was put in is not looked at again.
std::string String_Replace(const GameText& text, std::string_view part, std::string_view with, bool all);

// Texts by their characters, for the string functions of game code. Game files hold whatever somebody once
// typed, so any bytes will do: the first byte of a character alone says how long it is. Offsets count bytes
// from 0; positions, as game code has them, count characters from 1.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

int32_t String_CountChars(std::string_view text);

// The offset so many characters further on, at most the end.
size_t String_SkipChars(std::string_view text, size_t offset, int32_t count);

// Where `part` stands next, from the beginning of some character on. npos when it does not. It is only found
// where a character begins, however the bytes before may look.
size_t String_Find(std::string_view text, std::string_view part, size_t offset);

// Does nothing when no character has the position.
void String_DeleteChars(std::string& text, int32_t position, int32_t count);

// Replaces the first place or every place where `part` stands. What was put in is not looked at again.
std::string String_Replace(std::string_view text, std::string_view part, std::string_view with, bool all);

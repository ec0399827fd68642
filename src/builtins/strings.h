// Work on texts that the string functions of game code and other folders share. Positions count characters
// from 1.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Leaves the text as it is when the index is none of its characters.
void String_DeleteChars(std::string& text, int32_t index, int32_t count);

// Replaces the first place or every place where `part` stands. What was put in is not looked at again.
void String_Replace(std::string& out, std::string_view text, std::string_view part, std::string_view with,
                    bool all);

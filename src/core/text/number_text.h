// Numbers as the script-object functions write them: the shortest text that reads back as the same number.
#pragma once

#include <cstddef>

// Writes the number and a zero byte. With `digits` below 1 as many digits as it takes, else that many at
// most. Answers where the zero byte stands, or null when the text might not fit.
char* Dtoa_Format(char* buffer, double number, int digits, size_t bufferSize);

// How many arguments the built-in functions take. The tables have a number for each, but game code can ask
// for it, so it stays also where it is not the whole truth.
#pragma once

#include <climits>
#include <optional>
#include <string_view>

constexpr int ANY_NUMBER = INT_MAX;

struct ArgumentCounts {
    int fewest, most;
};

// Nothing for functions that can do with any number, and for those that only other platforms have.
std::optional<ArgumentCounts> Function_ArgumentCounts(std::string_view name);

// All built-in functions, by family, in the order in which they are registered. A function's place in it is
// its id, which lasts for one run: games know functions by name. InitZVLFunctions puts the routines behind
// the names.
#pragma once

#include <span>
#include <string>
#include <vector>

// Some functions exist only in games of a certain make.
enum class FunctionCondition {
    always,
    layerGames, // games with room layers, cameras and sequences
    noStore,    // not when the game is sold through a store that checks the program
};

struct FunctionName {
    std::string name;
    int argumentCount = 0; // only of a function of other platforms; all others have theirs in their row
    FunctionCondition condition = FunctionCondition::always;
};

struct FunctionFamily {
    const char* label; // as the start-up log shows it
    std::vector<FunctionName> names;
};

// The first family is registered before a game is known, the others when its header has been read.
std::span<const FunctionFamily> Function_Order();

// The one fixed order of all built-in functions. A function's place in it is its id, so a name is never
// moved, and a new one goes to the end of its family. InitZVLFunctions puts the routines behind the
// names.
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
    int argumentCount; // -1: any number
    FunctionCondition condition;
};

struct FunctionFamily {
    const char* label; // as the start-up log shows it
    std::vector<FunctionName> names;
};

// The first family is registered before a game is known, the others when its header has been read.
std::span<const FunctionFamily> Function_Order();

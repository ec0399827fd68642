// Functions of native libraries that a game brings along. One is defined once, by the names of library and
// symbol and the kinds of its arguments, and called by the index that this gives. Numbers travel as doubles
// and texts as pointers, unless the function is written like a built-in one and takes the values themselves.
#pragma once

#include <bitset>
#include <string>

class CInstance;
class HostLibrary;
struct RValue;

constexpr int DLL_MOST_ARGUMENTS = 16;
constexpr int DLL_MOST_MIXED_ARGUMENTS = 4; // more must all be numbers

struct LibrarySignature {
    int argumentCount = 0;
    std::bitset<DLL_MOST_ARGUMENTS> argumentIsText;
    bool resultIsText = false;
};

extern bool LibraryCallsSkipped; // by the command line; functions that take values are called all the same

// From the save area, the game's folder or the system. Null, with a line in the log, when it does not load.
const HostLibrary* DLL_Load(const char* library);
// The index; -1 when the library or the symbol is missing, or the signature cannot be called.
int DLL_Define(const char* library, const char* symbol, const LibrarySignature& signature);
// A function that cannot be called as it is asked answers 0.
void DLL_Call(CInstance* self, CInstance* other, int index, int argc, RValue* args, RValue& result);
void DLL_Free(const char* library); // its functions answer 0 until they are defined again
void DLL_ForgetFunctions();         // when a game ends. Its libraries stay, since they may have threads

// Calls a function of the first library of "one|other" that the game has, before the graphics start.
void Extension_PreGraphicsInit(const std::string& libraries, const char* symbol, const char* argument);

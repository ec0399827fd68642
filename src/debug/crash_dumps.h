// Evidence of a crash, for machines where nobody watches: the game's call stack on standard output, and a
// text file with the signal, the registers, both call stacks and the loaded modules. The process then ends
// with code 1.
#pragma once

#include <string>

// A full dump also has the map of the memory and the bytes on the stack. Without a folder the dump goes into
// the save area.
void CrashDump_Install(bool full, const std::string& folder);
void CrashDump_SetSaveArea(const std::string& folder); // as soon as a game has one

// Which places on the disk game code may touch. A name stands for a file of the game's folder when it is
// read, and of the game's save area when it is written, whatever folder the player has started the game from.
// Anything else must have been granted. Every name that comes from game code passes one of the two resolvers;
// whoever gets an empty path from them must fail as if there were no such file. For any thread.
#pragma once

#include <string>
#include <vector>

#include "core/threads.h"

// The path to read a file from.
std::string LoadSave_ResolveReadPath(const char* name);

// The path to write a file to. Also the place to look for what the game has written: whoever only looks is
// refused without a message.
enum class SaveAccess { write, look };
std::string LoadSave_ResolveSavePath(const char* name, SaveAccess access = SaveAccess::write);

// A game may ask for the whole disk, by an option that only its developer can set.
extern bool SandboxSwitchedOff;

// --- places that were granted: files that the player has chosen in a dialog, and what extensions add. They
// stay granted when another game follows in the same process ---

struct PathList {
    struct Entry {
        std::string path;
        bool isDirectory; // grants all that lies in it
    };
    Mutex mutex{"PathList"};
    std::vector<Entry> entries;
};
extern PathList& ReadGrants;
extern PathList& WriteGrants;

void PathList_Add(PathList& list, const std::string& path, bool isDirectory);
bool PathList_HasDirectoryPrefix(PathList& list, const std::string& path);
bool PathList_Contains(PathList& list, const std::string& path); // files without regard to letter case

// The parts of a path, and folders on the disk. Paths are taken as they are: what comes from game code has
// passed the sandbox before. Names may hold "/" and "\".
#pragma once

#include <string>
#include <string_view>

// --- parts ---
std::string Path_GetFileName(std::string_view path);                      // after the last separator
std::string Path_GetDirectory(std::string_view path, bool withSeparator); // before it
size_t Path_FindExtension(std::string_view path);     // its dot, or npos: those of folders do not count
std::string Path_GetExtension(std::string_view path); // with its dot
std::string Path_GetDrive(std::string_view path);     // "C:", of a path from another system

// --- the disk ---
bool Path_IsDirectory(const std::string& path);
bool Path_CreateDirectory(const std::string& path);       // and its missing parents; true when it exists
bool File_CreateParentDirectory(const std::string& path); // the folder for a file
// With all that is in it. Links are removed, never followed. False when something could not be deleted, which
// ends the work.
bool Path_RemoveDirectoryTree(const std::string& path);

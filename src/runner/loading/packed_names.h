// Some stores and archives keep no folders. They pack them into the names of files: "maps@desert@one.txt" is
// "one.txt" in the folder "desert" in the folder "maps".
#pragma once

#include <string>

// Puts such files of a folder where they belong. Never replaces a file.
void UnpackFileNames(const std::string& folder);

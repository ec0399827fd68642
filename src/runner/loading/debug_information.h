// The file of debug information that a developer's build puts beside the game: for each piece of code its
// source and which instructions belong to which line. With it error reports name lines. Games run as well
// without.
#pragma once

#include <string>

void DebugInformation_Load(const std::string& gameFile); // says why when there is a damaged one, and goes on
void DebugInformation_Free();

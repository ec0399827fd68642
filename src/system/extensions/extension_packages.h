// Extension packages: bundles of libraries and scripts in a game's data file, whose functions game code calls
// by name like built-in ones. Each file may name a function for the start of a game and one for its end. A
// library that cannot be loaded costs a line in the log: its functions answer 0, and the game runs.
#pragma once

#include "files/formats/ini_file.h"

class ByteReader;

bool Extension_Load(ByteReader chunk, const ByteReader& file); // the EXTN chunk, whose texts must stay
bool Extension_Prepare(); // loads the libraries and binds their functions
void Extension_FreeAll();

// False, after a runtime error, when a function that a file names is missing.
bool Extension_RunInitialisers();
bool Extension_RunFinalisers();

extern IniFile ExtensionOptions; // options.ini, which has a section for each package

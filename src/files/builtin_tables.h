// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable TextFile_Builtins();   // file_text_*
BuiltinTable BinaryFile_Builtins(); // file_bin_*
BuiltinTable File_Builtins();       // whole files and folders
BuiltinTable FileSearch_Builtins(); // file_find_*
BuiltinTable FileName_Builtins();   // filename_*, and the environment
BuiltinTable Ini_Builtins();
BuiltinTable BufferFile_Builtins(); // buffer_save*, buffer_load*, but not the queued ones
BuiltinTable Json_Builtins();
BuiltinTable SecureMap_Builtins(); // ds_map_secure_*
BuiltinTable Import_Builtins();    // load_csv, zip_unzip
BuiltinTable Highscore_Builtins();

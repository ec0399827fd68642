// The developer's choices for a game: the data file's OPTN chunk, and options.ini beside the file, which
// counts before the window opens. Most of them are settings of other folders and are put there; the rest
// stands here.
#pragma once

#include <string>

class ByteReader;

extern bool GameOptions_AltEnterSwitches; // between the window and the full screen
extern bool GameOptions_FreezeWhenInactive;
extern bool GameOptions_Audio;
extern int GameVersionMajor, GameVersionMinor; // as the developer counts

bool Option_Load(ByteReader chunk, const ByteReader& file);
void Options_ReadIni(const std::string& path); // it need not exist

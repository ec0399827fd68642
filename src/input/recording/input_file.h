// "-record" writes what every frame sees of keyboard and mouse into a file; "-playback" shows a game those
// frames in place of the player's. The file holds neither the random seed nor pads.
#pragma once

#include <string>

struct InputFileNames {
    std::string record;
    std::string playback; // wins over the other
};
extern InputFileNames InputFiles; // from the command line

void InputFile_Open();
void InputFile_Close();

inline bool InputFile_IsPlayedBack() { return !InputFiles.playback.empty(); }
void InputFile_ReadFrame();  // after the last whole one, the input stays as it is
void InputFile_WriteFrame(); // does nothing unless it records

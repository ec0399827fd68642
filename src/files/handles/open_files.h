// What game code has left open. At the end of a game it is closed as the game would have done it, so that
// nothing is lost which the player believes to be saved.
#pragma once

struct LoadSaveFile;

void FileText_Visit(void (*visit)(LoadSaveFile&));
void FileBin_Visit(void (*visit)(LoadSaveFile&));
void FileText_CloseAll();
void FileBin_CloseAll();
void Ini_Close();
void FileSearch_Close();

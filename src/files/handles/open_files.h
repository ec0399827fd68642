// What game code has left open when the game ends. It may be half a save, so it replaces no older one: it is
// dropped, and the log names what the game has written to. Only binary files are closed as the game would
// have done it, unless an error or the like has ended the game.
#pragma once

void FileText_CloseAll(); // saves nothing
void FileBin_CloseAll();  // saves them
void FileBin_DropAll();
void Ini_Drop();
void FileSearch_Close();

// Files that are read and written piece by piece, as game code does. They live in memory: the disk is read
// when one is opened and written when it is closed, at the end of the game at the latest. Two that were
// opened by the same name know nothing of each other.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct LoadSaveFile {
    std::vector<uint8_t> bytes;
    size_t position = 0;
    bool writeBack = false;    // when it is closed
    std::string writeBackName; // as it was given, for the sandbox
    int64_t begunIn = 0;       // the CodeTurn; 0 when it goes on at the end of what is there
    bool isHalf = false;       // the game was stopped before it could write the rest
};

// Of a mode only the letters count: "r" reads what is there; "w", "a" and "+" write on closing; "a" keeps
// what is there and goes on at its end; "t" skips the mark that some editors put before a text. Null when
// there is nothing to read, or when the file may not be written.
std::unique_ptr<LoadSaveFile> LoadSaveFile_Open(const char* name, const char* mode);
// False, after a message, when what was written could not be saved.
bool LoadSaveFile_Close(std::unique_ptr<LoadSaveFile> file);
// Game code is stopped in its middle. What it has begun in this turn may be half a file, and replaces no
// older one at the end unless the game's own handler of errors writes on in it.
void LoadSaveFile_Interrupt(LoadSaveFile& file);
// First the one for all files, then the other, before any is closed: a whole file that was left open counts
// as an older one, too, and half a file is better than none.
void LoadSaveFile_SaveWhole(LoadSaveFile& file);
void LoadSaveFile_LookForOlder(LoadSaveFile& file);
void LoadSaveFile_CloseAtEnd(std::unique_ptr<LoadSaveFile> file); // for what game code has left open

int LoadSaveFile_ReadByte(LoadSaveFile& file); // -1 at the end
size_t LoadSaveFile_ReadBlock(void* destination, size_t elementSize, size_t count, LoadSaveFile& file);
// Skips white space, then reads a number. Answers how many characters belonged to it, 0 for none.
size_t LoadSaveFile_ReadReal(LoadSaveFile& file, double& value);
size_t LoadSaveFile_Write(const void* data, size_t elementSize, size_t count, LoadSaveFile& file);
size_t LoadSaveFile_WriteText(LoadSaveFile& file, const char* text); // line ends become CR LF

size_t LoadSaveFile_Seek(LoadSaveFile& file, int64_t offset, int origin); // SEEK_SET, SEEK_CUR, SEEK_END
bool LoadSaveFile_IsEOF(const LoadSaveFile& file);
bool LoadSaveFile_IsEOLN(const LoadSaveFile& file); // at the end of a line or of the file

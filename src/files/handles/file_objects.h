// Files that are read and written piece by piece, as game code does. They live in memory: the disk is read
// when one is opened and written when it is closed, so a file that nobody closes is lost. Two that were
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
    bool dirty = false;        // something was written since it was opened
};

// Of a mode only the letters count: "r" reads what is there; "w", "a" and "+" write on closing; "a" keeps
// what is there and goes on at its end; "t" skips the mark that some editors put before a text. Null when
// there is nothing to read, or when the file may not be written.
std::unique_ptr<LoadSaveFile> LoadSaveFile_Open(const char* name, const char* mode);
void LoadSaveFile_Close(std::unique_ptr<LoadSaveFile> file);
void LoadSaveFile_Drop(std::unique_ptr<LoadSaveFile> file); // what was written is lost, as the log says
void LoadSaveFile_ReportLost(const std::string& name);      // also of settings

int LoadSaveFile_ReadByte(LoadSaveFile& file); // -1 at the end
size_t LoadSaveFile_ReadBlock(void* destination, size_t elementSize, size_t count, LoadSaveFile& file);
// Skips white space, then reads a number. Answers how many characters belonged to it, 0 for none.
size_t LoadSaveFile_ReadReal(LoadSaveFile& file, double& value);
size_t LoadSaveFile_Write(const void* data, size_t elementSize, size_t count, LoadSaveFile& file);
size_t LoadSaveFile_WriteText(LoadSaveFile& file, const char* text); // line ends become CR LF

size_t LoadSaveFile_Seek(LoadSaveFile& file, int64_t offset, int origin); // SEEK_SET, SEEK_CUR, SEEK_END
bool LoadSaveFile_IsEOF(const LoadSaveFile& file);
bool LoadSaveFile_IsEOLN(const LoadSaveFile& file); // at the end of a line or of the file

// The file_text functions: files that game code reads or writes line by line.
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "core/consoles.h"
#include "files/builtin_tables.h"
#include "files/handles/file_handles.h"
#include "files/handles/file_objects.h"
#include "files/handles/open_files.h"
#include "files/load_save.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"

namespace {

using Text = std::string_view; // ends in a zero byte

FileHandles<LoadSaveFile> TextFiles;

// Null after a runtime error.
LoadSaveFile* FileOf(int handle, bool toWrite) {
    LoadSaveFile* file = TextFiles.Get(handle);
    if (file && file->writeBack == toWrite) return file;
    Error_Raise(toWrite ? "File not opened for writing." : "File is not opened for reading.");
    return nullptr;
}
LoadSaveFile* FileToRead(int handle) { return FileOf(handle, false); }
LoadSaveFile* FileToWrite(int handle) { return FileOf(handle, true); }

// --- opening and closing -----------------------------------------------------------------------------------

int Open(Text name, const std::string& path, const char* mode) {
    if (!TextFiles.HasFree()) return -1;
    std::unique_ptr<LoadSaveFile> file = LoadSaveFile_Open(path.c_str(), mode);
    if (!file) {
        DebugConsole.Output("ERROR!!! :: Failed to open file: %s\n", name.data());
        return -1;
    }
    return TextFiles.Add(std::move(*file));
}

int OpenToRead(Text name) { return Open(name, LoadSave_FindFile(name.data()), "rt"); }
int OpenToWrite(Text name) { return Open(name, std::string(name), "w"); }
int OpenToAppend(Text name) {
    // Of a file that came with the game a copy goes on, in the save area.
    const std::string path = LoadSave_FindFile(name.data());
    return Open(name, path.empty() ? std::string(name) : path, "a+");
}

void OpenFromString(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    if (RValue_GetKind(args[0]) != VALUE_STRING) {
        DebugConsole.Output("ERROR!!! :: wrong type for filename\n");
        return;
    }
    if (!TextFiles.HasFree()) return;
    const Text text = RValue_GetText(args[0]);
    result.real = TextFiles.Add({.bytes = {text.begin(), text.end()}});
}

void Close(int handle) {
    constexpr int LAST_HANDLE = 31;
    if (std::unique_ptr<LoadSaveFile> file = TextFiles.Take(handle))
        LoadSaveFile_Close(std::move(file));
    else if (handle < 1 || handle > LAST_HANDLE)
        Error_Raise("Trying to close text file that has not been opened.");
}

// --- reading -----------------------------------------------------------------------------------------------

std::string ReadString(int handle) {
    LoadSaveFile* file = FileToRead(handle);
    std::string text;
    while (file && !LoadSaveFile_IsEOLN(*file))
        text += static_cast<char>(LoadSaveFile_ReadByte(*file));
    return text;
}

std::string ReadLine(int handle) {
    LoadSaveFile* file = FileToRead(handle);
    std::string text;
    while (file && !LoadSaveFile_IsEOF(*file) && !text.ends_with('\n'))
        text += static_cast<char>(LoadSaveFile_ReadByte(*file));
    return text;
}

double ReadReal(int handle) {
    double number = 0;
    if (LoadSaveFile* file = FileToRead(handle)) LoadSaveFile_ReadReal(*file, number);
    return number;
}

bool IsAtEnd(int handle) {
    const LoadSaveFile* file = FileToRead(handle);
    return !file || LoadSaveFile_IsEOF(*file);
}
bool IsAtLineEnd(int handle) {
    const LoadSaveFile* file = FileToRead(handle);
    return !file || LoadSaveFile_IsEOLN(*file);
}

// --- writing -----------------------------------------------------------------------------------------------

void WriteString(int handle, Text text) {
    if (LoadSaveFile* file = FileToWrite(handle)) LoadSaveFile_WriteText(*file, text.data());
}
void WriteReal(int handle, double number) {
    constexpr int USUAL_DIGITS = 6, MOST_DIGITS = 17; // any number comes back from so many
    char text[32];
    for (int digits = USUAL_DIGITS; digits <= MOST_DIGITS; ++digits) {
        std::snprintf(text, sizeof text, "%.*g ", digits, number);
        if (std::strtod(text, nullptr) == number) break;
    }
    WriteString(handle, text);
}
void WriteLineEnd(int handle) { WriteString(handle, "\r\n"); }

constexpr BuiltinRow TABLE[] = {
    {"file_text_open_from_string", OpenFromString, 1},
    {"file_text_open_read", PlainRoutine<OpenToRead>, 1},
    {"file_text_open_write", PlainRoutine<OpenToWrite>, 1},
    {"file_text_open_append", PlainRoutine<OpenToAppend>, 1},
    {"file_text_close", PlainRoutine<Close>, 1},
    {"file_text_read_string", PlainRoutine<ReadString>, 1},
    {"file_text_read_real", PlainRoutine<ReadReal>, 1},
    {"file_text_readln", PlainRoutine<ReadLine>, 1},
    {"file_text_eof", PlainRoutine<IsAtEnd>, 1},
    {"file_text_eoln", PlainRoutine<IsAtLineEnd>, 1},
    {"file_text_write_string", PlainRoutine<WriteString>, 2},
    {"file_text_write_real", PlainRoutine<WriteReal>, 2},
    {"file_text_writeln", PlainRoutine<WriteLineEnd>, 1},
};

} // namespace

BuiltinTable TextFile_Builtins() { return TABLE; }

void FileText_CloseAll() { TextFiles.TakeAll(LoadSaveFile_Drop); }

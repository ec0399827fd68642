// The file_bin functions: files that game code reads and writes byte by byte.
#include <cstdio>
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

enum BinaryFileMode { BINARY_READ = 0, BINARY_WRITE = 1, BINARY_BOTH = 2 };

struct BinaryFile {
    std::string path;
    int mode = BINARY_READ;
    std::unique_ptr<LoadSaveFile> file;
};
FileHandles<BinaryFile> BinaryFiles;

// Null after a runtime error.
BinaryFile* OpenFileOf(int handle, const char* error = "File is not opened.") {
    BinaryFile* open = BinaryFiles.Get(handle);
    if (!open) Error_Raise("%s", error);
    return open;
}

std::unique_ptr<LoadSaveFile> OpenFile(const std::string& path, const char* mode) {
    std::unique_ptr<LoadSaveFile> file = LoadSaveFile_Open(path.c_str(), mode);
    if (!file) DebugConsole.Output("Error opening binary file %s\n", path.c_str());
    return file;
}

int Open(std::string_view name, int mode) {
    if (!BinaryFiles.HasFree()) return -1;
    std::string path = LoadSave_FindFile(name.data());
    if (path.empty()) path = name;
    if (mode != BINARY_READ && mode != BINARY_WRITE) mode = BINARY_BOTH;
    constexpr const char* MODES[] = {"rb", "wb", "rw"};
    std::unique_ptr<LoadSaveFile> file = OpenFile(path, MODES[mode]);
    return file ? BinaryFiles.Add({path, mode, std::move(file)}) : -1;
}

void Rewrite(int handle) {
    BinaryFile* open = OpenFileOf(handle, "Trying to rewrite unopened file.");
    if (!open) return;
    if (std::unique_ptr<LoadSaveFile> empty = OpenFile(open->path, "wb+")) {
        open->file = std::move(empty);
        open->mode = BINARY_WRITE;
    }
}

void Close(int handle) {
    if (OpenFileOf(handle, "Trying to close unopened file."))
        LoadSaveFile_Close(std::move(BinaryFiles.Take(handle)->file));
}

size_t Position(int handle) {
    const BinaryFile* open = OpenFileOf(handle);
    return open ? open->file->position : 0;
}
size_t Size(int handle) {
    const BinaryFile* open = OpenFileOf(handle);
    return open ? open->file->bytes.size() : 0;
}
void Seek(int handle, int position) {
    if (BinaryFile* open = OpenFileOf(handle)) LoadSaveFile_Seek(*open->file, position, SEEK_SET);
}

int ReadByte(int handle) {
    const BinaryFile* open = OpenFileOf(handle);
    if (!open) return 0;
    const int byte = open->mode == BINARY_WRITE ? -1 : LoadSaveFile_ReadByte(*open->file);
    if (byte >= 0) return byte;
    Error_Raise("Error reading byte.");
    return 0;
}
void WriteByte(int handle, int value) {
    const BinaryFile* open = OpenFileOf(handle);
    if (!open || open->mode == BINARY_READ) return;
    const auto byte = static_cast<uint8_t>(value);
    LoadSaveFile_Write(&byte, 1, 1, *open->file);
}

constexpr BuiltinRow TABLE[] = {
    {"file_bin_open", PlainRoutine<Open>, 2},          {"file_bin_rewrite", PlainRoutine<Rewrite>, 1},
    {"file_bin_close", PlainRoutine<Close>, 1},        {"file_bin_position", PlainRoutine<Position>, 1},
    {"file_bin_size", PlainRoutine<Size>, 1},          {"file_bin_seek", PlainRoutine<Seek>, 2},
    {"file_bin_read_byte", PlainRoutine<ReadByte>, 1}, {"file_bin_write_byte", PlainRoutine<WriteByte>, 2},
};

} // namespace

BuiltinTable BinaryFile_Builtins() { return TABLE; }

void FileBin_DropAll() {
    BinaryFiles.TakeAll([](auto open) { LoadSaveFile_Drop(std::move(open->file)); });
}
void FileBin_CloseAll() {
    BinaryFiles.TakeAll([](auto open) { LoadSaveFile_Close(std::move(open->file)); });
}

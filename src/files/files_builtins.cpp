// Whole files and folders. Games change only what lies in their save area; what came with them is found, but
// stays as it is.
#include <string>
#include <string_view>

#include "core/consoles.h"
#include "files/builtin_tables.h"
#include "files/disk_paths.h"
#include "files/file_attributes.h"
#include "files/load_save.h"
#include "files/sandbox.h"
#include "host/os/files.h"
#include "script/builtin_parameters.h"

namespace {

using Name = std::string_view; // ends in a zero byte

// --- files -------------------------------------------------------------------------------------------------

bool FileExists(Name name) { return !LoadSave_FindFile(name.data()).empty(); }
bool DeleteFile(Name name) { return LoadSave_DeleteFile(name.data()); }

// Answers nothing at all when the game has written no such file.
void RenameFile(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const char *name = Arg_GetString(args, 0), *newName = Arg_GetString(args, 1);
    if (!LoadSave_SaveFileExists(name)) return;
    const std::string path = LoadSave_ResolveSavePath(name), newPath = LoadSave_ResolveSavePath(newName);
    result = RValue::Real(!newPath.empty() && Host_Rename(path, newPath));
}

int CopyFile(Name source, Name destination) {
    constexpr int COPIED = 0, FAILED = -1;
    const auto bytes = LoadSave_ReadWholeFile(LoadSave_FindFile(source.data()));
    if (!bytes) {
        DebugConsole.Output("Unable to open source file %s\n", source.data());
        return FAILED;
    }
    if (LoadSave_WriteFile(destination.data(), bytes->data(), bytes->size())) return COPIED;
    DebugConsole.Output("Unable to open destination file %s\n", destination.data());
    return FAILED;
}

int GetAttributes(Name name, int wanted) {
    HostFileInfo info = Host_GetFileInfo(LoadSave_ResolveSavePath(name.data(), SaveAccess::look));
    if (!info.exists) info = Host_GetFileInfo(LoadSave_ResolveReadPath(name.data()));
    return File_GetAttributes(info) & wanted;
}

// --- folders -----------------------------------------------------------------------------------------------

bool CreateFolder(Name name) { return Path_CreateDirectory(LoadSave_ResolveSavePath(name.data())); }

void DestroyFolder(Name name) { Path_RemoveDirectoryTree(LoadSave_ResolveSavePath(name.data())); }

bool FolderExists(Name name) {
    return Path_IsDirectory(LoadSave_ResolveSavePath(name.data(), SaveAccess::look)) ||
           Path_IsDirectory(LoadSave_ResolveReadPath(name.data()));
}

constexpr BuiltinRow TABLE[] = {
    {"file_exists", PlainRoutine<FileExists>, 1},
    {"file_delete", PlainRoutine<DeleteFile>, 1},
    {"file_rename", RenameFile, 2},
    {"file_copy", PlainRoutine<CopyFile>, 2},
    {"file_attributes", PlainRoutine<GetAttributes>, 2},
    {"directory_exists", PlainRoutine<FolderExists>, 1},
    {"directory_create", PlainRoutine<CreateFolder>, 1},
    {"directory_destroy", PlainRoutine<DestroyFolder>, 1},
};

} // namespace

BuiltinTable File_Builtins() { return TABLE; }

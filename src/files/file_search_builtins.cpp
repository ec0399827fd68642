// The file_find functions: one search at a time, over what the game has written and what came with it.
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "files/builtin_tables.h"
#include "files/disk_paths.h"
#include "files/file_attributes.h"
#include "files/handles/open_files.h"
#include "files/load_save.h"
#include "files/sandbox.h"
#include "host/os/files.h"
#include "script/builtin_parameters.h"

namespace {

std::vector<std::string> FoundNames;
size_t NextName = 0;

bool IsWanted(const HostFileInfo& info, int attributes) {
    const int own = File_GetAttributes(info);
    if (info.folder) return attributes & ATTRIBUTE_FOLDER;
    return info.exists && ((attributes & ~ATTRIBUTE_FOLDER) == 0 || (attributes & own) != 0);
}

void Collect(const std::string& mask, int attributes) {
    std::vector<HostFolderEntry> entries;
    const std::string folder = Path_GetDirectory(mask, true);
    if (folder.empty() || !Host_ListFolder(folder, Path_GetFileName(mask), entries)) return;
    const std::unordered_set<std::string> before(FoundNames.begin(), FoundNames.end());
    for (const HostFolderEntry& entry : entries)
        if (IsWanted(entry.info, attributes) && !LoadSave_IsUnfinished(entry.name) &&
            !before.contains(entry.name))
            FoundNames.push_back(entry.name);
}

std::string FindNext() { return NextName < FoundNames.size() ? FoundNames[NextName++] : ""; }

std::string FindFirst(std::string_view mask, int attributes) {
    FileSearch_Close();
    Collect(LoadSave_ResolveSavePath(mask.data(), SaveAccess::look), attributes);
    Collect(LoadSave_ResolveReadPath(mask.data()), attributes);
    return FindNext();
}

constexpr BuiltinRow TABLE[] = {
    {"file_find_first", PlainRoutine<FindFirst>, 2},
    {"file_find_next", PlainRoutine<FindNext>, 0},
    {"file_find_close", PlainRoutine<FileSearch_Close>, 0},
};

} // namespace

BuiltinTable FileSearch_Builtins() { return TABLE; }

void FileSearch_Close() {
    FoundNames.clear();
    NextName = 0;
}

#include "files/disk_paths.h"

#include <vector>

#include "host/os/files.h"

namespace {

constexpr char SEPARATORS[] = "/\\";

// With a "/" at its end the name of a link would mean the folder behind it.
std::string WithoutLastSeparator(const std::string& path) {
    return path.substr(0, path.find_last_not_of(SEPARATORS) + 1);
}

} // namespace

// --- parts -------------------------------------------------------------------------------------------------

std::string Path_GetFileName(std::string_view path) {
    return std::string(path.substr(path.find_last_of(SEPARATORS) + 1)); // nowhere is -1
}

std::string Path_GetDirectory(std::string_view path, bool withSeparator) {
    const size_t separator = path.find_last_of(SEPARATORS);
    if (separator == path.npos) return {};
    return std::string(path.substr(0, separator + withSeparator));
}

size_t Path_FindExtension(std::string_view path) {
    const size_t place = path.find_last_of("./\\");
    return place != path.npos && path[place] == '.' ? place : path.npos;
}

std::string Path_GetExtension(std::string_view path) {
    const size_t dot = Path_FindExtension(path);
    return dot == path.npos ? "" : std::string(path.substr(dot));
}

std::string Path_GetDrive(std::string_view path) {
    return path.size() > 1 && path[1] == ':' ? std::string(path.substr(0, 2)) : "";
}

// --- the disk ----------------------------------------------------------------------------------------------

bool Path_IsDirectory(const std::string& path) { return Host_GetFileInfo(path).folder; }

bool Path_CreateDirectory(const std::string& path) {
    const std::string folder = WithoutLastSeparator(path);
    if (folder.empty()) return !path.empty(); // the root
    if (Path_IsDirectory(folder)) return true;
    // Another thread may be faster.
    return File_CreateParentDirectory(folder) && (Host_MakeFolder(folder) || Path_IsDirectory(folder));
}

bool File_CreateParentDirectory(const std::string& path) {
    return Path_CreateDirectory(Path_GetDirectory(path, true));
}

bool Path_RemoveDirectoryTree(const std::string& path) {
    const std::string folder = WithoutLastSeparator(path);
    const HostFileInfo info = Host_GetFileInfo(folder);
    if (info.link) return bool(Host_DeleteFile(folder));
    if (info.readOnly) static_cast<void>(Host_SetWritable(folder)); // else its files cannot be deleted
    std::vector<HostFolderEntry> entries;
    if (folder.empty() || !Host_ListFolder(folder, "*", entries)) return false;
    for (const HostFolderEntry& entry : entries) {
        const std::string inside = folder + "/" + entry.name;
        if (entry.info.folder ? !Path_RemoveDirectoryTree(inside) : !Host_DeleteFile(inside)) return false;
    }
    return bool(Host_RemoveFolder(folder));
}

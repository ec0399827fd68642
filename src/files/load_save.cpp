#include "files/load_save.h"

#include <cerrno>
#include <cstdint>
#include <unordered_set>

#include "core/consoles.h"
#include "core/threads.h"
#include "files/disk_paths.h"
#include "files/sandbox.h"
#include "host/os/files.h"
#include "host/os/process.h"

namespace {

constexpr std::string_view UNFINISHED = ".saving-"; // and a UUID

HostResult WriteToDevice(const std::string& path, const void* data, size_t length) {
    HostFile file;
    if (const HostResult opened = file.Open(path, "wb"); !opened) return opened;
    const HostResult written = file.Write(data, length), closed = file.Close();
    return written ? closed : written;
}

// Since the program began: a folder is not read through for each of a thousand saves.
bool IsFirstSaveIn(const std::string& folder) {
    // Never destroyed, as threads may go on while the process ends.
    static auto& mutex = *new Mutex("SavedFolders");
    static auto& folders = *new std::unordered_set<std::string>;
    ScopedLock lock(mutex);
    return folders.insert(folder).second;
}

// What a game left that was killed while it saved. One that is still at it holds the lock.
void RemoveStaleSaves(const std::string& folder) {
    std::vector<HostFolderEntry> entries;
    if (!Host_ListFolder(folder, std::string(UNFINISHED) + "*", entries)) return;
    for (const HostFolderEntry& entry : entries) {
        HostFile file;
        if (LoadSave_IsUnfinished(entry.name) && file.Open(folder + entry.name, "rb") && file.TryLock())
            static_cast<void>(Host_DeleteFile(folder + entry.name));
    }
}

// Whoever else saves there for the first time takes the new file for a stale one until it is locked.
HostResult CreateUnfinished(const std::string& folder, HostFile& file, std::string& path) {
    for (int attempt = 0; attempt < 10; ++attempt) { // some disks know no locks
        path = folder + std::string(UNFINISHED) + Host_NewUuid();
        HostFile created;
        if (const HostResult opened = created.Open(path, "wbx"); !opened) return opened;
        if (created.TryLock() && Host_GetExactFileInfo(path).exists) {
            file = std::move(created);
            return {};
        }
        static_cast<void>(Host_DeleteFile(path));
    }
    return {EBUSY};
}

// The old file stays whole until the new one has all its bytes, so that neither a full disk nor a crash takes
// both.
HostResult Replace(const std::string& path, const void* data, size_t length, bool waitForDisk) {
    if (path.empty()) return {ELOOP};
    const HostFileInfo old = Host_GetExactFileInfo(path);
    if (old.device) return WriteToDevice(path, data, length); // has nothing to lose
    const std::string folder = Path_GetDirectory(path, true);
    if (IsFirstSaveIn(folder)) RemoveStaleSaves(folder);
    std::string unfinished;
    HostFile file;
    HostResult result = CreateUnfinished(folder, file, unfinished);
    if (result) result = file.Write(data, length);
    if (result) result = waitForDisk ? file.Sync() : old.exists ? file.BeginSync() : file.Flush();
    if (result) result = Host_ReplaceFile(unfinished, path);
    if (!result) static_cast<void>(Host_DeleteFile(unfinished));
    return result;
}

} // namespace

bool LoadSave_IsUnfinished(const std::string& fileName) {
    constexpr size_t UUID_LENGTH = 36;
    return fileName.starts_with(UNFINISHED) && fileName.size() == UNFINISHED.size() + UUID_LENGTH;
}

// --- by name -----------------------------------------------------------------------------------------------

namespace {

bool Write(const char* name, const void* data, size_t length, bool waitForDisk) {
    const std::string place = LoadSave_ResolveSavePath(name);
    if (place.empty()) return false;
    // Where a link leads, so that the link stays; and a file that exists in another letter case.
    const std::string path = Host_RealPath(place);
    File_CreateParentDirectory(path);
    const HostResult result = Replace(path, data, length, waitForDisk);
    if (!result)
        DebugConsole.Output("Error! '%s' cannot be saved: %s\n", place.c_str(), result.Text().c_str());
    return bool(result);
}

} // namespace

bool LoadSave_WriteFile(const char* name, const void* data, size_t length) {
    return Write(name, data, length, true);
}
bool LoadSave_WriteQuickly(const char* name, const void* data, size_t length) {
    return Write(name, data, length, false);
}

bool LoadSave_DeleteFile(const char* name) { return bool(Host_DeleteFile(LoadSave_ResolveSavePath(name))); }

std::optional<std::vector<uint8_t>> LoadSave_ReadSaveFile(const char* name) {
    return LoadSave_ReadWholeFile(LoadSave_ResolveSavePath(name, SaveAccess::look));
}
std::optional<std::vector<uint8_t>> LoadSave_ReadFile(const char* name) {
    return LoadSave_ReadWholeFile(LoadSave_ResolveReadPath(name));
}

bool LoadSave_SaveFileExists(const char* name) {
    return LoadSave_CanOpen(LoadSave_ResolveSavePath(name, SaveAccess::look));
}
bool LoadSave_FileExists(const char* name) { return LoadSave_CanOpen(LoadSave_ResolveReadPath(name)); }

std::string LoadSave_FindFile(const char* name) {
    std::string path = LoadSave_ResolveSavePath(name, SaveAccess::look);
    if (!LoadSave_CanOpen(path)) path = LoadSave_ResolveReadPath(name);
    return LoadSave_CanOpen(path) ? path : "";
}

// --- by path -----------------------------------------------------------------------------------------------

bool LoadSave_CanOpen(const std::string& path) { return bool(HostFile().Open(path, "rb")); }

std::optional<std::vector<uint8_t>> LoadSave_ReadWholeFile(const std::string& path) {
    HostFile file;
    if (!file.Open(path, "rb") || !file.Seek(0, SEEK_END)) return {};
    const int64_t size = file.Position();
    if (size < 0 || size > INT32_MAX || !file.Seek(0)) return {}; // nobody counts larger ones
    std::vector<uint8_t> bytes(static_cast<size_t>(size));
    size_t done = 0;
    if (!file.Read(bytes.data(), bytes.size(), done)) return {};
    bytes.resize(done);
    return bytes;
}

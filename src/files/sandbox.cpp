#include "files/sandbox.h"

#include <optional>
#include <string_view>

#include "core/consoles.h"
#include "core/start_value.h"
#include "core/text/text_encodings.h"
#include "files/disk_paths.h"
#include "files/game_folders.h"
#include "host/os/files.h"

bool SandboxSwitchedOff = false;
const StartValue SandboxAtStart(SandboxSwitchedOff);

// Never destroyed, as threads may go on while the process ends.
PathList& ReadGrants = *new PathList;
PathList& WriteGrants = *new PathList;

namespace {

constexpr size_t LONGEST_PATH = 2047;

// What is left of a path below a folder; nothing when it lies elsewhere, or when there is no folder. Whole
// names count: "/game2" does not lie in "/game".
std::optional<std::string_view> Below(std::string_view folder, std::string_view path) {
    if (folder.empty()) return {};
    while (folder.ends_with('/'))
        folder.remove_suffix(1);
    if (!path.starts_with(folder)) return {};
    path.remove_prefix(folder.size());
    if (path.empty()) return path;
    if (path[0] != '/') return {};
    return path.substr(1);
}

// The path of something in one of the game's folders. Links must not lead out of them.
std::string PathIn(const std::string& folder, std::string_view name) {
    const std::string path = folder + std::string(name);
    if (path.size() > LONGEST_PATH) return {};
    if (!SandboxSwitchedOff && !Below(Host_RealPath(folder), Host_RealPath(path))) return {};
    return path;
}

// The folder of what the game has written, or an empty path. Before anything is written, it is made under its
// exact name: another program may have one that differs in letter case only, and would be taken for ours.
std::string FindSaveArea(SaveAccess access) {
    const std::string saves = Runner_GetSaveDirectory();
    if (saves.empty() || Host_GetExactFileInfo(saves).folder) return saves;
    if (access == SaveAccess::look) return {};
    File_CreateParentDirectory(saves.substr(0, saves.size() - 1));
    const HostResult made = Host_MakeFolder(saves);
    if (made || Host_GetExactFileInfo(saves).folder) return saves;
    DebugConsole.Output("Error! The folder '%s' cannot be made: %s\n", saves.c_str(), made.Text().c_str());
    return {};
}

// The path under which a list gives access, or an empty one. Of a file this is the name that was granted: it
// may have a neighbour that differs in letter case only.
std::string FindGrant(PathList& list, const std::string& path) {
    ScopedLock lock(list.mutex);
    std::string found;
    for (const PathList::Entry& entry : list.entries) {
        if (entry.isDirectory
                ? Below(entry.path, path) && Below(Host_RealPath(entry.path), Host_RealPath(path))
                : entry.path == path)
            return path;
        if (!entry.isDirectory && UTF8_CompareNoCase(entry.path.c_str(), path.c_str()) == 0)
            found = entry.path;
    }
    return found;
}

std::string PathElsewhere(PathList& grants, const std::string& path) {
    if (path.size() > LONGEST_PATH) return {};
    return SandboxSwitchedOff ? path : FindGrant(grants, path);
}

// Players start games from any folder. So a name that does not begin at the root begins at the game's folder,
// and means the same file every time.
bool IsPlain(std::string_view name) { return name[0] != '/' && name[0] != '\\'; }
std::string FullPath(const std::string& gameFolder, const char* name) {
    return Host_FullPath(IsPlain(name) ? gameFolder + name : name);
}

} // namespace

std::string LoadSave_ResolveReadPath(const char* name) {
    if (!name || !*name) return {};
    const std::string game = Runner_GetProgramDirectory(), path = FullPath(game, name);
    const std::optional<std::string_view> inGame = Below(game, path);
    return inGame ? PathIn(game, *inGame) : PathElsewhere(ReadGrants, path);
}

std::string LoadSave_ResolveSavePath(const char* name, SaveAccess access) {
    if (!name || !*name) return {};
    const std::string game = Runner_GetProgramDirectory(), saves = FindSaveArea(access);
    const std::string path = FullPath(game, name);
    // Either folder may lie in the other.
    std::optional<std::string_view> rest = Below(IsPlain(name) ? game : saves, path);
    if (!rest) rest = Below(IsPlain(name) ? saves : game, path);
    const bool redirected = rest && !saves.empty();
    const std::string result = redirected ? PathIn(saves, *rest) : PathElsewhere(WriteGrants, path);
    if (access == SaveAccess::look) return result;
    if (result.empty())
        DebugConsole.Output("Error! not allowing file operation with filename '%s'.\n", path.c_str());
    else if (redirected && PathList_Contains(WriteGrants, path))
        DebugConsole.Output("Warning! Save location - redirected to: '%s'\n", result.c_str());
    return result;
}

// --- grants ------------------------------------------------------------------------------------------------

void PathList_Add(PathList& list, const std::string& path, bool isDirectory) {
    ScopedLock lock(list.mutex);
    list.entries.push_back({Host_FullPath(path), isDirectory});
}

bool PathList_HasDirectoryPrefix(PathList& list, const std::string& path) {
    ScopedLock lock(list.mutex);
    for (const PathList::Entry& entry : list.entries)
        if (entry.isDirectory && Below(entry.path, Host_FullPath(path))) return true;
    return false;
}

bool PathList_Contains(PathList& list, const std::string& path) {
    return !FindGrant(list, Host_FullPath(path)).empty();
}

#include "runner/loading/packed_names.h"

#include <algorithm>
#include <vector>

#include "core/consoles.h"
#include "host/os/files.h"

namespace {

std::vector<std::string> SplitAtMarks(const std::string& name) {
    std::vector<std::string> parts;
    size_t begin = 0;
    for (size_t mark; (mark = name.find('@', begin)) != std::string::npos; begin = mark + 1)
        parts.push_back(name.substr(begin, mark - begin));
    parts.push_back(name.substr(begin));
    return parts;
}

// A name from outside must not lead out of the folder, or back to itself.
bool IsPlainName(const std::string& part) { return !part.empty() && part != "." && part != ".."; }

bool MakeFolder(const std::string& path) {
    const HostFileInfo info = Host_GetFileInfo(path);
    return info.exists ? info.folder && !info.link : static_cast<bool>(Host_MakeFolder(path));
}

void Unpack(const std::string& folder, const std::string& name) {
    const std::vector<std::string> parts = SplitAtMarks(name);
    if (!std::ranges::all_of(parts, IsPlainName)) return;
    std::string path = folder;
    for (size_t index = 0; index + 1 < parts.size(); ++index) {
        path += "/" + parts[index];
        if (!MakeFolder(path)) return;
    }
    if (const HostResult moved = Host_Rename(folder + "/" + name, path + "/" + parts.back()); !moved)
        DebugConsole.Output("%s stays where it is: %s\n", name.c_str(), moved.Text().c_str());
}

} // namespace

void UnpackFileNames(const std::string& folder) {
    std::vector<HostFolderEntry> entries;
    if (!Host_ListFolder(folder, "*@*", entries)) return;
    for (const auto& [name, info] : entries)
        if (!info.folder && !info.device && !info.link && !info.readOnly && !info.hidden)
            Unpack(folder, name);
}

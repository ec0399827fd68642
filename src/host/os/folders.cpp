#include "host/os/folders.h"

#include <filesystem>
#include <pwd.h>
#include <sstream>
#include <unistd.h>
#include <vector>

#include "host/os/language.h"
#include "host/os/process.h"

namespace {

// The desktop's rules: a place that is not an absolute path counts as not given.
std::string PlaceFromEnvironment(const char* name) {
    const std::string place = Host_GetEnvironment(name).value_or("");
    if (place.empty() || place[0] != '/') return {};
    const size_t end = place.find_last_not_of('/');
    return end == place.npos ? "/" : place.substr(0, end + 1);
}

std::string HomeFolder() {
    std::string home = PlaceFromEnvironment("HOME");
    if (home.empty())
        if (const passwd* user = getpwuid(getuid())) home = user->pw_dir;
    return home;
}

std::vector<std::string> FontFolders() {
    std::vector<std::string> folders = {Host_UserDataFolder(HostDataFolder::local) + "/fonts",
                                        HomeFolder() + "/.fonts"};
    std::string shared = Host_GetEnvironment("XDG_DATA_DIRS").value_or("");
    std::istringstream places(shared.empty() ? "/usr/local/share:/usr/share" : shared);
    for (std::string place; std::getline(places, place, ':');)
        if (!place.empty() && place[0] == '/') folders.push_back(place + "/fonts");
    return folders;
}

// The font folders hold folders of their own, which differ from system to system. Of several files of that
// name always the same one is found.
std::string FindBelow(const std::string& folder, std::string_view fileName) {
    namespace fs = std::filesystem;
    const std::u32string wanted = Host_FoldCase(fileName);
    std::string found;
    std::error_code problem;
    fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, problem);
    for (; !problem && entry != fs::recursive_directory_iterator(); entry.increment(problem)) {
        std::error_code ignored;
        const std::string path = entry->path().string();
        if (Host_FoldCase(entry->path().filename().string()) == wanted && entry->is_regular_file(ignored) &&
            (found.empty() || path < found))
            found = path;
    }
    return found;
}

} // namespace

std::string Host_UserDataFolder(HostDataFolder which) {
    const bool local = which == HostDataFolder::local;
    const std::string place = PlaceFromEnvironment(local ? "XDG_DATA_HOME" : "XDG_CONFIG_HOME");
    return !place.empty() ? place : HomeFolder() + (local ? "/.local/share" : "/.config");
}

std::string Host_TemporaryFolder() {
    const std::string place = PlaceFromEnvironment("TMPDIR");
    return !place.empty() ? place : "/tmp";
}

std::string Host_FindFont(std::string_view fileName) {
    if (fileName.empty() || fileName.find_first_of("/\\") != fileName.npos) return {};
    for (const std::string& name : {std::string(fileName), std::string(fileName) + ".ttf"})
        for (const std::string& folder : FontFolders())
            if (std::string path = FindBelow(folder, name); !path.empty()) return path;
    return {};
}

#include "host/os/folder_names.h"

#include <algorithm>
#include <cctype>
#include <cstddef>
#include <dirent.h>
#include <functional>
#include <linux/magic.h>
#include <list>
#include <memory>
#include <mutex>
#include <string_view>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>
#include <unordered_map>
#include <utility>
#include <vector>

#include "host/os/language.h"

namespace {

constexpr size_t MOST_FOLDERS = 64;   // that are remembered at a time
constexpr size_t MOST_REPORTS = 4096; // that wait for one of them; reading it anew is quicker then
constexpr size_t FEW_NAMES = 100;     // are read each time, in a few microseconds

struct FolderCloser {
    void operator()(DIR* folder) const { closedir(folder); }
};
using OpenFolder = std::unique_ptr<DIR, FolderCloser>;

// Tells most names apart without decoding them, for a folder may hold thousands.
bool DifferInAscii(const char* one, const char* other) {
    for (; (*one || *other) && isascii(*one) && isascii(*other); ++one, ++other)
        if (*one != *other && Host_LowerCase(char32_t(*one)) != Host_LowerCase(char32_t(*other))) return true;
    return false;
}

// Only there do all changes pass through this system. Others may come from another machine, or from a program
// that plays the file system, and are not reported.
bool ReportsAllChanges(DIR* folder) {
    struct statfs system;
    if (fstatfs(dirfd(folder), &system) != 0) return false;
    switch (system.f_type) {
    case EXT4_SUPER_MAGIC:
    case BTRFS_SUPER_MAGIC:
    case XFS_SUPER_MAGIC:
    case F2FS_SUPER_MAGIC:
    case TMPFS_MAGIC:
    case OVERLAYFS_SUPER_MAGIC:
        return true;
    default:
        return false;
    }
}

// --- a folder that is remembered --------------------------------------------------------------------------

class FolderNames {
  public:
    void Add(std::string_view name) {
        const size_t key = Key(Host_FoldCase(name));
        if (Find(key, name) == names.end()) names.emplace(key, name);
    }
    void Remove(std::string_view name) {
        const auto entry = Find(Key(Host_FoldCase(name)), name);
        if (entry != names.end()) names.erase(entry);
    }
    std::string FindIgnoringCase(std::string_view name) const {
        const std::u32string wanted = Host_FoldCase(name);
        std::string found;
        for (auto [entry, end] = names.equal_range(Key(wanted)); entry != end; ++entry)
            if ((found.empty() || entry->second < found) && Host_FoldCase(entry->second) == wanted)
                found = entry->second;
        return found;
    }

  private:
    using Names = std::unordered_multimap<size_t, std::string>;

    static size_t Key(const std::u32string& folded) { return std::hash<std::u32string>()(folded); }
    Names::iterator Find(size_t key, std::string_view name) {
        auto [entry, end] = names.equal_range(key);
        while (entry != end && entry->second != name)
            ++entry;
        return entry != end ? entry : names.end();
    }

    Names names; // by the hashes of their forms without letter case
};

struct WatchedFolder {
    int watch;
    dev_t device;
    ino_t inode;
    FolderNames names;
    // What somebody has added, removed or exchanged. What became of these names is seen when it matters.
    std::vector<std::string> reported;
};

// --- all of them ------------------------------------------------------------------------------------------

class WatchedFolders {
  public:
    ~WatchedFolders() {
        if (reports >= 0) close(reports);
    }

    // Null when the folder is not among them.
    const FolderNames* Find(const std::string& path, const struct stat& folder) {
        TakeReports();
        const auto known = std::ranges::find_if(folders, [&](const WatchedFolder& watched) {
            return watched.inode == folder.st_ino && watched.device == folder.st_dev;
        });
        if (known == folders.end()) return nullptr;
        for (const std::string& name : std::exchange(known->reported, {})) {
            struct stat status;
            if (lstat((path + name).c_str(), &status) == 0)
                known->names.Add(name);
            else
                known->names.Remove(name);
        }
        return &known->names;
    }

    void Add(const std::string& path, const struct stat& folder) {
        const int watch = inotify_add_watch(reports, path.c_str(), IN_CREATE | IN_DELETE | IN_MOVE);
        if (watch < 0) return; // the system has no more of them for this user
        if (std::ranges::find(folders, watch, &WatchedFolder::watch) != folders.end())
            return; // another thread was faster
        if (folders.size() == MOST_FOLDERS) Forget(folders.begin());
        WatchedFolder& added = folders.emplace_back(WatchedFolder{watch, folder.st_dev, folder.st_ino, {}});
        // Once more, since names may have come before the watch began.
        const OpenFolder open(opendir(path.c_str()));
        while (const dirent* entry = open ? readdir(open.get()) : nullptr)
            added.names.Add(entry->d_name);
    }

  private:
    using Folders = std::list<WatchedFolder>; // the latest last

    void Forget(Folders::iterator folder) {
        inotify_rm_watch(reports, folder->watch);
        folders.erase(folder);
    }

    void TakeReports() {
        alignas(inotify_event) char block[16384];
        for (ssize_t length; (length = read(reports, block, sizeof block)) > 0;) {
            for (const char* at = block; at < block + length;) {
                const auto* report = reinterpret_cast<const inotify_event*>(at);
                Take(*report);
                at += sizeof *report + report->len;
            }
        }
    }

    void Take(const inotify_event& report) {
        if (report.mask & IN_Q_OVERFLOW) { // some were lost
            while (!folders.empty())
                Forget(folders.begin());
            return;
        }
        const auto folder = std::ranges::find(folders, report.wd, &WatchedFolder::watch);
        if (folder == folders.end()) return;
        if (report.len > 0) folder->reported.emplace_back(report.name);
        const bool isGone = report.mask & IN_IGNORED;
        if (isGone || folder->reported.size() > MOST_REPORTS) Forget(folder);
    }

    const int reports = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    Folders folders;
};

// A child process would take away the reports of its parent, so it begins anew.
WatchedFolders& Watched() {
    static auto& watched = *new std::unique_ptr<WatchedFolders>; // threads may go on while the process ends
    static pid_t owner = 0;
    if (owner != getpid()) {
        watched = std::make_unique<WatchedFolders>();
        owner = getpid();
    }
    return *watched;
}

} // namespace

std::string Host_FindIgnoringCase(const std::string& folder, const std::string& name) {
    static auto& mutex = *new std::mutex; // not held while a disk is slow
    const std::string path = folder.empty() ? "./" : folder;
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return {};
    {
        const std::lock_guard lock(mutex);
        if (const FolderNames* names = Watched().Find(path, status)) return names->FindIgnoringCase(name);
    }
    const OpenFolder open(opendir(path.c_str()));
    if (!open) return {};
    const std::u32string wanted = Host_FoldCase(name);
    std::string found;
    size_t count = 0;
    for (const dirent* entry; (entry = readdir(open.get())); ++count) {
        if (DifferInAscii(entry->d_name, name.c_str()) || Host_FoldCase(entry->d_name) != wanted) continue;
        if (found.empty() || entry->d_name < found) found = entry->d_name;
    }
    if (count > FEW_NAMES && ReportsAllChanges(open.get())) {
        const std::lock_guard lock(mutex);
        Watched().Add(path, status);
    }
    return found;
}

#include "host/os/files.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <memory>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

#include "host/os/folder_names.h"
#include "host/os/language.h"

namespace {

// A name as the system takes it. One with a zero byte would be cut there and mean another file: it becomes
// the empty name, which the system refuses.
std::string SystemPath(std::string_view name) {
    if (name.find('\0') != name.npos) return {};
    std::string path(name);
    std::replace(path.begin(), path.end(), '\\', '/');
    return path;
}

bool Stands(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0;
}

struct CloseFolder {
    void operator()(DIR* folder) const { closedir(folder); }
};
using OpenFolder = std::unique_ptr<DIR, CloseFolder>;

// Most folders are, which the system tells in one step. False also where it cannot tell.
bool IsReachedWithoutLinks(const std::string& folder) {
    open_how how{};
    how.flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    how.resolve = RESOLVE_NO_SYMLINKS;
    const int found = int(syscall(SYS_openat2, AT_FDCWD, folder.c_str(), &how, sizeof how));
    if (found >= 0) close(found);
    return found >= 0;
}

// Follows a path folder by folder; empty when something on the way does not exist in any letter case.
std::string FindPath(const std::string& path) {
    std::string found;
    for (size_t position = 0; position < path.size();) {
        if (path[position] == '/') {
            found += path[position++];
            continue;
        }
        const size_t end = std::min(path.find('/', position), path.size());
        std::string name = path.substr(position, end - position);
        if (!Stands(found + name)) {
            name = Host_FindIgnoringCase(found, name);
            if (name.empty()) return {};
        }
        found += name;
        position = end;
    }
    return found;
}

std::string ExistingPath(const std::string& path) {
    if (path.empty() || Stands(path)) return path;
    const std::string found = FindPath(path);
    return found.empty() ? path : found;
}

// Where something new goes: its name is taken as given, but the folders on the way there exist already.
std::string NewPath(const std::string& path) {
    const size_t last = path.find_last_not_of('/');
    const size_t separator = last == path.npos ? path.npos : path.rfind('/', last);
    if (separator == path.npos) return path;
    return ExistingPath(path.substr(0, separator + 1)) + path.substr(separator + 1);
}

HostResult Outcome(int answer) { return {answer == 0 ? 0 : errno}; }

bool NobodyMayWrite(const struct stat& status) { return (status.st_mode & 0222) == 0; }

HostFileInfo Describe(int folder, const char* path) {
    HostFileInfo info;
    struct stat status;
    if (fstatat(folder, path, &status, AT_SYMLINK_NOFOLLOW) != 0) return info;
    info.link = S_ISLNK(status.st_mode);
    info.exists = !info.link || fstatat(folder, path, &status, 0) == 0;
    if (!info.exists) return info;
    info.folder = S_ISDIR(status.st_mode);
    info.device = !info.folder && !S_ISREG(status.st_mode);
    // The administrator may write everything; what nobody may write is read-only for him too.
    info.readOnly = NobodyMayWrite(status) || faccessat(folder, path, W_OK, 0) != 0;
    info.size = status.st_size;
    const std::string_view name(path);
    const size_t separator = name.find_last_of('/', name.find_last_not_of('/'));
    const std::string_view last = separator == name.npos ? name : name.substr(separator + 1);
    info.hidden = last.size() > 1 && last[0] == '.' && last != "..";
    return info;
}

// "*" is any run of characters, "?" any one. When a match fails, only the latest "*" can mend it by taking
// one character more, so that no mask takes long.
bool Matches(const std::u32string& name, const std::u32string& mask) {
    size_t at = 0, maskAt = 0, star = mask.npos, starAt = 0;
    while (at < name.size()) {
        if (maskAt < mask.size() && mask[maskAt] == U'*') {
            star = maskAt++;
            starAt = at;
        } else if (maskAt < mask.size() && (mask[maskAt] == U'?' || mask[maskAt] == name[at])) {
            ++maskAt;
            ++at;
        } else if (star != mask.npos) {
            maskAt = star + 1;
            at = ++starAt;
        } else {
            return false;
        }
    }
    return mask.find_first_not_of(U'*', maskAt) == mask.npos;
}

} // namespace

// --- names ------------------------------------------------------------------------------------------------

std::string Host_CurrentFolder() {
    const std::unique_ptr<char, decltype(&std::free)> folder(getcwd(nullptr, 0), std::free);
    return folder ? folder.get() : "";
}

std::string Host_FullPath(std::string_view name) {
    std::string path = SystemPath(name);
    if (path.empty()) return path;
    if (path[0] != '/') {
        const std::string current = Host_CurrentFolder();
        if (current.empty()) // it was deleted: a relative name means nothing any more
            return current;
        path = current + "/" + path;
    }
    std::string full;
    for (size_t position = 0; position < path.size();) {
        const size_t end = std::min(path.find('/', position), path.size());
        const std::string_view part(path.data() + position, end - position);
        if (part == "..")
            full.erase(full.empty() ? 0 : full.rfind('/'));
        else if (!part.empty() && part != ".")
            full.append("/").append(part);
        position = end + 1;
    }
    if (full.empty() || path.back() == '/') full += '/';
    return full;
}

std::string Host_ExistingPath(std::string_view name) { return ExistingPath(SystemPath(name)); }

std::string Host_RealPath(std::string_view name) {
    constexpr int MOST_LINKS = 40;
    std::string real, rest = Host_FullPath(name);
    if (const std::string folder = rest.substr(0, rest.rfind('/')); IsReachedWithoutLinks(folder)) {
        real = folder;
        rest.erase(0, folder.size());
    }
    for (int links = 0; links <= MOST_LINKS;) {
        const size_t start = rest.find_first_not_of('/');
        if (start == rest.npos) return real.empty() ? "/" : real;
        const size_t end = std::min(rest.find('/', start), rest.size());
        std::string part = rest.substr(start, end - start);
        rest.erase(0, end);
        if (part == ".") continue;
        if (part == "..") { // of a link's target
            real.erase(std::min(real.rfind('/'), real.size()));
            continue;
        }
        char target[PATH_MAX];
        ssize_t length = readlink((real + "/" + part).c_str(), target, sizeof target);
        if (length < 0 && errno == ENOENT) {
            if (const std::string other = Host_FindIgnoringCase(real + "/", part); !other.empty()) {
                part = other;
                length = readlink((real + "/" + part).c_str(), target, sizeof target);
            }
        }
        if (length < 0) {
            real += "/" + part;
            continue;
        }
        ++links;
        if (target[0] == '/') real.clear();
        rest.insert(0, target, size_t(length));
    }
    return {};
}

HostFileInfo Host_GetFileInfo(std::string_view path) {
    return Describe(AT_FDCWD, Host_ExistingPath(path).c_str());
}
HostFileInfo Host_GetExactFileInfo(std::string_view path) {
    return Describe(AT_FDCWD, SystemPath(path).c_str());
}

// --- open files -------------------------------------------------------------------------------------------

FILE* Host_OpenStream(std::string_view name, const char* mode) {
    const bool both = std::strchr(mode, '+') != nullptr;
    int flags = both ? O_RDWR : *mode == 'r' ? O_RDONLY : O_WRONLY;
    switch (*mode) {
    case 'r':
        break;
    case 'w':
        flags |= O_CREAT | (std::strchr(mode, 'x') ? O_EXCL : O_TRUNC);
        break;
    case 'a':
        flags |= O_CREAT | O_APPEND;
        break;
    default:
        errno = EINVAL;
        return nullptr;
    }
    const std::string path = *mode == 'r' ? Host_ExistingPath(name) : NewPath(SystemPath(name));
    // Without waiting: a pipe in place of a file must not stop the game.
    const int file = open(path.c_str(), flags | O_CLOEXEC | O_NONBLOCK, 0666);
    if (file < 0) return nullptr;
    struct stat status;
    int problem = fstat(file, &status) != 0 ? errno : S_ISDIR(status.st_mode) ? EISDIR : 0;
    FILE* stream = nullptr;
    if (!problem) {
        fcntl(file, F_SETFL, fcntl(file, F_GETFL) & ~O_NONBLOCK);
        stream = fdopen(file, mode);
        problem = stream ? 0 : errno;
    }
    if (problem) {
        close(file);
        errno = problem;
    }
    return stream;
}

HostFile::~HostFile() {
    if (stream) std::fclose(stream);
}

HostFile::HostFile(HostFile&& other) noexcept
    : stream(std::exchange(other.stream, nullptr)), last(std::exchange(other.last, NEITHER)) {}

HostFile& HostFile::operator=(HostFile&& other) noexcept {
    std::swap(stream, other.stream);
    std::swap(last, other.last);
    return *this;
}

HostResult HostFile::Open(std::string_view path, const char* mode) {
    if (stream) return {EBUSY};
    stream = Host_OpenStream(path, mode);
    last = NEITHER;
    return {stream ? 0 : errno};
}

HostResult HostFile::Read(void* data, size_t length, size_t& done) {
    done = 0;
    if (!stream) return {EBADF};
    if (length == 0) return {}; // the data may be null then
    if (last == WRITING)        // the C library wants a seek between the two
        std::fseek(stream, 0, SEEK_CUR);
    last = READING;
    errno = 0;
    std::clearerr(stream);
    done = std::fread(data, 1, length, stream);
    return {done < length && std::ferror(stream) ? (errno ? errno : EIO) : 0};
}

HostResult HostFile::Write(const void* data, size_t length) {
    if (!stream) return {EBADF};
    if (length == 0) return {};
    if (last == READING) std::fseek(stream, 0, SEEK_CUR);
    last = WRITING;
    errno = 0;
    return {std::fwrite(data, 1, length, stream) < length ? (errno ? errno : EIO) : 0};
}

HostResult HostFile::Seek(int64_t offset, int origin) {
    if (!stream) return {EBADF};
    last = NEITHER;
    return Outcome(fseeko(stream, offset, origin));
}

int64_t HostFile::Position() const { return stream ? ftello(stream) : -1; }

HostResult HostFile::Flush() {
    if (!stream) return {EBADF};
    return Outcome(std::fflush(stream));
}

HostResult HostFile::Sync() {
    if (const HostResult flushed = Flush(); !flushed) return flushed;
    const bool done = fsync(fileno(stream)) == 0 || errno == EINVAL; // not every file system can
    return {done ? 0 : errno};
}

HostResult HostFile::BeginSync() {
    if (const HostResult flushed = Flush(); !flushed) return flushed;
    sync_file_range(fileno(stream), 0, 0, SYNC_FILE_RANGE_WRITE); // where this is not possible it comes later
    return {};
}

bool HostFile::TryLock() {
    return !stream || flock(fileno(stream), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

HostResult HostFile::Close() {
    if (!stream) return {EBADF};
    return Outcome(std::fclose(std::exchange(stream, nullptr)));
}

// --- folders and names on the disk ------------------------------------------------------------------------

HostResult Host_MakeFolder(std::string_view path) {
    return Outcome(mkdir(NewPath(SystemPath(path)).c_str(), 0777));
}
HostResult Host_RemoveFolder(std::string_view path) {
    return Outcome(rmdir(Host_ExistingPath(path).c_str()));
}
HostResult Host_DeleteFile(std::string_view path) { return Outcome(unlink(Host_ExistingPath(path).c_str())); }

HostResult Host_SetWritable(std::string_view name) {
    const std::string path = Host_ExistingPath(name);
    struct stat status;
    if (lstat(path.c_str(), &status) != 0) return {errno};
    if (S_ISLNK(status.st_mode)) // it can be deleted as it is, and what it leads to is not ours to change
        return {};
    return Outcome(chmod(path.c_str(), status.st_mode | S_IWUSR));
}

HostResult Host_Rename(std::string_view path, std::string_view newPath) {
    const std::string from = Host_ExistingPath(path), to = NewPath(SystemPath(newPath));
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return {};
    if (errno != EINVAL && errno != ENOSYS) return {errno};
    // Some network file systems cannot promise it in one step.
    return Stands(to) ? HostResult{EEXIST} : Outcome(rename(from.c_str(), to.c_str()));
}

HostResult Host_ReplaceFile(std::string_view finished, std::string_view target) {
    const std::string from = Host_ExistingPath(finished), to = NewPath(SystemPath(target));
    struct stat status;
    if (stat(to.c_str(), &status) == 0) {
        // The system would replace it all the same, since only the folder changes.
        if (NobodyMayWrite(status) || access(to.c_str(), W_OK) != 0) return {EACCES};
        chmod(from.c_str(), status.st_mode & 0777);
    }
    return Outcome(rename(from.c_str(), to.c_str()));
}

HostResult Host_ListFolder(std::string_view folder, std::string_view mask,
                           std::vector<HostFolderEntry>& entries) {
    entries.clear();
    const OpenFolder open(opendir(Host_ExistingPath(folder).c_str()));
    if (!open) return {errno};
    const std::u32string wanted = Host_FoldCase(mask);
    // Games expect of such a mask that it finds names without an ending, too.
    const std::u32string bare = wanted.ends_with(U".*") ? wanted.substr(0, wanted.size() - 2) : wanted;
    std::vector<std::pair<std::u32string, HostFolderEntry>> found; // by the names in lower case
    HostResult result;
    for (;;) {
        errno = 0; // the only way to tell the end from a failure
        const dirent* entry = readdir(open.get());
        if (!entry) {
            result.error = errno;
            break;
        }
        const std::string_view name(entry->d_name);
        if (name == "." || name == ".." || name.find('\\') != name.npos) continue;
        std::u32string folded = Host_FoldCase(name);
        if (!Matches(folded, wanted) && !Matches(folded, bare)) continue;
        HostFileInfo info = Describe(dirfd(open.get()), entry->d_name);
        if (info.link) info.folder = false;
        found.push_back({std::move(folded), {std::string(name), info}});
    }
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : a.second.name < b.second.name;
    });
    for (auto& [folded, entry] : found)
        entries.push_back(std::move(entry));
    return result;
}

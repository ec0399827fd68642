// Files and folders by name. Paths are UTF-8 with "/"; a "\" in a name means the same. Games are written on
// systems that ignore letter case: whatever exists is found under its exact name first and then without
// regard to case, folder by folder; what is new is named as given.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "host/errors.h"

// The absolute path with "." and ".." folded away; nothing on the way need exist, and links are not
// followed. A "/" at the end stays. An empty name gives an empty path.
std::string Host_FullPath(std::string_view name);
std::string Host_CurrentFolder();

// The name under which something stands on the disk, for libraries that open files themselves; the name
// itself (with "/") when there is nothing.
std::string Host_ExistingPath(std::string_view name);

// Where a path really leads, with all links followed; what does not exist yet keeps its name. Tells whether
// something lies in a folder. Empty when links lead in a circle.
std::string Host_RealPath(std::string_view name);

struct HostFileInfo {
    bool exists = false;
    bool folder = false;
    bool device = false; // also pipes and sockets: nothing that holds a content of its own
    bool link = false;   // a symbolic link; the rest tells of what it leads to, if anything
    bool readOnly = false;
    bool hidden = false; // the name begins with a dot
    int64_t size = 0;
};
HostFileInfo Host_GetFileInfo(std::string_view path);
HostFileInfo Host_GetExactFileInfo(std::string_view path); // of just this name, in this letter case

// Opens with a mode of fopen, but fails on folders and never waits for the other end of a pipe. An "x" in a
// mode of "w" wants a file that does not exist yet. Null on failure, with the reason in errno.
FILE* Host_OpenStream(std::string_view path, const char* mode);

// An open file, closed by its destructor. Whoever writes must look at the results of Write and Close: a full
// disk may show in either.
class HostFile {
  public:
    HostFile() = default;
    ~HostFile();
    HostFile(HostFile&& other) noexcept;
    HostFile& operator=(HostFile&& other) noexcept;

    HostResult Open(std::string_view path, const char* mode);
    bool IsOpen() const { return stream != nullptr; }
    HostResult Read(void* data, size_t length,
                    size_t& done); // fewer bytes at the end of the file, no failure
    HostResult Write(const void* data, size_t length);
    HostResult Seek(int64_t offset, int origin = SEEK_SET);
    int64_t Position() const; // -1 where there is none, as in a pipe
    HostResult Flush();       // to the system, which survives a crash of this program
    HostResult Sync();        // to the disk, which survives a crash of the system
    HostResult BeginSync();   // the same without waiting for the end
    bool TryLock();           // until it is closed; false only when somebody else holds the lock
    HostResult Close();
    FILE* Stream() const { return stream; } // for libraries that take one; it stays ours

  private:
    FILE* stream = nullptr;
    enum { NEITHER, READING, WRITING } last = NEITHER;
};

HostResult Host_MakeFolder(std::string_view path);   // one folder; its parent must exist
HostResult Host_RemoveFolder(std::string_view path); // an empty one
HostResult Host_DeleteFile(std::string_view path);   // of a link the link itself; never a folder
HostResult Host_SetWritable(std::string_view path);
HostResult Host_Rename(std::string_view path, std::string_view newPath); // fails when the new name exists

// Puts a finished file in the place of another, in one step: whoever reads finds the old or the new content,
// and nothing in between. Fails, and leaves both, when the target is read-only.
HostResult Host_ReplaceFile(std::string_view finished, std::string_view target);

// The entries of a folder whose names match a mask of "*" and "?", in the order of their names; "*.*" matches
// all. A link is listed as what it is, never as a folder, so that whoever walks or deletes a tree stays in
// it. Names with a "\" are left out, since no path can tell them.
struct HostFolderEntry {
    std::string name;
    HostFileInfo info;
};
HostResult Host_ListFolder(std::string_view folder, std::string_view mask,
                           std::vector<HostFolderEntry>& entries);

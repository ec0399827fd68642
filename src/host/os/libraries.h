// Shared libraries that a game brings along or that are used only where they are installed.
#pragma once

#include <string>

class HostLibrary {
  public:
    HostLibrary() = default;
    ~HostLibrary() { Close(); }
    HostLibrary(const HostLibrary&) = delete;
    HostLibrary& operator=(const HostLibrary&) = delete;

    // A name without "/" is looked for among the system's libraries. On failure `problem` says why.
    bool Open(const std::string& path, std::string& problem);
    void* Find(const char* symbol) const; // null when the library has none of that name
    void Close();

  private:
    void* handle = nullptr;
};

#include "host/os/libraries.h"

#include <dlfcn.h>

#include "host/os/files.h"

bool HostLibrary::Open(const std::string& path, std::string& problem) {
    Close();
    handle = dlopen(Host_ExistingPath(path).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) {
        const char* reason = dlerror();
        problem = reason ? reason : "unknown reason";
    }
    return handle != nullptr;
}

void* HostLibrary::Find(const char* symbol) const { return handle ? dlsym(handle, symbol) : nullptr; }

void HostLibrary::Close() {
    if (handle) dlclose(handle);
    handle = nullptr;
}

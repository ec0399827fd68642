#include "host/os/libraries.h"

#include <dlfcn.h>
#include <vector>

#include "host/os/files.h"

namespace {

// The system looks for libraries that this one needs in its own places only, not beside it. It does take
// those that are open already, by the names that they give themselves.
void* OpenWithNeighbours(const std::string& path, std::string& problem, int depth = 0) {
    constexpr int DEEPEST = 8;
    std::vector<void*> neighbours;
    void* handle = nullptr;
    for (std::string missing; !(handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL));) {
        const char* reason = dlerror();
        problem = reason ? reason : "unknown reason";
        const std::string name = problem.substr(0, problem.find(": cannot open shared object file"));
        if (name == problem || name == missing || name.find('/') != name.npos || depth == DEEPEST) break;
        missing = name;
        void* neighbour = OpenWithNeighbours(path.substr(0, path.rfind('/') + 1) + name, problem, depth + 1);
        if (!neighbour) break;
        neighbours.push_back(neighbour);
    }
    for (void* neighbour : neighbours)
        dlclose(neighbour); // whoever needs it holds it
    return handle;
}

} // namespace

bool HostLibrary::Open(const std::string& path, std::string& problem) {
    Close();
    handle = OpenWithNeighbours(Host_ExistingPath(path), problem);
    return handle != nullptr;
}

void* HostLibrary::Find(const char* symbol) const { return handle ? dlsym(handle, symbol) : nullptr; }

void HostLibrary::Close() {
    if (handle) dlclose(handle);
    handle = nullptr;
}

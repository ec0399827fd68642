#include "host/os/zip_library.h"

#include "host/os/libraries.h"

namespace {

ZipLibrary Load() {
    ZipLibrary zip;
    static HostLibrary& library = *new HostLibrary; // never closed
    std::string newer, older;                       // what we call is the same in both
    if (!library.Open("libzip.so.5", newer) && !library.Open("libzip.so.4", older)) {
        zip.problem = newer + "; " + older;
        return zip;
    }
#define ZIP_FIND(name)                                                                                       \
    zip.name = reinterpret_cast<decltype(zip.name)>(library.Find("zip_" #name));                             \
    if (!zip.name) zip.problem = "libzip has no zip_" #name;
    ZIP_FUNCTIONS(ZIP_FIND)
#undef ZIP_FIND
    return zip;
}

} // namespace

const ZipLibrary& Zip() {
    static const ZipLibrary& zip = *new ZipLibrary(Load());
    return zip;
}

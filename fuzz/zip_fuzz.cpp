// Zip archives. The game may write into a whole folder, and nothing must appear there beside the target.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "files/formats/zip_archives.h"
#include "files/sandbox.h"
#include "host/os/process.h"
#include "seeds.h"
#include "support/zip_archive.h"

std::vector<Seed> MakeSeeds() {
    return {Zip({{"a", "text"}}), Zip({{"folder/", ""}, {"folder/../b", "b"}, {"folder\\c", "c"}}),
            Zip({{"../out", "a"}, {"/root", "b"}, {"short", "text", 2}})};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    namespace fs = std::filesystem;
    static const fs::path folder = fs::temp_directory_path() / ("zip-fuzz-" + Host_NewUuid());
    WriteGrants.entries = {{folder, true}};
    fs::create_directories(folder / "target");
    std::ofstream(folder / "archive")
        .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
    Unzip_Extract(folder / "archive", folder / "target");
    if (std::distance(fs::directory_iterator(folder), {}) != 2) std::abort();
    fs::remove_all(folder);
    return 0;
}

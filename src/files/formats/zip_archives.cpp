#include "files/formats/zip_archives.h"

#include <memory>
#include <optional>
#include <vector>

#include "core/consoles.h"
#include "files/load_save.h"
#include "host/os/files.h"
#include "host/os/zip_library.h"

namespace {

constexpr size_t LONGEST_PATH = 1023;
constexpr uint64_t LARGEST_ENTRY = INT32_MAX; // no game could load a larger file

struct ZipCloser {
    void operator()(zip_t* archive) const { Zip().discard(archive); }
    void operator()(zip_file_t* entry) const { Zip().fclose(entry); }
};

// Empty for a name that leads out of the target, or is too long.
std::string PathOfEntry(std::string target, const char* name) {
    if (target.empty() || !name) return {};
    if (!target.ends_with('/')) target += '/';
    const std::string path = Host_FullPath(target + name);
    const bool isFileInside = path.starts_with(Host_FullPath(target)) && !path.ends_with('/');
    return isFileInside && path.size() <= LONGEST_PATH ? path : "";
}

// By index, as two names may differ in letter case only. Nothing when the entry is damaged.
std::optional<std::vector<uint8_t>> ReadEntry(zip_t* archive, int64_t index, uint64_t size) {
    const std::unique_ptr<zip_file_t, ZipCloser> entry(Zip().fopen_index(archive, index, 0));
    if (!entry || size > LARGEST_ENTRY) return {};
    std::vector<uint8_t> bytes;
    uint8_t piece[16384];
    zip_int64_t length = 0;
    // Up to the very end, which is where libzip compares the checksum.
    while (bytes.size() <= size && (length = Zip().fread(entry.get(), piece, sizeof piece)) > 0)
        bytes.insert(bytes.end(), piece, piece + length);
    if (bytes.size() < size) OutputConsole.Output("read underflow detected\n");
    if (length < 0 || bytes.size() != size) return {};
    return bytes;
}

enum class Extracted { yes, leftOut, failed };

Extracted ExtractEntry(zip_t* archive, int64_t index, const std::string& target) {
    zip_stat_t facts;
    if (Zip().stat_index(archive, index, ZIP_FL_ENC_RAW, &facts) != 0) return Extracted::failed;
    if (facts.size == 0) return Extracted::yes;
    const std::string path = PathOfEntry(target, facts.name);
    if (path.empty()) return Extracted::leftOut;
    const auto bytes = ReadEntry(archive, index, facts.size);
    const bool written = bytes && LoadSave_WriteQuickly(path.c_str(), bytes->data(), bytes->size());
    return written ? Extracted::yes : Extracted::failed;
}

} // namespace

int Unzip_Extract(const std::string& archivePath, const std::string& target) {
    if (const std::string& problem = Zip().problem; !problem.empty()) {
        DebugConsole.Output("Unable to unpack %s: %s\n", archivePath.c_str(), problem.c_str());
        return 0;
    }
    const std::unique_ptr<zip_t, ZipCloser> archive(
        Zip().open(Host_ExistingPath(archivePath).c_str(), 0, nullptr));
    if (!archive) {
        DebugConsole.Output("Unable to open %s for decompression\n", archivePath.c_str());
        return 0;
    }
    const int64_t count = Zip().get_num_entries(archive.get(), 0);
    bool complete = true;
    for (int64_t index = 0; index < count; ++index) {
        const Extracted extracted = ExtractEntry(archive.get(), index, target);
        if (extracted == Extracted::yes) continue;
        DebugConsole.Output("UNZIP: Failed to write compressed file entry :o\n");
        complete &= extracted == Extracted::leftOut;
    }
    return complete ? static_cast<int>(count) : 0;
}

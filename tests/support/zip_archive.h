// Zip archives, written by hand, as no library writes the lies.
#pragma once

#include <cstdint>
#include <string>
#include <vector>
#include <zlib.h>

struct ZipEntry {
    std::string name, content;
    uint32_t claimedSize = uint32_t(content.size());
    uint32_t checksum = uint32_t(crc32_z(0, reinterpret_cast<const Bytef*>(content.data()), content.size()));
};

inline std::string Zip(const std::vector<ZipEntry>& entries) {
    auto number = [](size_t value, int bytes) { return std::string(reinterpret_cast<char*>(&value), bytes); };
    std::string files, directory;
    for (const ZipEntry& entry : entries) {
        const std::string facts = number(20, 2) + number(0, 8) + number(entry.checksum, 4) +
                                  number(entry.content.size(), 4) + number(entry.claimedSize, 4) +
                                  number(entry.name.size(), 4);
        directory += "PK\1\2" + number(20, 2) + facts + number(0, 8) + number(0, 2) +
                     number(files.size(), 4) + entry.name;
        files += "PK\3\4" + facts + entry.name + entry.content;
    }
    return files + directory + "PK\5\6" + number(0, 4) + number(entries.size(), 2) +
           number(entries.size(), 2) + number(directory.size(), 4) + number(files.size(), 4) + number(0, 2);
}

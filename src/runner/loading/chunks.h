// The container of data files: "FORM", the length of the rest, then chunks, each with four letters for its
// kind and its length. Offsets in a chunk count from the file's beginning.
#pragma once

#include <string>
#include <vector>

#include "core/byte_reader.h"

struct DataChunk {
    std::string kind;
    ByteReader contents;
};

// A file that is longer or shorter than it says leaves as DamagedData.
std::vector<DataChunk> Chunks_Read(const ByteReader& file);

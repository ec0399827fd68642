#include "runner/loading/chunks.h"

std::vector<DataChunk> Chunks_Read(const ByteReader& file) {
    constexpr size_t HEAD = 8;
    std::vector<DataChunk> chunks;
    ByteReader at = file;
    at.Skip(sizeof(uint32_t));
    if (at.ReadUInt32() + HEAD != file.End()) at.Fail("the file is longer or shorter than it says");
    while (!at.AtEnd()) {
        const std::string kind(at.ReadText(4));
        const uint32_t length = at.ReadUInt32();
        chunks.push_back({kind, file.Range(at.Position(), length, kind)});
        at.Skip(length);
    }
    return chunks;
}

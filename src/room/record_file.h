// The data file as rooms and their layers see it: records that lie anywhere in it and name each other by
// their offsets, 0 for none. Damaged offsets can lead many records to the same list or text, so everything
// that is copied out of the file counts against its size.
#pragma once

#include <string>
#include <vector>

#include "object/record_allowance.h"

class RecordFile {
  public:
    explicit RecordFile(const ByteReader& file)
        : file(file), entries(file), textLeft(file.End() * SHARING), cellsLeft(file.End()) {}

    ByteReader At(uint32_t offset) const {
        ByteReader reader = file;
        reader.Seek(offset);
        return reader;
    }
    std::string Text(uint32_t offset) {
        if (offset == 0) return "";
        std::string text = file.TextAt(offset);
        if (text.size() > textLeft) file.Fail("records share a text that is too long");
        textLeft -= text.size();
        return text;
    }
    int32_t ReadCount(ByteReader& reader, size_t bytesEach) { return entries.ReadCount(reader, bytesEach); }
    std::vector<uint32_t> ReadCells(ByteReader& reader, int32_t width, int32_t height) {
        if (width < 1 || height < 1) return {};
        const uint64_t count = uint64_t(width) * uint64_t(height);
        if (count > reader.Remaining() / sizeof(uint32_t)) reader.Fail("a grid of cells is too large");
        if (count > cellsLeft) file.Fail("records share their cells");
        cellsLeft -= count;
        std::vector<uint32_t> cells(count);
        reader.ReadBytes(cells.data(), count * sizeof(uint32_t));
        return cells;
    }

    // Visits the records of a list of offsets with their places in it, but only the first `most` places.
    template<class Visit> void ForEach(uint32_t listOffset, Visit visit, int32_t most = INT32_MAX) {
        if (listOffset == 0) return;
        ByteReader list = At(listOffset);
        const int32_t count = ReadCount(list, sizeof(uint32_t));
        for (int32_t place = 0; place < count && place < most; ++place)
            if (const uint32_t offset = list.ReadUInt32()) visit(At(offset), place);
    }

  private:
    static constexpr size_t SHARING = 16; // far more than the names in any true file

    const ByteReader& file;
    RecordAllowance entries;
    size_t textLeft;
    size_t cellsLeft;
};

// The colour of something drawn, with its alpha in the top byte.
inline void Record_ReadColour(ByteReader& record, uint32_t& blend, float& alpha) {
    const uint32_t colour = record.ReadUInt32();
    blend = colour & 0xFFFFFF;
    alpha = static_cast<float>(colour >> 24) / 255;
}

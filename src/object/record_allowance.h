// Damaged offsets can lead many records to the same long list, which would then be built again for each of
// them. A file has fewer list entries than bytes: who reads nested lists takes every count from one
// allowance.
#pragma once

#include "core/byte_reader.h"

class RecordAllowance {
  public:
    explicit RecordAllowance(const ByteReader& file) : file(file), left(file.End()) {}

    // Reads the count of a list whose entries take so many bytes each.
    int32_t ReadCount(ByteReader& reader, size_t bytesEach) {
        const int32_t count = reader.ReadCount(bytesEach);
        if (static_cast<size_t>(count) > left) file.Fail("records share their lists");
        left -= count;
        return count;
    }

  private:
    const ByteReader& file;
    size_t left;
};

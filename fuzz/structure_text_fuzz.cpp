// The text form of data structures. The input is tried as a map's text, and as the bytes behind the number of
// each kind of structure; its first byte chooses the layout.
#include <string>

#include "core/byte_stream.h"
#include "core/byte_writer.h"
#include "data/structures/ds_lookup.h"
#include "seeds.h"
#include "stored_data.h"

std::vector<Seed> MakeSeeds() {
    // A count, or two for a grid, and values of every kind.
    std::vector<Seed> seeds;
    for (const std::vector<int32_t>& counts : {std::vector{2}, {2, 2}, {2, 0, 2}}) {
        ByteWriter out;
        out.Write(uint8_t(2));
        for (int32_t count : counts)
            out.Write(count);
        out.Write(int32_t(VALUE_REAL), 1.5, int32_t(VALUE_STRING), 1, 'a', int32_t(VALUE_INT64), int64_t(5));
        out.Write(int32_t(VALUE_ARRAY), 2, int32_t(VALUE_UNDEFINED), int32_t(VALUE_BOOL), 1.0);
        seeds.push_back(std::vector(out.Bytes().begin(), out.Bytes().end()));
    }
    return seeds;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const EmptyGame game;
    auto textOf = [&](int family) {
        CStream stream;
        stream.WriteInt(family + 1 + data[0] % 3);
        stream.WriteBytes(data + 1, static_cast<int32_t>(size - 1));
        return stream.ToHex();
    };
    auto readAndWrite = [&](auto structure, int family) {
        structure.Read(textOf(family).get(), data[0] >= 192);
        structure.Write();
    };
    readAndWrite(CDS_Stack(), 100);
    readAndWrite(CDS_Queue(), 200);
    readAndWrite(CDS_List(), 300);
    readAndWrite(CDS_Priority(), 500);
    readAndWrite(CDS_Grid(), 600);
    CDS_Map map;
    map.Read(textOf(400).get());
    map.Read(std::string(data, data + size).c_str());
    return 0;
}

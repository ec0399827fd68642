// The text form of data structures. The input is tried as a map's text, and as the bytes behind the number of
// each kind of structure; its first byte chooses the layout.
#include <string>

#include "core/byte_stream.h"
#include "data/structures/ds_lookup.h"
#include "stored_data.h"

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

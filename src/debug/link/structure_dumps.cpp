#include "debug/link/structure_dumps.h"

#include <algorithm>
#include <string>

#include "core/byte_reader.h"
#include "data/structures/ds_lookup.h"
#include "debug/link/reply.h"
#include "debug/link/value_dumps.h"
#include "value/scoped_value.h"
#include "vm/operators/operators.h"

namespace {

enum Kind : uint32_t { LIST, MAP, STACK, QUEUE, PRIORITY, GRID }; // not the numbers of game code

// Calls `use` with the structure, or with null when the kind has none of that number.
template<class Use> void WithStructure(uint32_t kind, int32_t index, Use use) {
    ScopedLock lock(DsMutex);
    switch (kind) {
    case LIST:
        return use(DsLists.Get(index));
    case MAP:
        return use(DsMaps.Get(index));
    case STACK:
        return use(DsStacks.Get(index));
    case QUEUE:
        return use(DsQueues.Get(index));
    case PRIORITY:
        return use(DsPriorities.Get(index));
    case GRID:
        return use(DsGrids.Get(index));
    }
}

CDS_Map::Iterator EntryAt(const CDS_Map& map, int position) {
    CDS_Map::Iterator entry = map.begin();
    for (; position > 0; --position)
        ++entry;
    return entry;
}

// --- reading -----------------------------------------------------------------------------------------------

struct Page {
    int begin, end;
};

// A start below 0 asks for all of it, if that is little.
Page Debug_WriteDsRange(DebugReply& reply, int size, int start) {
    constexpr int PAGE = 50;
    const int count = start < 0 ? (size <= PAGE ? size : 0) : std::clamp(size - start, 0, PAGE);
    reply.Int32(size);
    reply.Int32(count);
    const int begin = std::clamp(start, 0, size);
    return {begin, begin + count};
}

template<class Row> void WriteContents(DebugReply& reply, const Row& row, int start) {
    const Page page = Debug_WriteDsRange(reply, row.Size(), start);
    for (int position = page.begin; position < page.end; ++position)
        Debug_WriteValue(reply, *row.Get(position));
}

void WriteContents(DebugReply& reply, const CDS_Map& map, int start) {
    const Page page = Debug_WriteDsRange(reply, map.Size(), start);
    CDS_Map::Iterator entry = EntryAt(map, page.begin);
    for (int position = page.begin; position < page.end; ++position, ++entry) {
        Debug_WriteValue(reply, (*entry).key);
        Debug_WriteValue(reply, (*entry).value);
    }
}

void WriteContents(DebugReply& reply, const CDS_Priority& queue, int start) {
    const Page page = Debug_WriteDsRange(reply, queue.Size(), start);
    for (int position = page.begin; position < page.end; ++position) {
        Debug_WriteValue(reply, *queue.Get(position));
        reply.Double(VM_ItemReal(queue.PriorityAt(position)));
    }
}

void WriteContents(DebugReply& reply, const CDS_Grid& grid, int start) {
    constexpr int64_t MOST_CELLS = 400;
    const int width = std::max(grid.Width(), 0), height = std::max(grid.Height(), 0);
    const int columns = start >= 0 ? start < width : int64_t{width} * height <= MOST_CELLS ? width : 0;
    for (int word : {width, height, columns})
        reply.Int32(word);
    for (int cell = 0; cell < columns * height; ++cell)
        Debug_WriteValue(reply, *grid.Get(std::max(start, 0) + cell / height, cell % height));
}

// --- writing: numbers and texts, of which the collector need not hear --------------------------------------

template<class Row> bool SetElement(Row& row, int position, int, const RValue& value) {
    RValue* element = row.Get(position);
    if (element) RValue_Assign(*element, value);
    return element;
}

bool SetElement(CDS_Map& map, int position, int, const RValue& value) {
    if (position < 0 || position >= map.Size()) return false;
    RValue_Assign((*EntryAt(map, position)).value, value);
    return true;
}

bool SetElement(CDS_Grid& grid, int x, int y, const RValue& value) { return grid.Set(x, y, value); }

} // namespace

void Debug_WriteDsCounts(DebugReply& reply) {
    ScopedLock lock(DsMutex);
    for (int count : {DsLists.SlotCount(), DsStacks.SlotCount(), DsMaps.SlotCount(), DsQueues.SlotCount(),
                      DsPriorities.SlotCount(), DsGrids.SlotCount()})
        reply.Int32(count);
}

void Debug_WriteDsContents(ByteReader& request, DebugReply& reply) {
    const int32_t kind = request.ReadInt32(), index = request.ReadInt32(), start = request.ReadInt32();
    for (int32_t word : {kind, index, std::max(start, 0)})
        reply.Int32(word);
    WithStructure(kind, index, [&](const auto* structure) {
        if (structure)
            WriteContents(reply, *structure, start);
        else
            reply.Int32(-1);
    });
}

void Debug_SetDsElement(ByteReader& request, DebugReply& reply) {
    constexpr uint32_t TEXT = 1;
    const int32_t kind = request.ReadInt32(), index = request.ReadInt32();
    const int32_t position = request.ReadInt32(), row = request.ReadInt32();
    const ScopedValue value = request.ReadUInt32() == TEXT
                                  ? ScopedValue(std::string(Debug_ReadString(request)).c_str())
                                  : ScopedValue::Owning(RValue::Real(request.ReadDouble()));
    bool written = false;
    WithStructure(kind, index, [&](auto* structure) {
        written = structure && SetElement(*structure, position, row, value);
    });
    reply.UInt32(written);
}

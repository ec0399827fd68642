#include <algorithm>
#include <memory>

#include "core/byte_reader.h"
#include "motion/paths.h"
#include "object/record_allowance.h"
#include "script/errors.h"

namespace {

std::vector<std::shared_ptr<CPath>> Paths; // by index; deleted ones are null

bool HasSlot(int32_t index) { return index >= 0 && index < static_cast<int32_t>(Paths.size()); }

} // namespace

void Path_Init() { Path_FreeAll(); }
void Path_FreeAll() { Paths.clear(); }

bool Path_Load(ByteReader chunk, const ByteReader& file) {
    RecordAllowance allowance(file);
    Paths.resize(chunk.ReadCount(4));
    for (std::shared_ptr<CPath>& path : Paths) {
        const uint32_t offset = chunk.ReadUInt32();
        if (!offset) continue;
        ByteReader record = file.At(offset);
        const uint32_t nameOffset = record.ReadUInt32();
        path = std::make_shared<CPath>(nameOffset ? file.TextAt(nameOffset) : "");
        path->LoadFromChunk(record, allowance);
    }
    return true;
}

CPath* Path_Get(int32_t index) { return HasSlot(index) ? Paths[index].get() : nullptr; }
std::shared_ptr<CPath> Path_Hold(int32_t index) { return HasSlot(index) ? Paths[index] : nullptr; }
bool Path_Exists(int32_t index) { return Path_Get(index); }

int32_t Path_CountUsed() {
    return static_cast<int32_t>(
        std::ranges::count_if(Paths, [](const auto& path) { return path != nullptr; }));
}

int32_t Path_Find(const char* name) {
    const auto found =
        std::ranges::find_if(Paths, [=](const auto& path) { return path && path->name == name; });
    return found != Paths.end() ? static_cast<int32_t>(found - Paths.begin()) : -1;
}

const char* Path_GetName(int32_t index) {
    const CPath* path = Path_Get(index);
    return path ? path->name.c_str() : "<undefined>";
}

int32_t Path_Add() {
    const auto index = static_cast<int32_t>(Paths.size());
    Paths.push_back(std::make_shared<CPath>("__newpath" + std::to_string(index)));
    return index;
}

int32_t Path_Duplicate(int32_t index) {
    if (!Path_Exists(index)) return -1;
    const int32_t copy = Path_Add();
    Paths[copy]->Assign(*Paths[index]);
    return copy;
}

bool Path_Assign(int32_t destination, int32_t source) {
    if (!Path_Exists(source) || !HasSlot(destination)) return false;
    if (destination == source) {
        Error_Raise("ERROR: Can not assign a path to itself!");
        return false;
    }
    if (!Paths[destination]) Paths[destination] = std::make_shared<CPath>("");
    Paths[destination]->Assign(*Paths[source]);
    return true;
}

bool Path_Delete(int32_t index) {
    if (!Path_Exists(index)) return false;
    Paths[index].reset();
    return true;
}

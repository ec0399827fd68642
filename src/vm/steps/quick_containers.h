// The built-in functions that stand for the language's own signs, as in list[| i], grid[# x, y] and map[?
// key]. Even the call of a quick form costs more than they do, so the interpreter's loop has their commonest
// cases in it. Like quick forms they answer a value of their own, or an unset one when they have done
// nothing.
#pragma once

#include "data/structures/ds_grids.h"
#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "value/arguments.h"
#include "vm/steps/quick_values.h"

// A number that names a structure or a place in one. -1, which names none, for other kinds.
inline int VM_NumberIn(const RValue& value) {
    if (value.kind != VALUE_REAL) [[unlikely]]
        return -1;
    return Arg_GetInt32(&value, 0);
}

inline RValue VM_CopyOfCell(const RValue* cell) {
    const RValue value = {{.int64 = cell->int64}, cell->flags, RValue_GetKind(*cell)};
    return VM_Share(value) ? value : RValue::Unset();
}

// Only what nobody has to count or to be told of.
inline bool VM_OverwriteCell(RValue* cell, const RValue& value) {
    constexpr uint32_t NUMBERS = 1u << VALUE_REAL | 1u << VALUE_BOOL | 1u << VALUE_INT32 | 1u << VALUE_INT64;
    if (!cell) return false;
    if ((cell->kind | value.kind) != VALUE_REAL) [[unlikely]]
        if (!VM_IsOneOf(*cell, NUMBERS) || !VM_IsOneOf(value, NUMBERS)) return false;
    VM_CopyValue(*cell, value);
    return true;
}

inline RValue* VM_ListCell(const RValue& number, const RValue& position) {
    const CDS_List* list = DsLists.Get(VM_NumberIn(number));
    return list ? list->Get(VM_NumberIn(position)) : nullptr;
}

inline RValue* VM_GridCell(const RValue& number, const RValue& x, const RValue& y) {
    const CDS_Grid* grid = DsGrids.Get(VM_NumberIn(number));
    return grid ? grid->Get(VM_NumberIn(x), VM_NumberIn(y)) : nullptr;
}

// Keys that came from a file have records of their own. Once they share the constant that they are asked for
// with, their letters need not be compared again.
inline void VM_ShareConstantKey(RValue& stored, const RValue& key) {
    if (stored.int64 == key.int64) [[likely]]
        return;
    if (key.kind == VALUE_STRING && key.string->Noted().isConstant) RValue_Assign(stored, key);
}

// Answers use(value), where the value is null for a key that the map lacks.
template<class Use> RValue VM_WithMapCell(const RValue& number, const RValue& key, Use use) {
    const std::optional<uint32_t> hash = CDS_Map::HashOfPlainKey(key);
    if (!hash || !DsMutex.TryLockAsFavoured()) [[unlikely]]
        return RValue::Unset();
    const CDS_Map* map = DsMaps.Get(VM_NumberIn(number));
    CDS_MapEntry* entry = nullptr;
    const RValue result =
        map && map->FindAtOnce(key, *hash, entry) ? use(entry ? &entry->value : nullptr) : RValue::Unset();
    if (entry && result.kind != VALUE_UNSET) VM_ShareConstantKey(entry->key, key);
    DsMutex.UnlockAsFavoured();
    return result;
}

inline RValue VM_MapValue(const RValue& number, const RValue& key) {
    return VM_WithMapCell(number, key,
                          [](RValue* cell) { return cell ? VM_CopyOfCell(cell) : RValue::Undefined(); });
}

inline RValue VM_MapHas(const RValue& number, const RValue& key) {
    return VM_WithMapCell(number, key, [](RValue* cell) { return RValue::Real(cell != nullptr); });
}

inline RValue VM_SetMapValue(const RValue& number, const RValue& key, const RValue& value) {
    return VM_WithMapCell(number, key, [&](RValue* cell) {
        return VM_OverwriteCell(cell, value) ? RValue::Undefined() : RValue::Unset();
    });
}

// The built-in functions that stand for the language's own signs, as in array[@ i], list[| i], grid[# x, y],
// map[? key] and struct[$ name]. Even the call of a quick form costs more than they do, so the interpreter's
// loop has their commonest cases in it. Like quick forms they answer a value of their own, or an unset one
// when they have done nothing.
#pragma once

#include "data/structures/ds_grids.h"
#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "script/variable_names.h"
#include "script/variables.h"
#include "value/arguments.h"
#include "vm/steps/quick_variables.h"

// A number that names a structure or a place in one. -1, which names none, for other kinds.
inline int VM_NumberIn(const RValue& value) {
    if (value.kind != VALUE_REAL) [[unlikely]]
        return -1;
    return Arg_GetInt32(&value, 0);
}

inline RValue VM_CopyOfCell(const RValue* cell) {
    const RValue value = {{.int64 = cell->int64}, 0, RValue_GetKind(*cell)};
    return VM_Share(value) ? value : RValue::Unset();
}

// Numbers, texts, and structs in a structure that the collector knows already.
inline bool VM_OverwriteCell(const DsStructure& structure, RValue& cell, const RValue& value) {
    if ((cell.kind | value.kind) != VALUE_REAL) [[unlikely]] {
        if (cell.kind > VALUE_KIND_MASK || VM_IsOneOf(cell, VM_COUNTED & ~(1u << VALUE_STRING))) return false;
        if (value.kind == VALUE_OBJECT && structure.Proxy())
            GC_WriteBarrier(structure.Proxy(), value.object);
        else if (VM_IsText(value))
            value.string->AddRef();
        else if (!RValue_IsNumeric(value))
            return false;
        if (VM_IsText(cell)) cell.string->Release();
    }
    VM_CopyValue(cell, value);
    return true;
}

inline RValue* VM_ListCell(const CDS_List* list, const RValue& position) {
    if (!list || position.kind != VALUE_REAL) [[unlikely]]
        return nullptr;
    const auto place = static_cast<uint64_t>(Real_ToInt64(position.real));
    if (place >= static_cast<uint32_t>(list->Size())) [[unlikely]]
        return nullptr;
    if (!list->begin()) __builtin_unreachable(); // which spares the caller a second look
    return list->begin() + place;
}

inline RValue* VM_GridCell(const CDS_Grid* grid, const RValue& x, const RValue& y) {
    return grid ? grid->Get(VM_NumberIn(x), VM_NumberIn(y)) : nullptr;
}

// --- arrays, whoever owns them ---

inline RValue VM_CopyOfStored(const RValue* cell) {
    if (cell && cell->kind == VALUE_REAL) return RValue::Real(cell->real);
    return cell && VM_ShareStored(*cell) ? RValue{{.int64 = cell->int64}, cell->flags, cell->kind}
                                         : RValue::Unset();
}

inline RValue VM_SetArrayValue(const RValue& array, const RValue& index, const RValue& value) {
    RValue* element = VM_Element(array, index);
    if (!element || array.array->arrayFlags || !VM_IsOneOf(*element, VM_PLAIN_TO_STORE) ||
        !VM_IsOneOf(value, VM_PLAIN_TO_STORE))
        return RValue::Unset();
    VM_CopyValue(*element, value);
    return RValue::Undefined();
}

// --- maps ---

// Keys that came from a file have records of their own. Once they share the constant that they are asked for
// with, their letters need not be compared again.
inline void VM_ShareConstantKey(RValue& stored, const RValue& key) {
    if (stored.int64 == key.int64) [[likely]]
        return;
    if (key.kind == VALUE_STRING && key.string->Noted().isConstant) RValue_Assign(stored, key);
}

// Answers use(map, value), where the value is null for a key that the map lacks.
template<class Use> RValue VM_WithMapCell(const RValue& number, const RValue& key, Use use) {
    uint32_t hash;
    if (!CDS_Map::HashPlainKey(key, hash) || !DsMutex.TryLockAsFavoured()) [[unlikely]]
        return RValue::Unset();
    struct Hold {
        ~Hold() { DsMutex.UnlockAsFavoured(); }
    } hold;
    const CDS_Map* map = DsMaps.Get(VM_NumberIn(number));
    CDS_MapEntry* entry;
    if (!map || !map->FindAtOnce(key, hash, entry)) [[unlikely]]
        return RValue::Unset();
    if (!entry) return use(*map, nullptr);
    VM_ShareConstantKey(entry->key, key);
    return use(*map, &entry->value);
}

inline RValue VM_MapValue(const RValue& number, const RValue& key) {
    return VM_WithMapCell(number, key, [](const CDS_Map&, const RValue* cell) {
        if (!cell) return RValue::Undefined();
        if (RValue_GetKind(*cell) == VALUE_REAL) [[likely]]
            return RValue::Real(cell->real);
        return VM_CopyOfCell(cell);
    });
}

// For maps that serve as records. False unless the map shares the constant, and the value is a real or a
// text.
inline bool VM_ReadMapField(const RValue& number, const RefString& key, RValue& value) {
    if (!DsMutex.TryLockAsFavoured()) [[unlikely]]
        return false;
    const CDS_Map* map = DsMaps.Get(VM_NumberIn(number));
    const RValue* cell = map ? map->FindByRecord(key) : nullptr;
    bool isRead = cell;
    if (cell && RValue_GetKind(*cell) == VALUE_REAL) [[likely]] {
        value = RValue::Real(cell->real);
    } else if (cell && VM_IsText(*cell)) {
        cell->string->AddRef();
        value = RValue::String(cell->string);
    } else {
        isRead = false;
    }
    DsMutex.UnlockAsFavoured();
    return isRead;
}

inline RValue VM_MapHas(const RValue& number, const RValue& key) {
    return VM_WithMapCell(number, key,
                          [](const CDS_Map&, RValue* cell) { return RValue::Real(cell != nullptr); });
}

inline RValue VM_SetMapValue(const RValue& number, const RValue& key, const RValue& value) {
    return VM_WithMapCell(number, key, [&](const CDS_Map& map, RValue* cell) {
        return cell && VM_OverwriteCell(map, *cell, value) ? RValue::Undefined() : RValue::Unset();
    });
}

// --- structs that serve as dictionaries ---

// One of the struct's own members, under a name that has only one id.
inline RValue* VM_NamedCell(const RValue& holder, const RValue& name) {
    if (holder.kind != VALUE_OBJECT || !holder.object || !VM_IsText(name)) [[unlikely]]
        return nullptr;
    const WZObjectBase& object = *holder.object;
    AskedName* asked = Code_Variable_AskedBefore(*name.string);
    if (!asked || !asked->ids.IsSingle() || object.objectKind != OBJECT_STRUCT || object.slots) [[unlikely]]
        return nullptr;
    return object.variables.FindAgain(asked->ids.Single(), asked->place);
}

inline RValue VM_SetStructValue(const RValue& holder, const RValue& name, const RValue& value) {
    RValue* cell = VariableWriteGuard > 0 ? nullptr : VM_NamedCell(holder, name);
    const bool isSet = cell && *RValue_GetText(name) != '@' && VM_SetCell(holder.object, *cell, value, false);
    return isSet ? RValue::Undefined() : RValue::Unset();
}

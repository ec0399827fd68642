#include "rollback/state/state_reader.h"

#include <cstring>
#include <utility>

#include "object/objects.h"
#include "rollback/state/state_format.h"
#include "script/errors.h"
#include "script/methods.h"
#include "value/collector/collector.h"
#include "value/ref_array.h"

namespace {

// They tell of the lists that the instance is in now.
constexpr uint32_t MEMBERSHIP = INSTANCE_ON_LAYER | INSTANCE_IN_COLLISION_TREE | INSTANCE_OBJECT_CHANGED |
                                INSTANCE_DEACTIVATED | INSTANCE_IN_DEACTIVATED_LIST;

template<class Field> void Read(ByteReader& in, Field& field) {
    std::memcpy(&field, in.ReadBytes(sizeof field), sizeof field);
}

// The cell holds nothing yet.
void Store(RValue& cell, WZObjectBase& container, WZObjectBase* object) {
    if (object && object->objectKind == OBJECT_ARRAY) {
        cell.array = static_cast<RefDynamicArrayOfRValue*>(object);
        cell.array->AddRef();
    } else {
        cell.object = object;
    }
    GC_WriteBarrier(&container, object);
}

} // namespace

// --- instances ---------------------------------------------------------------------------------------------

SavedPlace RollbackReader::ReadInstance(CInstance& instance, bool create) {
    current = &instance;
    const uint32_t flags = in.ReadUInt32();
    const int32_t object = in.ReadInt32();
    if (create) instance.SetObject(object, false);
    instance.SetSpriteIndex(ByteReader(in).ReadInt32()); // the first of the fields; a skeleton goes with it
    instance.instanceFlags = (flags & ~MEMBERSHIP) | (instance.instanceFlags & MEMBERSHIP);

    SavedPlace place{&instance, flags, instance.sortedDepth};
    ReadFields(instance);
    std::swap(place.sortedDepth, instance.sortedDepth); // the room's list finds it by the old one
    ReadMotion(instance);
    Read(in, place.layer);
    Read(in, instance.m_nMouseOver);
    Read(in, instance.knownFrameCount);
    ReadVariables(instance);
    return place;
}

void RollbackReader::ReadFields(CInstance& instance) {
    InstanceRecord_VisitFields([&](const char*, auto field) { Read(in, instance.*field); });
    instance.Set(INSTANCE_PERSISTENT, in.ReadBool32());
    Read(in, instance.alarm);
}

void RollbackReader::ReadMotion(CInstance& instance) {
    if (!in.ReadBool32()) return instance.motionState.reset(); // a path that it has begun since is taken back
    InstanceMotionState& motion = instance.MotionState();
    InstanceRecord_VisitMotion([&](const char*, auto field) { Read(in, motion.*field); });
    instance.SetPathPosition(motion.path_position);
    instance.SetPathPositionPrevious(motion.path_positionprevious);
}

void RollbackReader::ResolveInstanceRefs() {
    for (const auto& [to, id, object] : std::exchange(pending, {})) {
        Store(to.cell, to.container, CInstance_FindById(id));
        if (!to.cell.object)
            Error_Raise("Couldn't find instance %d of object %d (%s) referenced in rollback data", id, object,
                        Object_GetName(object));
    }
}

// --- values ------------------------------------------------------------------------------------------------

namespace {

constexpr size_t SMALLEST_VALUE = sizeof(uint32_t);

} // namespace

void RollbackReader::ReadVariables(WZObjectBase& holder) {
    for (int32_t left = in.ReadCount(sizeof(int32_t) + SMALLEST_VALUE); left > 0; --left) {
        RValue& cell = holder.GetSlot(in.ReadInt32());
        const uint32_t attributes = cell.kind == VALUE_UNSET ? PROPERTY_NORMAL : cell.flags & PROPERTY_NORMAL;
        RValue_Release(cell);
        cell.flags = attributes;
        ReadValue({cell, holder, holder});
    }
}

void RollbackReader::ReadValue(const Destination& to) {
    to.cell.kind = in.ReadUInt32();
    switch (RValue_GetKind(to.cell)) {
    case VALUE_REAL:
    case VALUE_BOOL:
    case VALUE_PTR:
    case VALUE_INT64:
        return Read(in, to.cell.int64);
    case VALUE_INT32:
        return Read(in, to.cell.int32);
    case VALUE_STRING:
        to.cell.string = RefString_Create(in.ReadText());
        return;
    case VALUE_ARRAY:
        return ReadArray(to);
    case VALUE_OBJECT:
        return ReadObject(to);
    default:
        Error_Raise("Invalid RValue in deserialisation");
    }
}

void RollbackReader::ReadArray(const Destination& to) {
    if (!ReadReference(to, OBJECT_ARRAY)) return;
    RefDynamicArrayOfRValue& array = *to.cell.array;
    if (!array.SetLength(in.ReadCount(SMALLEST_VALUE))) in.Fail("no memory for an array");
    for (RValue& item : std::span(array.items, array.length))
        ReadValue({item, array, to.holder});
}

void RollbackReader::ReadObject(const Destination& to) {
    if (in.ReadBool32()) return; // it held none
    const int32_t kind = in.ReadInt32();
    if (kind != OBJECT_INSTANCE) {
        if (ReadReference(to, kind)) ReadVariables(*to.cell.object);
        return;
    }
    const int32_t id = in.ReadInt32(), object = in.ReadInt32();
    Store(to.cell, to.container, id == OWN_INSTANCE_ID ? current : CInstance_FindById(id));
    if (!to.cell.object) pending.push_back({to, id, object});
}

bool RollbackReader::ReadReference(const Destination& to, int32_t kind) {
    switch (const int marker = in.ReadUInt8()) {
    case REFERENCE_NEW:
        if (in.ReadUInt32() != objects.size()) in.Fail("a reference is out of turn");
        objects.push_back(CreateObject(kind, to.holder));
        Store(to.cell, to.container, objects.back());
        return true;
    case REFERENCE_KNOWN:
        if (const uint32_t index = in.ReadUInt32(); index < objects.size())
            Store(to.cell, to.container, objects[index]);
        else
            Error_Raise("RefID %d has no object (malformed input?)", int(index));
        return false;
    case REFERENCE_SELF:
        Store(to.cell, to.container, current);
        return false;
    case REFERENCE_MISSING:
        Store(to.cell, to.container, CreateObject(kind, to.holder));
        return true;
    default:
        Error_Raise("Invalid ReferenceKind %d (malformed input?)", marker);
        return false;
    }
}

WZObjectBase* RollbackReader::CreateObject(int32_t kind, WZObjectBase& holder) {
    if (!RollbackState_CanGoDeeper()) in.Fail("values are nested too deeply");
    RValue value;
    switch (kind) {
    case OBJECT_ARRAY:
        value.array = RefDynamicArrayOfRValue_Create();
        value.array->Release(); // its first holder is the cell that it is stored in
        return value.array;
    case OBJECT_STRUCT:
        Struct_NewValue(value);
        Struct_InitAsObject(value);
        value.object->className = "___struct___";
        return value.object;
    case OBJECT_METHOD:
        if (!Method_Bind(value, &holder, in.ReadInt32())) in.Fail("a method has no function");
        return value.object;
    default:
        Error_Raise("No idea how to create OBJECT_KIND=%d", kind);
        in.Fail("an object is of a kind that cannot be made");
    }
}

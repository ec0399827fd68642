#include "rollback/state/state_reader.h"

#include <cstring>
#include <utility>
#include <vector>

#include "object/objects.h"
#include "rollback/state/state_format.h"
#include "script/errors.h"
#include "value/collector/collector.h"

namespace {

// They tell of the lists that the instance is in now.
constexpr uint32_t MEMBERSHIP = INSTANCE_ON_LAYER | INSTANCE_IN_COLLISION_TREE | INSTANCE_OBJECT_CHANGED |
                                INSTANCE_DEACTIVATED | INSTANCE_IN_DEACTIVATED_LIST;

template<class Field> void Read(ByteReader& in, Field& field) {
    std::memcpy(&field, in.ReadBytes(sizeof field), sizeof field);
}

} // namespace

// --- instances ---------------------------------------------------------------------------------------------

SavedPlace RollbackReader::ReadInstance(int32_t index) {
    auto& instance = static_cast<CInstance&>(objects[index]);
    const uint32_t flags = in.ReadUInt32();
    const int32_t object = in.ReadInt32();
    instance.id = in.ReadInt32();
    if (instance.object_index != object || !instance.object)
        instance.SetObject(object, instance.IsInARoom() && !instance.Has(INSTANCE_IN_DEACTIVATED_LIST));
    instance.SetSpriteIndex(ByteReader(in).ReadInt32()); // the first of the fields; a skeleton goes with it
    {
        const LifeChange change(instance);
        instance.instanceFlags = (flags & ~MEMBERSHIP) | (instance.instanceFlags & MEMBERSHIP);
    }

    SavedPlace place{&instance, flags, instance.sortedDepth};
    ReadFields(instance);
    std::swap(place.sortedDepth, instance.sortedDepth); // the room's list finds it by the old one
    ReadMotion(instance);
    Read(in, place.layer);
    Read(in, instance.m_nMouseOver);
    Read(in, instance.knownFrameCount);
    Read(in, instance.destroyFrame);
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

// --- what they hold ----------------------------------------------------------------------------------------

namespace {

constexpr size_t SMALLEST_VALUE = sizeof(uint32_t);

// For reports, which look at nothing but its contents.
WZObjectBase* MakeStandIn(ObjectKind kind, int32_t instanceId) {
    if (kind == OBJECT_INSTANCE) return new CInstance(0, 0, instanceId, InternalObjectIndex, false);
    if (kind == OBJECT_METHOD) return CScriptRef::Create();
    if (kind != OBJECT_ARRAY) return WZObjectBase_Alloc(0, VALUE_UNSET, kind, false);
    RefDynamicArrayOfRValue* array = RefDynamicArrayOfRValue_Create();
    array->Release(); // its first holder is the cell that it is stored in
    return array;
}

} // namespace

void RollbackReader::ReadVariables(WZObjectBase& holder) {
    if (nextLayout < objects.layouts.size()) holder.variables.GoBackTo(objects.layouts[nextLayout++]);
    std::vector<int32_t> ids(in.ReadCount(sizeof(int32_t) + sizeof(uint8_t) + SMALLEST_VALUE));
    for (int32_t& id : ids)
        id = in.ReadInt32();
    for (const int32_t id : ids) {
        RValue& cell = holder.GetOrAddVar(id);
        const uint32_t attributes = in.ReadUInt8();
        ReadValue(cell, holder);
        cell.flags = attributes;
    }
}

void RollbackReader::ReadValue(RValue& cell, WZObjectBase& container) {
    RValue value = {{.int64 = 0}, 0, in.ReadUInt32()};
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
    case VALUE_PTR:
    case VALUE_INT64:
        value.int64 = in.ReadInt64();
        break;
    case VALUE_INT32:
        value.int32 = in.ReadInt32();
        break;
    case VALUE_STRING: {
        const char* text = in.ReadText();
        if (cell.kind == value.kind && std::strcmp(RValue_GetText(cell), text) == 0) return;
        value.string = RefString_Create(text);
        break;
    }
    case VALUE_ARRAY:
    case VALUE_OBJECT:
        value.object = ReadReference();
        if (cell.kind == value.kind && cell.object == value.object) return;
        if (RValue_GetKind(value) == VALUE_ARRAY && value.array) value.array->AddRef();
        GC_WriteBarrier(&container, value.object);
        break;
    }
    RValue_Free(cell);
    cell = value;
}

WZObjectBase* RollbackReader::ReadReference() {
    const uint8_t reference = in.ReadUInt8();
    if (reference == REFERENCE_NONE) return nullptr;
    if (reference == REFERENCE_KNOWN) {
        const int32_t index = in.ReadInt32();
        if (index < 0 || index >= next) in.Fail("a reference leads to no object");
        return &objects[index];
    }
    const auto kind = static_cast<ObjectKind>(in.ReadInt16());
    const int32_t instanceId = in.ReadInt32();
    const int32_t index = next++;
    if (index == objects.Count()) objects.Add(*MakeStandIn(kind, instanceId));
    if (reference == REFERENCE_NEW) ReadContents(objects[index]);
    return &objects[index];
}

void RollbackReader::ReadContents(WZObjectBase& object) {
    if (!RollbackState_CanGoDeeper()) in.Fail("values are nested too deeply");
    if (object.objectKind == OBJECT_ARRAY) {
        auto& array = static_cast<RefDynamicArrayOfRValue&>(object);
        if (!array.SetLength(in.ReadCount(SMALLEST_VALUE))) in.Fail("no memory for an array");
        for (RValue& item : std::span(array.items, array.length))
            ReadValue(item, array);
        return;
    }
    if (object.objectKind == OBJECT_METHOD) {
        auto& method = static_cast<CScriptRef&>(object);
        method.functionName = reinterpret_cast<const char*>(in.ReadInt64());
        ReadValue(method.boundSelf, method);
        ReadValue(method.scope, method);
    }
    ReadVariables(object);
}

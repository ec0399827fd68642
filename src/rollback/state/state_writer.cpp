#include "rollback/state/state_writer.h"

#include <algorithm>

#include "collision/bounding_boxes.h"
#include "host/os/process.h"
#include "rollback/state/state_format.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "script/errors.h"
#include "script/variables.h"
#include "value/ref_array.h"

bool RollbackState_CanGoDeeper() {
    constexpr size_t RESERVE = 256 * 1024; // for the report of the error
    if (Host_StackBytesLeft() >= RESERVE) return true;
    Error_Raise("Values are nested too deeply for rollback");
    return false;
}

namespace {

// A layer that was made for a depth has a new id each time, so the depth alone must tell of it.
int32_t LayerIdOf(const CInstance& instance) {
    const RoomLayer* layer = Layer_FindByID(Room_Current(), instance.layer);
    return layer && layer->managed ? -1 : instance.layer;
}

} // namespace

void RollbackWriter::WriteInstance(CInstance& instance) {
    if (instance.Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(&instance, false);
    out.Write(instance.instanceFlags, instance.object_index, instance.id);
    InstanceRecord_VisitFields([&](const char*, auto field) { out.Write(instance.*field); });
    out.Write(int32_t(instance.Has(INSTANCE_PERSISTENT)));
    for (int32_t alarm : instance.alarm)
        out.Write(alarm);
    const InstanceMotionState* motion = instance.motionState.get();
    out.Write(int32_t(motion != nullptr));
    if (motion) InstanceRecord_VisitMotion([&](const char*, auto field) { out.Write(motion->*field); });
    out.Write(LayerIdOf(instance), instance.m_nMouseOver, instance.knownFrameCount, instance.destroyFrame);
    WriteVariables(instance);
}

// By their ids: the order of a map depends on the order in which it was filled.
void RollbackWriter::WriteVariables(const WZObjectBase& holder) {
    const size_t first = variables.size();
    if (holder.Variables())
        for (const VariableMap::Entry& variable : *holder.Variables())
            if (RValue_GetKind(*variable.value) != VALUE_UNSET) variables.push_back(variable);
    objects.layouts.push_back(holder.variables.KeepLayout());
    const size_t end = variables.size();
    std::ranges::sort(std::span(variables).subspan(first), {}, &VariableMap::Entry::key);

    out.Write(int32_t(end - first));
    for (size_t index = first; index < end; ++index)
        out.Write(variables[index].key);
    for (size_t index = first; index < end; ++index) {
        const RValue& value = *variables[index].value;
        out.Write(uint8_t(value.flags & PROPERTY_NORMAL));
        WriteValue(value);
    }
    variables.resize(first);
}

void RollbackWriter::WriteValue(const RValue& value) {
    out.Write(value.kind);
    switch (RValue_GetKind(value)) {
    case VALUE_UNSET:
    case VALUE_UNDEFINED:
    case VALUE_NULL:
        return;
    case VALUE_REAL:
    case VALUE_BOOL:
    case VALUE_PTR:
    case VALUE_INT64:
        return out.Write(value.int64);
    case VALUE_INT32:
        return out.Write(value.int32);
    case VALUE_STRING:
        return out.WriteText(RValue_GetText(value));
    case VALUE_ARRAY:
    case VALUE_OBJECT:
        return WriteReference(value.object);
    default:
        Error_Raise("Can't serialize RValue with kind=%d (%s)", int(value.kind), RValue_KindName(value));
    }
}

namespace {

// What the engine made, and what hangs on globals alone, is no part of the managed instances.
bool IsForeign(const WZObjectBase& object) {
    switch (object.objectKind) {
    case OBJECT_ARRAY:
    case OBJECT_METHOD:
        return false;
    case OBJECT_STRUCT:
        return object.flags & OBJECT_ROOTED || &object == GlobalObject;
    case OBJECT_INSTANCE: // one that has left its room can still be the self of a method
        return !static_cast<const CInstance&>(object).Has(INSTANCE_MANAGED);
    default:
        return true;
    }
}

} // namespace

void RollbackWriter::WriteReference(WZObjectBase* object) {
    if (!object) return out.Write(uint8_t(REFERENCE_NONE));
    if (const auto* known = indices.Find(reinterpret_cast<uintptr_t>(object)))
        return out.Write(uint8_t(REFERENCE_KNOWN), known->value);
    Enter(*object);
    const bool isForeign = IsForeign(*object);
    const CInstance* instance = Object_AsInstance(object);
    out.Write(uint8_t(isForeign ? REFERENCE_FOREIGN : REFERENCE_NEW), int16_t(object->objectKind),
              instance ? instance->id : 0);
    if (isForeign) return;
    complete = complete && RollbackState_CanGoDeeper();
    if (complete) WriteContents(*object);
}

void RollbackWriter::Enter(WZObjectBase& object) {
    indices.Insert(reinterpret_cast<uintptr_t>(&object), objects.Add(object));
}

void RollbackWriter::WriteContents(const WZObjectBase& object) {
    if (object.objectKind == OBJECT_ARRAY) {
        const auto& array = static_cast<const RefDynamicArrayOfRValue&>(object);
        out.Write(array.length);
        for (const RValue& item : std::span(array.items, array.length))
            WriteValue(item);
        return;
    }
    if (object.objectKind == OBJECT_METHOD) {
        const auto& method = static_cast<const CScriptRef&>(object);
        out.Write(reinterpret_cast<intptr_t>(method.functionName)); // lasts as long as the function
        WriteValue(method.boundSelf);
        WriteValue(method.scope);
    }
    WriteVariables(object);
}

#include "rollback/state/state_writer.h"

#include <algorithm>

#include "collision/bounding_boxes.h"
#include "host/os/process.h"
#include "rollback/state/state_format.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "script/errors.h"
#include "script/methods.h"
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
    current = &instance;
    if (instance.Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(&instance, false);
    out.Write(instance.instanceFlags, instance.object_index);
    InstanceRecord_VisitFields([&](const char*, auto field) { out.Write(instance.*field); });
    out.Write(int32_t(instance.Has(INSTANCE_PERSISTENT)));
    for (int32_t alarm : instance.alarm)
        out.Write(alarm);
    const InstanceMotionState* motion = instance.motionState.get();
    out.Write(int32_t(motion != nullptr));
    if (motion) InstanceRecord_VisitMotion([&](const char*, auto field) { out.Write(motion->*field); });
    out.Write(LayerIdOf(instance), instance.m_nMouseOver, instance.knownFrameCount);
    WriteVariables(instance);
}

// By their ids: the order of a map depends on the order in which it was filled, which a load changes.
void RollbackWriter::WriteVariables(const WZObjectBase& holder) {
    const size_t first = variables.size();
    if (holder.Variables())
        for (const VariableMap::Entry& variable : *holder.Variables())
            if (RValue_GetKind(*variable.value) != VALUE_UNSET) variables.push_back(variable);
    const size_t end = variables.size();
    std::ranges::sort(std::span(variables).subspan(first), {}, &VariableMap::Entry::key);

    out.Write(int32_t(end - first));
    for (size_t index = first; index < end; ++index) {
        out.Write(variables[index].key);
        WriteValue(*variables[index].value);
    }
    variables.resize(first);
}

void RollbackWriter::WriteValue(const RValue& value) {
    out.Write(value.kind);
    switch (RValue_GetKind(value)) {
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
        return WriteArray(value.array);
    case VALUE_OBJECT:
        return WriteObject(value.object);
    default:
        Error_Raise("Can't serialize RValue with kind=%d (%s)", int(value.kind), RValue_KindName(value));
    }
}

void RollbackWriter::WriteArray(const RefDynamicArrayOfRValue* array) {
    if (!array) return out.Write(uint8_t(REFERENCE_MISSING), int32_t(0));
    if (!WriteReference(*array)) return;
    out.Write(array->length);
    for (const RValue& item : std::span(array->items, array->length))
        WriteValue(item);
}

void RollbackWriter::WriteObject(const WZObjectBase* object) {
    out.Write(int32_t(object == nullptr));
    if (!object) return;
    out.Write(int32_t(object->objectKind));
    if (object->objectKind == OBJECT_INSTANCE) {
        const auto* instance = static_cast<const CInstance*>(object);
        return out.Write(instance == current ? OWN_INSTANCE_ID : instance->id, instance->object_index);
    }
    if (!WriteReference(*object)) return;
    if (object->objectKind == OBJECT_METHOD) out.Write(FunctionIdOf(*static_cast<const CScriptRef*>(object)));
    WriteVariables(*object);
}

bool RollbackWriter::WriteReference(const WZObjectBase& object) {
    const auto address = reinterpret_cast<uintptr_t>(&object);
    if (const auto* known = indices.Find(address)) {
        out.Write(uint8_t(REFERENCE_KNOWN), known->value);
        return false;
    }
    complete = complete && RollbackState_CanGoDeeper();
    out.Write(uint8_t(REFERENCE_NEW), indices.Count());
    indices.Insert(address, indices.Count());
    return complete;
}

int32_t RollbackWriter::FunctionIdOf(const CScriptRef& method) {
    if (!method.script) return Method_GetFunctionId(&method);
    const auto [entry, isNew] = functionIds.try_emplace(method.script);
    if (isNew) entry->second = Method_GetFunctionId(&method);
    return entry->second;
}

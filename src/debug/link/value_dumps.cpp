#include "debug/link/value_dumps.h"

#include <string_view>
#include <tuple>

#include "collision/bounding_boxes.h"
#include "core/game_format.h"
#include "debug/link/evaluation.h"
#include "debug/link/link.h"
#include "debug/link/reply.h"
#include "script/builtin_variables.h"
#include "script/variables.h"
#include "sprite/sprites.h"
#include "value/collector/object_release.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

// --- values ------------------------------------------------------------------------------------------------

namespace {

void WriteReference(DebugReply& reply, const WZObjectBase* object) {
    reply.Address(object);
    if (object) DebugLink.sentReferences.insert(reinterpret_cast<uintptr_t>(object));
}

WZObjectBase* FindReference(uint64_t reference) {
    return DebugLink.sentReferences.contains(reference) ? GC_FindObject(reference) : nullptr;
}

template<class Visit> void ForEachSetVariable(const WZObjectBase* object, Visit visit) {
    if (!object || !object->Variables()) return;
    for (const VariableMap::Entry& entry : *object->Variables())
        if (entry.key != STATICS_READY_VARIABLE && RValue_GetKind(*entry.value) != VALUE_UNSET)
            visit(entry.key, *entry.value);
}

} // namespace

void Debug_WriteValue(DebugReply& reply, const RValue& value) {
    reply.UInt32(value.kind);
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return reply.Double(value.real);
    case VALUE_STRING:
        return Debug_WriteString(reply, value.string ? value.string->Text() : nullptr);
    case VALUE_ARRAY:
        return WriteReference(reply, value.array);
    case VALUE_PTR:
    case VALUE_INT64:
        return reply.UInt64(value.int64);
    case VALUE_OBJECT:
        WriteReference(reply, value.object);
        return reply.Int32(value.object ? value.object->objectKind : 0);
    case VALUE_INT32:
        return reply.Int32(value.int32);
    }
}

void Debug_WriteOwner(DebugReply& reply, WZObjectBase* owner) {
    if (const CInstance* instance = Object_AsInstance(owner)) return reply.Int32(instance->id);
    reply.Int32(-1);
    Debug_WriteValue(reply, owner ? RValue::Object(owner) : RValue::Unset());
}

// --- variables ---------------------------------------------------------------------------------------------

void Debug_WriteVariables(DebugReply& reply, const WZObjectBase* object) {
    DebugReply::Count count(reply);
    ForEachSetVariable(object, [&](int id, const RValue& value) {
        reply.Int32(id);
        Debug_WriteValue(reply, value);
        ++count;
    });
}

namespace {

// The global object also holds every script as a method, and the collector's root.
bool IsGameData(const RValue& value) {
    if (RValue_GetKind(value) != VALUE_OBJECT) return true;
    return value.object && value.object->objectKind != OBJECT_METHOD &&
           value.object->objectKind != OBJECT_CONTAINER;
}

bool IsEnginePrototype(const WZObjectBase& object) {
    const std::string_view name = object.className ? object.className : "";
    return name == "[[Instance]]" || name == "[[Method]]";
}

// A property of the engine shows what its getter answers.
void WriteMember(DebugReply& reply, WZObjectBase* owner, const RValue& member) {
    WZObjectBase* accessor = RValue_GetAccessor(member);
    if (!accessor) return Debug_WriteValue(reply, member);
    const DebugEvaluation evaluation;
    ScopedValue answer;
    Property_Get(accessor, owner, WHOLE_VALUE, answer);
    Debug_WriteValue(reply, answer);
}

} // namespace

void Debug_WriteGlobals(DebugReply& reply, bool wanted) {
    DebugReply::Count count(reply);
    ForEachSetVariable(wanted ? GlobalObject : nullptr, [&](int id, const RValue& value) {
        if (id < FIRST_NAMED_VARIABLE || !IsGameData(value)) return;
        reply.Int32(id - FIRST_NAMED_VARIABLE);
        Debug_WriteValue(reply, value);
        ++count;
    });
}

void Debug_WriteStruct(DebugReply& reply, uint64_t reference) {
    WZObjectBase* owner = FindReference(reference);
    reply.UInt32(owner != nullptr);
    if (!owner) return;
    DebugReply::Count count(reply);
    for (const WZObjectBase* object = owner; object; object = object->prototype) {
        if (IsEnginePrototype(*object)) continue;
        ForEachSetVariable(object, [&](int id, const RValue& value) {
            Debug_WriteString(reply, Code_Variable_GetName(id));
            WriteMember(reply, owner, value);
            ++count;
        });
    }
}

void Debug_WriteArray(DebugReply& reply, uint64_t reference) {
    const WZObjectBase* object = FindReference(reference);
    const auto* array = object && object->objectKind == OBJECT_ARRAY
                            ? static_cast<const RefDynamicArrayOfRValue*>(object)
                            : nullptr;
    const int32_t length = array ? array->length : 0;
    for (int32_t word : {length, 0, length}) // all of it: from its start, so many
        reply.Int32(word);
    for (int32_t i = 0; i < length; ++i)
        Debug_WriteValue(reply, array->items[i]);
}

// --- instances ---------------------------------------------------------------------------------------------

namespace {

void WriteFloats(DebugReply& reply, std::initializer_list<float> numbers) {
    for (float number : numbers)
        reply.Float(number);
}

ScopedValue ReadBuiltIn(CInstance& instance, const char* name) {
    ScopedValue value;
    Variable_BuiltIn_Get(&instance, Variable_BuiltIn_Find(name), WHOLE_VALUE, value);
    return value;
}

void WriteMotionAndLooks(DebugReply& reply, CInstance& instance) {
    WriteFloats(reply, {instance.x, instance.y, instance.direction, instance.friction, instance.gravity,
                        instance.gravity_direction, instance.hspeed, instance.vspeed, instance.speed,
                        instance.xprevious, instance.yprevious});
    reply.Int32(instance.sprite_index);
    WriteFloats(reply, {instance.image_alpha, instance.image_angle});
    reply.UInt32(instance.image_blend);
    reply.Float(instance.image_index);
    reply.Int32(static_cast<int32_t>(instance.GetImageNumber()));
    WriteFloats(reply, {instance.image_speed, instance.image_xscale, instance.image_yscale});
}

void WritePath(DebugReply& reply, const InstanceMotionState& state) {
    reply.Int32(state.path_index);
    WriteFloats(reply, {state.path_position, state.path_positionprevious});
    reply.Int32(state.path_endaction);
    WriteFloats(reply, {state.path_scale, state.path_speed, state.path_orientation});
}

void WriteBoxAndSize(DebugReply& reply, CInstance& instance) {
    // A stale box stays stale: the game computes it when it needs it, and tells the collision tree then.
    auto box = std::tie(instance.bbox_top, instance.bbox_bottom, instance.bbox_left, instance.bbox_right,
                        instance.instanceFlags);
    const std::tuple<float, float, float, float, uint32_t> before = box;
    if (instance.Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(&instance, false);
    const auto [top, bottom, left, right, flags] = std::tuple<float, float, float, float, uint32_t>(box);
    box = before;
    WriteFloats(reply, {top, bottom, left, right});
    const CSprite* sprite = Sprite_Get(instance.sprite_index);
    if (!sprite) return WriteFloats(reply, {0, 0, 0, 0});
    const float across = instance.image_xscale, down = instance.image_yscale;
    WriteFloats(reply, {float(sprite->width) * across, float(sprite->height) * down,
                        float(sprite->xOrigin) * across, float(sprite->yOrigin) * down});
}

void WritePhysics(DebugReply& reply, CInstance& instance) {
    constexpr bool FLAG = true;
    static constexpr struct {
        const char* name;
        bool isFlag = false;
    } FIELDS[] = {
        {"phy_active", FLAG},
        {"phy_fixed_rotation", FLAG},
        {"phy_angular_velocity"},
        {"phy_linear_velocity_x"},
        {"phy_linear_velocity_y"},
        {"phy_speed_x"},
        {"phy_speed_y"},
        {"phy_position_x"},
        {"phy_position_y"},
        {"phy_rotation"},
        {"phy_bullet", FLAG},
        {"phy_com_x"},
        {"phy_com_y"},
        {"phy_dynamic", FLAG},
        {"phy_kinematic", FLAG},
        {"phy_inertia"},
        {"phy_mass"},
        {"phy_sleeping", FLAG},
    };
    for (const auto& field : FIELDS) {
        const ScopedValue value = instance.physicsObject ? ReadBuiltIn(instance, field.name) : ScopedValue();
        const double number = value.kind == VALUE_REAL || value.kind == VALUE_BOOL ? value.real : 0;
        if (field.isFlag)
            reply.UInt32(number != 0);
        else
            reply.Float(static_cast<float>(number));
    }
}

} // namespace

void Debug_WriteInstance(DebugReply& reply, CInstance& instance) {
    InstanceMotionState none;
    none.timeline_speed = none.timeline_position = -1;
    const InstanceMotionState& state = instance.motionState ? *instance.motionState : none;

    reply.Int32(instance.id);
    reply.Int32(instance.object_index);
    WriteMotionAndLooks(reply, instance);
    for (int32_t alarm : instance.alarm)
        reply.Int32(alarm);
    WritePath(reply, state);
    WriteFloats(reply, {instance.xstart, instance.ystart});
    reply.UInt32(instance.Has(INSTANCE_PERSISTENT));
    reply.Float(instance.depth);
    reply.UInt32(instance.Has(INSTANCE_VISIBLE));
    reply.Int32(instance.mask_index);
    reply.UInt32(instance.Has(INSTANCE_SOLID));
    WriteBoxAndSize(reply, instance);
    WritePhysics(reply, instance);
    reply.Int32(state.timeline_index);
    reply.UInt32(instance.Has(INSTANCE_TIMELINE_RUNNING));
    WriteFloats(reply, {state.timeline_speed, state.timeline_position});
    reply.UInt32(instance.Has(INSTANCE_TIMELINE_LOOP));
    if (LayersEnabled) reply.Float(static_cast<float>(instance.layer));
    Debug_WriteValue(reply, ReadBuiltIn(instance, "sequence_instance"));
    Debug_WriteVariables(reply, &instance);
}

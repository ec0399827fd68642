#include "object/instances/instance_saves.h"

#include "object/objects.h"
#include "object/upcalls.h"
#include "sprite/sprites.h"
#include "value/collector/collector.h"

namespace {

// In numbers of four bytes.
constexpr size_t NUMBER = 4, PLAIN_FIELDS = 28 + ALARM_COUNT, MOTION_FIELDS = 13;

template<class Stream> void StreamFields(Stream& stream, CInstance& instance, bool& persistent) {
    stream(instance.sprite_index, instance.image_index, instance.image_speed, instance.image_xscale,
           instance.image_yscale, instance.image_angle, instance.image_alpha, instance.image_blend,
           instance.mask_index, instance.depth);
    stream(instance.x, instance.y, instance.xstart, instance.ystart, instance.xprevious, instance.yprevious);
    stream(instance.direction, instance.speed, instance.friction, instance.gravity_direction,
           instance.gravity, instance.hspeed, instance.vspeed);
    stream(instance.bbox_left, instance.bbox_right, instance.bbox_top, instance.bbox_bottom, persistent);
    for (int32_t& alarm : instance.alarm)
        stream(alarm);
}

template<class Stream> void StreamMotion(Stream& stream, InstanceMotionState& motion) {
    stream(motion.path_index, motion.path_position, motion.path_positionprevious, motion.path_speed,
           motion.path_scale, motion.path_orientation, motion.path_endaction, motion.pathOriginX,
           motion.pathOriginY);
    stream(motion.timeline_index, motion.timelinePositionPrevious, motion.timeline_position,
           motion.timeline_speed);
}

// The new instance has these from its object, or they tell of lists and sequences that it is not in.
constexpr uint32_t NOT_FROM_SAVE = INSTANCE_MANAGED | INSTANCE_BBOX_DIRTY | INSTANCE_ON_LAYER |
                                   INSTANCE_IN_COLLISION_TREE | INSTANCE_OBJECT_CHANGED |
                                   INSTANCE_IN_DEACTIVATED_LIST | INSTANCE_SEQUENCE_CREATED |
                                   INSTANCE_IN_SEQUENCE | INSTANCE_FRAMES_LED;

} // namespace

void CInstance_Serialise(CInstance& instance, SaveWriter& writer) {
    if (instance.Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(&instance, false);
    writer(instance.id, instance.instanceFlags, instance.object_index);
    bool persistent = instance.Has(INSTANCE_PERSISTENT);
    StreamFields(writer, instance, persistent);
    writer(instance.motionState != nullptr);
    if (instance.motionState) StreamMotion(writer, *instance.motionState);
    writer(instance.layer);

    const VariableMap* variables = instance.Variables();
    writer.Count(variables ? variables->Count() : 0);
    if (!variables) return;
    for (const VariableMap::Entry& variable : *variables) {
        writer(variable.key);
        writer.Value(*variable.value);
    }
}

SavedInstance CInstance_ReadSaved(SaveReader& reader) {
    SavedInstance saved;
    reader(saved.id, saved.flags, saved.object);
    saved.fields = reader;
    reader.Skip(PLAIN_FIELDS * NUMBER);
    if (reader.ReadBool32()) reader.Skip(MOTION_FIELDS * NUMBER);
    reader.Skip(NUMBER); // the layer
    for (int32_t left = reader.ReadCount(2 * NUMBER); left > 0; --left)
        saved.variables.push_back({reader.ReadInt32(), reader.Value()});
    return saved;
}

void CInstance_Choose(SavedInstance& saved, CInstance* running) {
    const bool goesOn = running && running->object_index == saved.object;
    saved.instance = goesOn ? running : new CInstance(0, 0, saved.id, saved.object, false);
}

void CInstance_Deserialise(const SavedInstance& saved) {
    CInstance* instance = saved.instance;
    instance->BeginAnew(saved.object);
    // A sequence shows and hides its actors, and would no longer show them again.
    const uint32_t own = NOT_FROM_SAVE | (saved.flags & INSTANCE_IN_SEQUENCE ? INSTANCE_VISIBLE : 0);
    instance->instanceFlags = (saved.flags & ~own) | (instance->instanceFlags & own);

    SaveReader reader(saved.fields);
    bool persistent = false;
    StreamFields(reader, *instance, persistent);
    instance->Set(INSTANCE_PERSISTENT, persistent);
    instance->knownFrameCount = -1;
    if (!Sprite_Exists(instance->sprite_index)) Sprite_NoteLost(instance->sprite_index);
    if (reader.ReadBool32()) {
        InstanceMotionState& motion = instance->MotionState();
        StreamMotion(reader, motion);
        instance->SetPathPosition(motion.path_position);
        instance->SetPathPositionPrevious(motion.path_positionprevious);
    }
    reader(instance->layer);
    for (const SavedVariable& variable : saved.variables)
        Variable_Restore(*instance, variable);
}

// An empty cell would still count as a variable for game code that asks by name. No code runs during a load
// that could be holding on to it.
void Variable_Restore(WZObjectBase& holder, const SavedVariable& variable) {
    if (variable.value.kind == VALUE_UNSET) return holder.RemoveVar(variable.id);
    RValue& cell = holder.GetOrAddVar(variable.id);
    const OwnerScope owner(&holder);
    RValue_Assign(cell, variable.value);
    cell.flags = PROPERTY_NORMAL;
}

// The built-in variables of instances: where they stand, how they move and look. Setters go through the
// instance's own, which keep the collision tree and the room in step.
#include <algorithm>

#include "object/builtin_tables.h"
#include "object/objects.h"
#include "object/upcalls.h"
#include "sprite/sprites.h"
#include "value/arguments.h"
#include "value/collector/collector.h"

namespace {

using Instance = CInstance;

// --- plain values ---

template<auto Field> bool GetField(Instance* self, int, RValue& result) {
    result = RValue::Real(self->*Field);
    return true;
}
template<float Instance::*Field> bool SetField(Instance* self, int, const RValue& value) {
    self->*Field = static_cast<float>(RValue_GetReal(value));
    return true;
}
// For numbers that something else hangs on.
template<void (Instance::*Setter)(float)> bool SetThrough(Instance* self, int, const RValue& value) {
    (self->*Setter)(static_cast<float>(RValue_GetReal(value)));
    return true;
}
int32_t RoundSingle(const RValue& value) {
    return VariableValue_Round(RValue::Real(static_cast<float>(RValue_GetReal(value))));
}
template<void (Instance::*Setter)(int32_t)> bool SetRounded(Instance* self, int, const RValue& value) {
    (self->*Setter)(RoundSingle(value));
    return true;
}

template<uint32_t Flag> bool GetFlag(Instance* self, int, RValue& result) {
    result = RValue::Real(self->Has(Flag));
    return true;
}
template<uint32_t Flag, bool (*IsOn)(const RValue&)> bool SetFlag(Instance* self, int, const RValue& value) {
    self->Set(Flag, IsOn(value));
    return true;
}

// --- place, identity ---

bool SetX(Instance* self, int, const RValue& value) {
    self->SetPosition(static_cast<float>(RValue_GetReal(value)), self->y);
    return true;
}
bool SetY(Instance* self, int, const RValue& value) {
    self->SetPosition(self->x, static_cast<float>(RValue_GetReal(value)));
    return true;
}

bool GetAlarm(Instance* self, int arrayIndex, RValue& result) {
    result = RValue::Real(self->alarm[VariableIndex_Clamp(arrayIndex, ALARM_COUNT)]);
    return true;
}
bool SetAlarm(Instance* self, int arrayIndex, const RValue& value) {
    self->alarm[VariableIndex_Clamp(arrayIndex, ALARM_COUNT)] = Real_ToInt32(RValue_GetReal(value));
    return true;
}

bool SetSolid(Instance* self, int, const RValue& value) {
    self->SetSolid(VariableValue_IsNonZero(value));
    return true;
}

bool GetSequenceInstance(Instance* self, int, RValue& result) {
    result = self->ownerSequence ? RValue::Object(self->ownerSequence) : RValue::Undefined();
    return true;
}

// --- bounding box ---

// Edges are exclusive unless boxes are whole pixels. The last point inside is a little before the edge.
constexpr double BEFORE_EDGE = 1e-5f;

template<float Instance::*Edge> bool GetNearEdge(Instance* self, int, RValue& result) {
    if (self->Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(self, true);
    result = RValue::Real(self->*Edge);
    return true;
}
template<float Instance::*Edge> bool GetFarEdge(Instance* self, int, RValue& result) {
    GetNearEdge<Edge>(self, 0, result);
    if (!InclusiveBBoxCollision) result.real -= BEFORE_EDGE;
    return true;
}

// --- looks ---

bool SetSpriteIndex(Instance* self, int, const RValue& value) {
    self->SetSpriteIndex(RValue_ToInt32(value));
    return true;
}

bool GetImageIndex(Instance* self, int, RValue& result) {
    result = RValue::Real(self->GetImageIndex());
    return true;
}
bool GetImageNumber(Instance* self, int, RValue& result) {
    result = RValue::Real(self->GetImageNumber());
    return true;
}

// The frame while the animation stands still, else -1.
bool GetImageSingle(Instance* self, int, RValue& result) {
    result = RValue::Real(self->image_speed == 0 ? self->GetImageIndex() : -1);
    return true;
}
bool SetImageSingle(Instance* self, int, const RValue& value) {
    const auto frame = static_cast<float>(RValue_GetReal(value));
    self->image_speed = frame < 0 ? 1 : 0;
    if (frame >= 0) self->image_index = frame;
    return true;
}

template<int32_t CSprite::*Size, float Instance::*Scale> bool GetScaled(Instance* self, int, RValue& result) {
    const CSprite* sprite = Sprite_Get(self->sprite_index);
    result = RValue::Real(sprite ? static_cast<float>(sprite->*Size) * self->*Scale : 0);
    return true;
}

bool SetImageAlpha(Instance* self, int, const RValue& value) {
    self->image_alpha = static_cast<float>(RValue_GetReal(value));
    self->UpdateSimpleDrawFlag();
    return true;
}
bool SetImageBlend(Instance* self, int, const RValue& value) {
    self->image_blend = Arg_GetUint32(&value, 0);
    self->UpdateSimpleDrawFlag();
    return true;
}

// --- paths and timelines ---

// What an instance shows that never had a path or timeline.
template<auto Field, int Missing> bool GetMotion(Instance* self, int, RValue& result) {
    const InstanceMotionState* state = self->motionState.get();
    result = RValue::Real(state ? state->*Field : Missing);
    return true;
}

using Motion = InstanceMotionState;
constexpr auto TRUE_FROM_ONE = VariableValue_IsOneOrMore;
constexpr auto TRUE_UNLESS_ZERO = VariableValue_IsNonZero;

constexpr bool PLAIN = true;

constexpr BuiltinVariableRow ROWS[] = {
    {"x", GetField<&Instance::x>, SetX, PLAIN},
    {"y", GetField<&Instance::y>, SetY, PLAIN},
    {"xprevious", GetField<&Instance::xprevious>, SetField<&Instance::xprevious>, PLAIN},
    {"yprevious", GetField<&Instance::yprevious>, SetField<&Instance::yprevious>, PLAIN},
    {"xstart", GetField<&Instance::xstart>, SetField<&Instance::xstart>, PLAIN},
    {"ystart", GetField<&Instance::ystart>, SetField<&Instance::ystart>, PLAIN},
    {"hspeed", GetField<&Instance::hspeed>, SetThrough<&Instance::SetHSpeed>, PLAIN},
    {"vspeed", GetField<&Instance::vspeed>, SetThrough<&Instance::SetVSpeed>, PLAIN},
    {"direction", GetField<&Instance::direction>, SetThrough<&Instance::SetDirection>, PLAIN},
    {"speed", GetField<&Instance::speed>, SetThrough<&Instance::SetSpeed>, PLAIN},
    {"friction", GetField<&Instance::friction>, SetField<&Instance::friction>, PLAIN},
    {"gravity", GetField<&Instance::gravity>, SetField<&Instance::gravity>, PLAIN},
    {"gravity_direction", GetField<&Instance::gravity_direction>, SetField<&Instance::gravity_direction>,
     PLAIN},

    {"object_index", GetField<&Instance::object_index>},
    {"id", GetField<&Instance::id>},
    {"alarm", GetAlarm, SetAlarm},
    {"solid", GetFlag<INSTANCE_SOLID>, SetSolid},
    {"visible", GetFlag<INSTANCE_VISIBLE>, SetFlag<INSTANCE_VISIBLE, TRUE_UNLESS_ZERO>},
    {"persistent", GetFlag<INSTANCE_PERSISTENT>, SetFlag<INSTANCE_PERSISTENT, TRUE_UNLESS_ZERO>},
    {"managed", GetFlag<INSTANCE_MANAGED>},
    {"in_collision_tree", GetFlag<INSTANCE_IN_COLLISION_TREE>},
    {"in_sequence", GetFlag<INSTANCE_IN_SEQUENCE>},
    {"sequence_instance", GetSequenceInstance},
    {"depth", GetField<&Instance::depth>, SetThrough<&Instance::SetDepth>},

    {"bbox_left", GetNearEdge<&Instance::bbox_left>},
    {"bbox_top", GetNearEdge<&Instance::bbox_top>},
    {"bbox_right", GetFarEdge<&Instance::bbox_right>},
    {"bbox_bottom", GetFarEdge<&Instance::bbox_bottom>},

    {"sprite_index", GetField<&Instance::sprite_index>, SetSpriteIndex},
    {"mask_index", GetField<&Instance::mask_index>, SetRounded<&Instance::SetMaskIndex>},
    {"image_index", GetImageIndex, SetField<&Instance::image_index>},
    {"image_speed", GetField<&Instance::image_speed>, SetField<&Instance::image_speed>, PLAIN},
    {"image_single", GetImageSingle, SetImageSingle},
    {"image_number", GetImageNumber},
    {"image_xscale", GetField<&Instance::image_xscale>, SetThrough<&Instance::SetImageXScale>, PLAIN},
    {"image_yscale", GetField<&Instance::image_yscale>, SetThrough<&Instance::SetImageYScale>, PLAIN},
    {"image_angle", GetField<&Instance::image_angle>, SetThrough<&Instance::SetImageAngle>, PLAIN},
    {"image_alpha", GetField<&Instance::image_alpha>, SetImageAlpha, PLAIN},
    {"image_blend", GetField<&Instance::image_blend>, SetImageBlend},
    {"sprite_width", GetScaled<&CSprite::width, &Instance::image_xscale>},
    {"sprite_height", GetScaled<&CSprite::height, &Instance::image_yscale>},
    {"sprite_xoffset", GetScaled<&CSprite::xOrigin, &Instance::image_xscale>},
    {"sprite_yoffset", GetScaled<&CSprite::yOrigin, &Instance::image_yscale>},

    {"path_index", GetMotion<&Motion::path_index, -1>},
    {"path_position", GetMotion<&Motion::path_position, 0>, SetThrough<&Instance::SetPathPosition>},
    {"path_positionprevious", GetMotion<&Motion::path_positionprevious, 0>,
     SetThrough<&Instance::SetPathPositionPrevious>},
    {"path_speed", GetMotion<&Motion::path_speed, 0>, SetThrough<&Instance::SetPathSpeed>},
    {"path_scale", GetMotion<&Motion::path_scale, 0>, SetThrough<&Instance::SetPathScale>},
    {"path_orientation", GetMotion<&Motion::path_orientation, 0>, SetThrough<&Instance::SetPathOrientation>},
    {"path_endaction", GetMotion<&Motion::path_endaction, 0>, SetRounded<&Instance::SetPathEndAction>},
    {"timeline_index", GetMotion<&Motion::timeline_index, -1>, SetRounded<&Instance::SetTimelineIndex>},
    {"timeline_position", GetMotion<&Motion::timeline_position, -1>,
     SetThrough<&Instance::SetTimelinePosition>},
    {"timeline_speed", GetMotion<&Motion::timeline_speed, -1>, SetThrough<&Instance::SetTimelineSpeed>},
    {"timeline_running", GetFlag<INSTANCE_TIMELINE_RUNNING>,
     SetFlag<INSTANCE_TIMELINE_RUNNING, TRUE_FROM_ONE>},
    {"timeline_loop", GetFlag<INSTANCE_TIMELINE_LOOP>, SetFlag<INSTANCE_TIMELINE_LOOP, TRUE_FROM_ONE>},
};

} // namespace

BuiltinVariableTable Instance_Variables() { return ROWS; }

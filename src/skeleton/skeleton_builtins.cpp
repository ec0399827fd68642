#include <cmath>

#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "graphics/colours.h"
#include "script/errors.h"
#include "script/structs_as_numbers.h"
#include "skeleton/builtin_tables.h"
#include "skeleton/skeleton_instance.h"
#include "sprite/sprite_arguments.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

// Most functions work on the caller's skeleton, and have a fixed answer for a caller that has none.
struct Call {
    CSkeletonInstance& skeleton;
    CInstance* self;
    int argc;
    const RValue* args;

    const char* Text(int index) const { return Arg_GetString(args, index); }
    int32_t Int(int index) const { return Arg_GetInt32(args, index); }
    float Number(int index) const { return Arg_GetFloat(args, index); }
};

// The text of a struct comes from game code, which may take the skeleton away.
template<class Answer, class Routine>
Answer WithSkeleton(CInstance* self, int argc, const RValue* args, Answer without, Routine routine) {
    CSkeletonInstance* skeleton = Skeleton_OfCaller(self);
    if (!skeleton) return without;
    const HeldSkeleton held(*skeleton);
    return routine(Call{*skeleton, self, argc, args});
}

template<double (*Routine)(const Call&), int Without = -1>
void AnswerNumber(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    result = RValue::Real(WithSkeleton<double>(self, argc, args, Without, Routine));
}

template<const char* (*Routine)(const Call&)>
void AnswerText(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    result = RValue::String(WithSkeleton<std::string>(self, argc, args, "", Routine).c_str());
}

// --- animations --------------------------------------------------------------------------------------------

double Play(const Call& call, int32_t track) {
    if (!call.skeleton.SetAnimation(call.Text(0), track) && track == 0) {
        call.self->image_index = 0;
        call.skeleton.SetTrackFrame(0, 0);
    }
    return 1;
}
double SetAnimation(const Call& call) { return Play(call, 0); }
double SetAnimationOnTrack(const Call& call) { return Play(call, call.Int(1)); }

const char* GetAnimation(const Call& call) {
    return call.skeleton.GetTrackAnimationName(call.argc == 1 ? call.Int(0) : 0);
}

double SetMix(const Call& call) {
    const std::string from = call.Text(0);
    call.skeleton.SetMix(from.c_str(), call.Text(1), call.Number(2));
    return 1;
}

double GetDuration(const Call& call) { return call.skeleton.GetAnimationDuration(call.Text(0)); }
double GetLength(const Call& call) { return call.skeleton.GetAnimationLength(call.Text(0)); }
double GetFrame(const Call& call) { return call.skeleton.GetTrackFrame(call.Int(0)); }

double SetFrame(const Call& call) {
    call.skeleton.SetTrackFrame(call.Int(0), call.Number(1));
    return 0;
}

double ClearTrack(const Call& call) {
    call.skeleton.ClearTrack(call.Int(0));
    return 0;
}

void skeleton_animation_get_event_frames(RValue& result, CInstance* self, CInstance*, int argc,
                                         RValue* args) {
    auto frames = WithSkeleton<std::vector<double>>(self, argc, args, {}, [](const Call& call) {
        const std::string animation = call.Text(0);
        return call.skeleton.GetEventFrames(animation.c_str(), call.Text(1));
    });
    if (frames.empty()) frames = {-1};
    Array_CreateFromReals(result, int(frames.size()), frames.data());
}

// --- skins and attachments ---------------------------------------------------------------------------------

double SetSkin(const Call& call) {
    call.skeleton.SetSkin(call.Text(0));
    return 1;
}
const char* GetSkin(const Call& call) { return call.skeleton.GetSkinName(); }

// By name, or a sprite; one that does not exist empties the slot.
double SetAttachment(const Call& call) {
    const char* slot = call.Text(0);
    const char* name = nullptr;
    if (RValue_GetKind(call.args[1]) == VALUE_STRING) {
        name = call.Text(1);
    } else if (const CSprite* sprite = Arg_GetSprite(call.args, 1)) {
        name = sprite->name;
        if (!call.skeleton.HasAttachment(slot, name))
            call.skeleton.AddSpriteAttachment(name, *sprite, 0,
                                              {float(sprite->xOrigin), float(sprite->yOrigin)}, 0xFFFFFF, 1);
    }
    call.skeleton.SetSlotAttachment(slot, name);
    return 1;
}

const char* GetAttachment(const Call& call) {
    const rig::Slot* slot = call.skeleton.FindSlot(call.Text(0));
    return slot && slot->attachment ? slot->attachment->name.c_str() : "";
}

template<bool Coloured> double CreateAttachment(const Call& call) {
    const char* name = call.Text(0);
    if (!Arg_GetSprite(call.args, 1)) return -1;
    const int32_t frame = call.Int(2);
    if (frame < 0) return -1;
    const rig::Placement placement{.x = call.Number(3),
                                   .y = call.Number(4),
                                   .rotation = call.Number(7),
                                   .scaleX = call.Number(5),
                                   .scaleY = call.Number(6)};
    const uint32_t colour = Coloured ? uint32_t(call.Int(8)) : 0xFFFFFF;
    const float alpha = Coloured ? call.Number(9) : 1;
    const CSprite* sprite = Arg_GetSprite(call.args, 1); // again: a struct's number comes from game code
    if (!sprite) return -1;
    if (sprite->type != SPRITE_BITMAP) {
        DebugConsole.Output("ERROR: Sprite '%s' is not valid for use as an attachment (must be a bitmap)\n",
                            sprite->name);
        return -1;
    }
    call.skeleton.AddSpriteAttachment(name, *sprite, frame, placement, colour, alpha);
    return 1;
}

// --- the colours of slots ----------------------------------------------------------------------------------

double SetSlotColour(const Call& call) {
    rig::Colour colour = Colour_ToFloats(uint32_t(call.Int(1)));
    colour[3] = std::clamp(call.Number(2), 0.0f, 1.0f);
    if (rig::Slot* slot = call.skeleton.FindSlot(call.Text(0))) slot->colour = colour;
    return 1;
}

double GetSlotColour(const Call& call) {
    const rig::Slot* slot = call.skeleton.FindSlot(call.Text(0));
    const auto& [red, green, blue, alpha] = slot ? slot->colour : rig::WHITE;
    return 0xFF000000 | Colour_AlphaToByte(blue) << 16 | Colour_AlphaToByte(green) << 8 |
           Colour_AlphaToByte(red);
}

double GetSlotAlpha(const Call& call) {
    const rig::Slot* slot = call.skeleton.FindSlot(call.Text(0));
    return slot ? slot->colour[3] : 1;
}

// --- bones, through maps -----------------------------------------------------------------------------------

void Fill(CDS_Map& map, std::initializer_list<DsMapValue> values) {
    map.Clear();
    for (const DsMapValue& value : values)
        map.AddCStr(value.key, value.number, value.text);
}

// Those that the map has.
void Take(const CDS_Map& map, std::initializer_list<std::pair<const char*, float*>> fields) {
    // Copied first, as the number of one can come from game code that changes the map.
    std::vector<std::pair<float*, ScopedValue>> taken;
    for (const auto& [key, field] : fields)
        if (const CDS_MapEntry* entry = map.Find(ScopedValue(key)))
            taken.emplace_back(field, ScopedValue::CopyOf(entry->value));
    for (const auto& [field, value] : taken)
        *field = float(RValue_ToReal(value));
}

void GetBoneData(CSkeletonInstance& instance, size_t index, CDS_Map& map) {
    const std::vector<rig::BoneData>& bones = instance.skeleton.data.bones;
    const rig::BoneData& bone = bones[index];
    Fill(map, {{"length", bone.length},
               {"x", bone.setup.x},
               {"y", bone.setup.y},
               {"angle", bone.setup.rotation},
               {"xscale", bone.setup.scaleX},
               {"yscale", bone.setup.scaleY},
               {"parent", bone.parent < 0 ? "" : bones[size_t(bone.parent)].name.c_str()}});
}

// For every instance of the sprite.
void SetBoneData(CSkeletonInstance& instance, size_t index, CDS_Map& map) {
    rig::SkeletonData& data = instance.source->data;
    rig::BoneData& bone = data.bones[index];
    bone.revision = ++data.revision;
    Take(map, {{"length", &bone.length},
               {"x", &bone.setup.x},
               {"y", &bone.setup.y},
               {"angle", &bone.setup.rotation},
               {"xscale", &bone.setup.scaleX},
               {"yscale", &bone.setup.scaleY}});
}

void GetBoneState(CSkeletonInstance& instance, size_t index, CDS_Map& map) {
    const auto& [local, world, appliedRotation] = instance.skeleton.bones[index];
    Fill(map, {{"x", local.x},
               {"y", local.y},
               {"angle", local.rotation},
               {"xscale", local.scaleX},
               {"yscale", local.scaleY},
               {"worldX", world.origin.x},
               {"worldY", world.origin.y},
               {"worldAngleX", rig::Degrees(world.a, world.c)},
               {"worldAngleY", rig::Degrees(world.b, world.d)},
               {"worldScaleX", std::hypot(world.a, world.c)},
               {"worldScaleY", std::hypot(world.b, world.d)},
               {"appliedAngle", appliedRotation}});
    const std::vector<rig::BoneData>& bones = instance.skeleton.data.bones;
    if (bones[index].parent >= 0) map.AddCStr("parent", 0, bones[size_t(bones[index].parent)].name.c_str());
}

// Game code hands back the map that it got, so the place in the world counts only where it has been changed.
void SetBoneState(CSkeletonInstance& instance, size_t index, CDS_Map& map) {
    constexpr float UNCHANGED = 0.01f;
    rig::Skeleton& skeleton = instance.skeleton;
    rig::Placement& local = skeleton.bones[index].local;
    const rig::Point before = skeleton.bones[index].world.origin;
    rig::Point wanted = before, moved{local.x, local.y};
    Take(map, {{"angle", &local.rotation},
               {"xscale", &local.scaleX},
               {"yscale", &local.scaleY},
               {"worldX", &wanted.x},
               {"worldY", &wanted.y},
               {"x", &moved.x},
               {"y", &moved.y}});
    if (std::abs(wanted.x - before.x) >= UNCHANGED || std::abs(wanted.y - before.y) >= UNCHANGED) {
        const size_t parent = size_t(std::max(0, skeleton.data.bones[index].parent));
        moved = skeleton.bones[parent].world.Undo(wanted);
    }
    local.x = moved.x;
    local.y = moved.y;
}

template<void (*Exchange)(CSkeletonInstance&, size_t, CDS_Map&)> double WithBoneAndMap(const Call& call) {
    const int bone = rig::IndexOf(call.skeleton.source->data.bones, call.Text(0));
    const ScopedLock lock(DsMutex);
    CDS_Map* map = DsMap_Get(call.Int(1));
    if (bone < 0 || !map) return 0;
    Exchange(call.skeleton, size_t(bone), *map);
    return 1;
}

// --- lists -------------------------------------------------------------------------------------------------

void AddSlotMap(CDS_List& list, const rig::SkeletonData& data, size_t slot, const std::string& attachment) {
    list.Add(RValue::Real(
        DsMap_CreateWithValues({{"name", data.slots[slot].name.c_str()},
                                {"bone", data.bones[data.slots[slot].bone].name.c_str()},
                                {"attachment", attachment.empty() ? "(none)" : attachment.c_str()}})));
}

double ListSlotStates(const Call& call) {
    CDS_List* list = DsList_Get(call.Int(0));
    if (!list) return -1;
    const rig::Skeleton& skeleton = call.skeleton.skeleton;
    for (size_t slot = 0; slot < skeleton.slots.size(); ++slot) {
        const rig::Attachment* attachment = skeleton.slots[slot].attachment;
        AddSlotMap(*list, skeleton.data, slot, attachment ? attachment->name : "");
    }
    return 1;
}

// Takes a sprite and a list. False after a runtime error.
template<class FillList> bool ListOfSprite(const RValue* args, const char* function, FillList fill) {
    const CSprite* sprite = Arg_GetSprite(args, 0);
    if (!sprite || sprite->type != SPRITE_SKELETON) {
        Error_Raise("%s: Sprite is not a Skeleton", function);
        return false;
    }
    CDS_List* list = DsList_Get(Arg_GetInt32(args, 1));
    if (list && sprite->skeleton) fill(sprite->skeleton->data, *list);
    return list;
}

template<auto Elements> void ListNames(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    ListOfSprite(args, Function_CurrentName(), [](const rig::SkeletonData& data, CDS_List& list) {
        for (const auto& element : data.*Elements)
            list.Add(ScopedValue(element.name.c_str()));
    });
}

void skeleton_slot_data(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const bool done =
        ListOfSprite(args, "skeleton_slot_map", [](const rig::SkeletonData& data, CDS_List& list) {
            for (size_t slot = 0; slot < data.slots.size(); ++slot)
                AddSlotMap(list, data, slot, data.slots[slot].attachment);
        });
    result = RValue::Real(done ? 1 : -1);
}

// --- bounds ------------------------------------------------------------------------------------------------

double SetDrawCollision(const Call& call) {
    call.skeleton.drawCollision = Arg_GetBool(call.args, 0);
    return 1;
}

double CountBounds(const Call& call) { return double(call.skeleton.UpdateBounds().boxes.size()); }

void skeleton_get_minmax(RValue& result, CInstance* self, CInstance*, int, RValue*) {
    std::array<double, 4> sides{};
    if (CSkeletonInstance* skeleton = Skeleton_OfCaller(self)) {
        const rig::Bounds& bounds = skeleton->UpdateBounds();
        sides = {bounds.least.x, bounds.least.y, bounds.most.x, bounds.most.y};
    }
    Array_CreateFromReals(result, int(sides.size()), sides.data());
}

void skeleton_get_bounds(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const rig::Bounds::Box* box = nullptr;
    if (CSkeletonInstance* skeleton = Skeleton_OfCaller(self)) {
        const size_t number = size_t(Arg_GetInt32(args, 0));
        if (const auto& boxes = skeleton->UpdateBounds().boxes; number < boxes.size()) box = &boxes[number];
    }
    result = RValue::Array(RefDynamicArrayOfRValue_Create());
    result.array->Push(RValue::Real(box ? double(box->points.size()) : 0));
    result.array->Push(ScopedValue(box ? box->attachment->name.c_str() : ""));
    for (rig::Point point : box ? rig::Polygon(box->points) : rig::Polygon()) {
        result.array->Push(RValue::Real(point.x));
        result.array->Push(RValue::Real(point.y));
    }
}

void skeleton_find_slot(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    result = RValue::Undefined();
    CSkeletonInstance* skeleton = Skeleton_OfCaller(self);
    if (!skeleton || !DsList_Get(Arg_GetInt32(args, 2)) || !Sprite_Exists(self->sprite_index)) return;
    const auto names = skeleton->FindSlotsAt(*self, Arg_GetFloat(args, 0), Arg_GetFloat(args, 1));
    CDS_List* list = DsList_Get(Arg_GetInt32(args, 2)); // an event has run, and may have destroyed it
    if (!list) return;
    list->Clear();
    for (const std::string& name : names)
        list->Add(ScopedValue(name.c_str()));
}

constexpr BuiltinRow TABLE[] = {
    {"skeleton_animation_set", AnswerNumber<SetAnimation, 0>, 1},
    {"skeleton_animation_set_ext", AnswerNumber<SetAnimationOnTrack>, 2},
    {"skeleton_animation_get", AnswerText<GetAnimation>, 0},
    {"skeleton_animation_get_ext", AnswerText<GetAnimation>, 1},
    {"skeleton_animation_mix", AnswerNumber<SetMix>, 3},
    {"skeleton_animation_get_duration", AnswerNumber<GetDuration, 0>, 1},
    {"skeleton_animation_get_frames", AnswerNumber<GetLength, 0>, 1},
    {"skeleton_animation_clear", AnswerNumber<ClearTrack, 0>, 1},
    {"skeleton_animation_get_frame", AnswerNumber<GetFrame>, 1},
    {"skeleton_animation_set_frame", AnswerNumber<SetFrame, 0>, 2},
    {"skeleton_animation_get_event_frames", skeleton_animation_get_event_frames, 2},
    {"skeleton_skin_set", AnswerNumber<SetSkin>, 2},
    {"skeleton_skin_get", AnswerText<GetSkin>, 2},
    {"skeleton_attachment_set", AnswerNumber<SetAttachment>, 2},
    {"skeleton_attachment_get", AnswerText<GetAttachment>, 2},
    {"skeleton_attachment_create", AnswerNumber<CreateAttachment<false>>, 8},
    {"skeleton_attachment_create_colour", AnswerNumber<CreateAttachment<true>>, 10},
    {"skeleton_attachment_create_color", AnswerNumber<CreateAttachment<true>>, 10},
    {"skeleton_slot_colour_set", AnswerNumber<SetSlotColour>, 3},
    {"skeleton_slot_color_set", AnswerNumber<SetSlotColour>, 3},
    {"skeleton_slot_colour_get", AnswerNumber<GetSlotColour>, 1},
    {"skeleton_slot_color_get", AnswerNumber<GetSlotColour>, 1},
    {"skeleton_slot_alpha_get", AnswerNumber<GetSlotAlpha>, 1},
    {"skeleton_bone_data_get", AnswerNumber<WithBoneAndMap<GetBoneData>>, 2},
    {"skeleton_bone_data_set", AnswerNumber<WithBoneAndMap<SetBoneData>>, 2},
    {"skeleton_bone_state_get", AnswerNumber<WithBoneAndMap<GetBoneState>>, 2},
    {"skeleton_bone_state_set", AnswerNumber<WithBoneAndMap<SetBoneState>>, 2},
    {"skeleton_animation_list", StructsAsNumbers<ListNames<&rig::SkeletonData::animations>>, 2},
    {"skeleton_skin_list", StructsAsNumbers<ListNames<&rig::SkeletonData::skins>>, 2},
    {"skeleton_bone_list", StructsAsNumbers<ListNames<&rig::SkeletonData::bones>>, 2},
    {"skeleton_slot_list", StructsAsNumbers<ListNames<&rig::SkeletonData::slots>>, 2},
    {"skeleton_slot_data", StructsAsNumbers<skeleton_slot_data>, 2},
    {"skeleton_slot_data_instance", AnswerNumber<ListSlotStates>, 1},
    {"skeleton_collision_draw_set", AnswerNumber<SetDrawCollision>, 1},
    {"skeleton_get_minmax", skeleton_get_minmax, 0},
    {"skeleton_get_num_bounds", AnswerNumber<CountBounds, 0>, 0},
    {"skeleton_get_bounds", skeleton_get_bounds, 1},
    {"skeleton_find_slot", skeleton_find_slot, 3},
};

} // namespace

BuiltinTable Skeleton_Builtins() { return TABLE; }

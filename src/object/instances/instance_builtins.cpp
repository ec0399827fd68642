// The functions by which game code creates, finds, changes, puts to sleep and destroys instances. Those that
// ask what an instance touches (instance_place and its like) stand with the collision queries.
#include "object/builtin_tables.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "object/session_frame.h"
#include "object/upcalls.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/scoped_value.h"

namespace {

RValue IdOr(int32_t fallback, const CInstance* instance) {
    return RValue::Real(instance ? instance->id : fallback);
}

// --- creation, change, destruction ---

// The struct whose members the new instance starts with.
InstanceOrigin OriginFrom(int argc, const RValue* args) {
    if (argc < 5) return {};
    if (RValue_GetKind(args[4]) == VALUE_OBJECT) return {.variables = args[4].object};
    Error_Raise("argument 5 needs to be a struct");
    return {};
}

void instance_create_depth(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    const int32_t depth = Arg_GetInt32(args, 2), object = Arg_GetInt32(args, 3);
    result = IdOr(-1, Instance_CreateAtDepth(object, x, y, depth, OriginFrom(argc, args)));
}

void instance_create_layer(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    const int32_t object = Arg_GetInt32(args, 3);
    const InstanceOrigin origin = OriginFrom(argc, args);
    if (RValue_GetKind(args[2]) == VALUE_STRING) {
        const ScopedValue layer = ScopedValue::CopyOf(args[2]);
        result = IdOr(TARGET_NOONE, Instance_CreateOnLayerName(object, x, y, RValue_GetText(layer), origin));
    } else {
        result = IdOr(TARGET_NOONE, Instance_CreateOnLayer(object, x, y, Arg_GetInt32(args, 2), origin));
    }
}

void instance_copy(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const CInstance* original = Caller_AsInstance(self);
    if (!original || !original->IsInARoom() || !CurrentInstances) return;
    const int32_t id = Instance_NewId(original->object_index);
    auto* copy = new CInstance(original->x, original->y, id, original->object_index, true);
    copy->CopyFrom(*original, true);
    copy->id = id;
    // No sequence knows the copy, so it must not wait for one to draw it.
    copy->Set(INSTANCE_ON_LAYER | INSTANCE_SEQUENCE_CREATED | INSTANCE_IN_SEQUENCE, false);
    Instance_JoinRoom(copy, nullptr);
    if (copy->Has(INSTANCE_DEACTIVATED)) copy->Deactivate(); // so that the room moves it to its list
    if (Arg_GetBool(args, 0)) Instance_Begin(copy);
    result = RValue::Real(id);
}

void instance_change(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const int32_t object = Arg_GetInt32(args, 0);
    const bool performEvents = Arg_GetBool(args, 1);
    CInstance* instance = Caller_AsInstance(self);
    if (!instance) {
        Error_Raise("not an instance");
        return;
    }
    if (PlayedFrame.isBeingDrawn && instance->Has(INSTANCE_MANAGED))
        Error_Raise("Unable to change managed object during draw event");
    instance->ChangeObject(object, performEvents);
}

void instance_destroy(RValue&, CInstance* self, CInstance* other, int argc, RValue* args) {
    const int32_t target = argc > 0 ? Arg_GetInt32(args, 0) : TARGET_SELF;
    const bool executeEvent = argc < 2 || Arg_GetBool(args, 1);
    Instance_DestroyTarget(self, other, target, executeEvent, false);
}

// --- questions ---

void instance_exists(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    result = RValue::Real(Instance_FindLiving(self, other, Arg_GetInt32(args, 0), 0) != nullptr);
}

void instance_find(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    result =
        IdOr(TARGET_NOONE, Instance_FindLiving(self, other, Arg_GetInt32(args, 0), Arg_GetInt32(args, 1)));
}

void instance_number(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    result = RValue::Real(Instance_Count(self, other, Arg_GetInt32(args, 0)));
}

void instance_nearest(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    result = IdOr(TARGET_NOONE, Instance_Nearest(x, y, Arg_GetInt32(args, 2)));
}

void instance_furthest(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    result = IdOr(TARGET_NOONE, Instance_Furthest(x, y, Arg_GetInt32(args, 2)));
}

void instance_id_get(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = IdOr(TARGET_NOONE, Instance_GetNth(Arg_GetInt32(args, 0)));
}

// --- sleep ---

// The part of the room that an activation is about, or all but that part.
struct Region {
    explicit Region(const RValue* args)
        : left(Arg_GetFloat(args, 0)), top(Arg_GetFloat(args, 1)), right(left + Arg_GetFloat(args, 2)),
          bottom(top + Arg_GetFloat(args, 3)), inside(Arg_GetBool(args, 4)) {}

    bool Holds(float boxLeft, float boxTop, float boxRight, float boxBottom) const {
        const bool outside = left > boxRight || boxLeft > right || top > boxBottom || boxTop > bottom;
        return outside != inside;
    }
    bool HoldsBoxOf(CInstance* instance) const {
        if (instance->Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(instance, true);
        return Holds(instance->bbox_left, instance->bbox_top, instance->bbox_right, instance->bbox_bottom);
    }

    const float left, top, right, bottom;
    const bool inside;
};

void KeepAwake(CInstance* caller) {
    CInstance* instance = Caller_AsInstance(caller);
    if (instance && !instance->Has(INSTANCE_DEAD)) instance->Activate();
}

void instance_activate_all(RValue&, CInstance* self, CInstance* other, int, RValue*) {
    Instance_ActivateTarget(self, other, TARGET_ALL);
}

void instance_activate_object(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    Instance_ActivateTarget(self, other, Arg_GetInt32(args, 0));
}

void instance_activate_region(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const Region region(args);
    Instance_ActivateWhere([&](CInstance& instance) {
        return instance.HasShape() ? region.HoldsBoxOf(&instance)
                                   : region.Holds(instance.x, instance.y, instance.x, instance.y);
    });
}

void instance_deactivate_all(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const bool notMe = Arg_GetBool(args, 0);
    for (CInstance* instance : Instance_ActiveSnapshot())
        instance->Deactivate();
    if (notMe) KeepAwake(self);
}

void instance_deactivate_object(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    const int32_t target = Arg_GetInt32(args, 0);
    for (CInstanceIterator walk(target, self, other); WZObjectBase* object = walk.Current(); walk.Next()) {
        CInstance* instance = Object_AsInstance(object);
        if (instance && instance->IsAlive()) instance->Deactivate();
    }
}

void instance_deactivate_region(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const Region region(args);
    const bool notMe = Arg_GetBool(args, 5);
    for (CInstance* instance : Instance_ActiveSnapshot())
        if (region.HoldsBoxOf(instance)) instance->Deactivate();
    if (notMe) KeepAwake(self);
}

constexpr BuiltinRow ROWS[] = {
    {"instance_create_depth", instance_create_depth, 4},
    {"instance_create_layer", instance_create_layer, 4},
    {"instance_copy", instance_copy, 1},
    {"instance_change", instance_change, 2},
    {"instance_destroy", instance_destroy, -1},
    {"instance_exists", instance_exists, 1},
    {"instance_find", instance_find, 2},
    {"instance_number", instance_number, 1},
    {"instance_nearest", instance_nearest, 3},
    {"instance_furthest", instance_furthest, 3},
    {"instance_id_get", instance_id_get, 1},
    {"instance_activate_all", instance_activate_all, 0},
    {"instance_activate_object", instance_activate_object, 1},
    {"instance_activate_region", instance_activate_region, 5},
    {"instance_deactivate_all", instance_deactivate_all, 1},
    {"instance_deactivate_object", instance_deactivate_object, 1},
    {"instance_deactivate_region", instance_deactivate_region, 6},
};

} // namespace

BuiltinTable Instance_Builtins() { return ROWS; }

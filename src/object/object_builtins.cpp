// Objects as game code sees them. Changing an object concerns the instances that are still to be made: those
// that exist keep what they once took from it.
#include "core/consoles.h"
#include "object/builtin_tables.h"
#include "object/events.h"
#include "object/objects.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

CObject* ObjectFrom(const RValue* args) { return Object_Get(Arg_GetInt32(args, 0)); }

template<auto Field> RValue FieldOr(int32_t fallback, const RValue* args) {
    const CObject* object = ObjectFrom(args);
    return RValue::Real(object ? static_cast<int32_t>(object->*Field) : fallback);
}

void object_exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(ObjectFrom(args) != nullptr);
}
void object_get_name(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::String(Object_GetName(Arg_GetInt32(args, 0)));
}
void object_get_sprite(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = FieldOr<&CObject::spriteIndex>(-1, args);
}
void object_get_mask(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = FieldOr<&CObject::maskIndex>(-1, args);
}
void object_get_parent(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = FieldOr<&CObject::parentIndex>(-1, args);
}
void object_get_solid(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = FieldOr<&CObject::solid>(0, args);
}
void object_get_visible(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = FieldOr<&CObject::visible>(0, args);
}
void object_get_persistent(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = FieldOr<&CObject::persistent>(0, args);
}
void object_get_physics(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = FieldOr<&CObject::usesPhysics>(0, args);
}
void object_is_ancestor(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CObject* object = ObjectFrom(args);
    result = RValue::Real(object && object->HasAncestor(Arg_GetInt32(args, 1)));
}

void object_set_sprite(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t sprite = Arg_GetInt32(args, 1);
    if (CObject* object = ObjectFrom(args)) object->spriteIndex = sprite;
}
void object_set_mask(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t mask = Arg_GetInt32(args, 1);
    if (CObject* object = ObjectFrom(args)) object->maskIndex = mask;
}
void object_set_solid(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const bool on = Arg_GetBool(args, 1);
    if (CObject* object = ObjectFrom(args)) object->solid = on;
}
void object_set_visible(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const bool on = Arg_GetBool(args, 1);
    if (CObject* object = ObjectFrom(args)) object->visible = on;
}
void object_set_persistent(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const bool on = Arg_GetBool(args, 1);
    if (CObject* object = ObjectFrom(args)) object->persistent = on;
}

void object_set_parent(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CObject* object = ObjectFrom(args);
    const int32_t parentIndex = Arg_GetInt32(args, 1);
    if (!object || object->index == parentIndex) return;
    CObject* parent = Object_Get(parentIndex);
    if (parentIndex >= 0 && !parent) {
        Error_Raise("Setting a non-existing parent.");
        return;
    }
    if (parent && parent->HasAncestor(object->index)) {
        Error_Raise("Creating a cycle in the parent relation.");
        return;
    }
    Object_SetParent(object, parent);
    ObjectEventLists_Build();
}

void object_add(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Real(Object_Add()); }

void object_delete(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CObject* object = ObjectFrom(args);
    if (object)
        Object_Delete(object->index);
    else
        Error_Raise("Trying to delete non-existing object.");
    result = RValue::Real(object != nullptr);
}

void object_event_add(RValue&, CInstance*, CInstance*, int, RValue*) {
    DebugConsole.Output("object_event_add :: deprecated function\n");
}
// It has never removed the event, and games may count on that.
void object_event_clear(RValue&, CInstance*, CInstance*, int, RValue*) {}

constexpr BuiltinRow ROWS[] = {
    {"object_exists", object_exists, 1},
    {"object_get_name", object_get_name, 1},
    {"object_get_sprite", object_get_sprite, 1},
    {"object_get_solid", object_get_solid, 1},
    {"object_get_visible", object_get_visible, 1},
    {"object_get_persistent", object_get_persistent, 1},
    {"object_get_mask", object_get_mask, 1},
    {"object_get_parent", object_get_parent, 1},
    {"object_get_physics", object_get_physics, 1},
    {"object_is_ancestor", object_is_ancestor, 2},
    {"object_set_sprite", object_set_sprite, 2},
    {"object_set_solid", object_set_solid, 2},
    {"object_set_visible", object_set_visible, 2},
    {"object_set_persistent", object_set_persistent, 2},
    {"object_set_mask", object_set_mask, 2},
    {"object_set_parent", object_set_parent, 2},
    {"object_add", object_add, 0},
    {"object_delete", object_delete, 1},
    {"object_event_clear", object_event_clear, 3},
    {"object_event_add", object_event_add, 4},
};

} // namespace

BuiltinTable Object_Builtins() { return ROWS; }

// How instances come to be while a game runs.
#include <vector>

#include "core/consoles.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "object/session_frame.h"
#include "object/upcalls.h"
#include "script/errors.h"
#include "script/methods.h"
#include "value/collector/collector.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

int32_t LastManagedInstanceID = 1 << 30; // far from all others, which go on growing

int32_t Instance_NewId(int32_t object) {
    const CObject* found = Object_Get(object);
    if (!found || !found->managed || !PlayedFrame.destroysLater) return ++LastInstanceID;
    while (CInstance_FindById(++LastManagedInstanceID)) {
    } // a loaded game brings ids along
    return LastManagedInstanceID;
}

void Instance_JoinRoom(CInstance* instance, RoomLayer* layer) {
    CurrentInstances->Add(instance);
    Room_AddToLayer(instance, layer);
    CollisionTree_Insert(instance);
}

void Instance_Begin(CInstance* instance, WZObjectBase* variables) {
    instance->Set(INSTANCE_AWAITS_CREATE);
    Instance_PerformEvent(instance, instance, EVENT_PRE_CREATE, 0);
    Instance_ApplyCreationStruct(instance, variables);
    Instance_PerformEvent(instance, instance, EVENT_CREATE, 0);
    instance->Set(INSTANCE_CREATE_RAN);
}

namespace {

bool CanCreate(int32_t object) {
    if (Object_Exists(object)) return true;
    Error_Raise("Creating instance for non-existing object: %d", object);
    return false;
}

CInstance* Make(int32_t object, float x, float y, float depth, RoomLayer* layer) {
    auto* instance = new CInstance(x, y, Instance_NewId(object), object, true);
    if (instance->Has(INSTANCE_MANAGED) && PlayedFrame.isBeingDrawn)
        Error_Raise("Unable to create managed object during draw event.");
    instance->depth = depth;
    Instance_JoinRoom(instance, layer);
    if (instance->object->usesPhysics) instance->CreatePhysicsBody(nullptr); // may end in an error
    return instance;
}

CInstance* Begin(CInstance* instance, const InstanceOrigin& origin) {
    if (origin.ownerSequence) {
        instance->Set(INSTANCE_SEQUENCE_CREATED | INSTANCE_IN_SEQUENCE);
        instance->ownerSequence = origin.ownerSequence;
        GC_WriteBarrier(instance, origin.ownerSequence);
    }
    Instance_Begin(instance, origin.variables);
    return instance;
}

CInstance* CreateOn(RoomLayer* layer, int32_t object, float x, float y, const InstanceOrigin& origin) {
    return Begin(Make(object, x, y, Room_GetLayerDepth(layer), layer), origin);
}

} // namespace

CInstance* Instance_CreateAtDepth(int32_t object, float x, float y, int32_t depth,
                                  const InstanceOrigin& origin) {
    if (!CurrentInstances || !CanCreate(object)) return nullptr;
    return Begin(Make(object, x, y, static_cast<float>(depth), nullptr), origin);
}

CInstance* Instance_CreateOnLayer(int32_t object, float x, float y, int32_t layer,
                                  const InstanceOrigin& origin) {
    if (!CanCreate(object)) return nullptr;
    RoomLayer* found = CurrentInstances ? Room_FindLayer(layer) : nullptr;
    if (found) return CreateOn(found, object, x, y, origin);
    DebugConsole.Output("Specified layer does not exist\n");
    return nullptr;
}

CInstance* Instance_CreateOnLayerName(int32_t object, float x, float y, const char* layer,
                                      const InstanceOrigin& origin) {
    if (!CanCreate(object)) return nullptr;
    RoomLayer* found = CurrentInstances ? Room_FindLayer(layer) : nullptr;
    if (found) return CreateOn(found, object, x, y, origin);
    Error_Raise("instance_create_layer :: specified layer \"%s\" does not exist", layer);
    return nullptr;
}

// --- variables that it brings along ------------------------------------------------------------------------

namespace {

// The same function, bound to another self.
ScopedValue Rebind(const CScriptRef& method, WZObjectBase* self) {
    ScopedValue value;
    Method_NewValue(value);
    auto* bound = static_cast<CScriptRef*>(value.object);
    bound->className = method.className;
    bound->flags |= method.flags & OBJECT_CONSTRUCTOR;
    bound->SetPrototype(method.prototype);
    OwnerScope owner(bound);
    bound->script = method.script;
    bound->builtin = method.builtin;
    bound->compiled = method.compiled;
    RValue_CopyConstruct(bound->scope, method.scope);
    RValue_CopyConstruct(bound->boundSelf, RValue::Object(self));
    bound->statics = method.statics;
    GC_WriteBarrier(bound, method.statics);
    bound->construct = method.construct;
    bound->instanceOf = method.instanceOf;
    bound->functionName = method.functionName;
    return value;
}

bool IsBoundTo(const CScriptRef& method, const WZObjectBase* self) {
    return RValue_GetKind(method.boundSelf) == VALUE_OBJECT && method.boundSelf.object == self;
}

} // namespace

void Instance_ApplyCreationStruct(CInstance* instance, WZObjectBase* variables) {
    if (!variables || !variables->Variables()) return;
    std::vector<int> ids; // a setter may run game code, which may change the struct
    for (const VariableMap::Entry& variable : *variables->Variables())
        ids.push_back(variable.key);
    for (const int id : ids) {
        RValue* cell = variables->FindVar(id);
        if (!cell || RValue_GetKind(*cell) == VALUE_UNSET) continue;
        // Of a property only the value: its routines would take the instance for the struct they belong to.
        ScopedValue value;
        Array_GetIndexed(value, *cell, variables, WHOLE_VALUE);
        const CScriptRef* method = RValue_GetMethod(value);
        if (method && IsBoundTo(*method, variables)) {
            Variable_SetValue(instance, id, WHOLE_VALUE, Rebind(*method, instance));
        } else {
            Variable_SetValue(instance, id, WHOLE_VALUE, value);
        }
    }
}

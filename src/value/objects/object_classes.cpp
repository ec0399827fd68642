// Classes of script objects: the prototypes they share, the text of structs, methods, weak references and the
// root container.
#include <string>

#include "value/collector/collector_state.h"
#include "value/collector/object_release.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"
#include "value/upcalls.h"

namespace {

WZObjectBase* ObjectPrototype = nullptr; // "[[Object]]"
WZObjectBase* WeakRefProperty = nullptr; // the "ref" of all weak references

void KeepForGame(WZObjectBase*& holder, WZObjectBase* object) {
    holder = object;
    GC_ClearAtShutdown(holder);
    GCObjectContainer_Add(object);
}

WZObjectBase* NewPrototype(const char* className, CScriptRef::Routine toString) {
    ScopedValue value;
    Struct_NewValue(value);
    WZObjectBase* prototype = value.object;
    prototype->className = className;
    prototype->getOwnProperty = JS_GetOwnProperty;
    prototype->AddObject("toString", JS_NewFunctionObject(toString, 0, false), PROPERTY_HIDDEN);
    return prototype;
}

} // namespace

// --- prototypes ---

void WZObjectBase::SetPrototype(WZObjectBase* object) {
    prototype = object;
    GC_WriteBarrier(this, object);
}

void WZObjectBase::InitClass(WZObjectBase*& holder, const char* newClassName, const char* prototypeClassName,
                             std::span<const ClassMember> members) {
    flags |= OBJECT_EXTENSIBLE;
    getOwnProperty = JS_GetOwnProperty;
    className = newClassName;
    if (!holder) {
        KeepForGame(holder, NewPrototype(prototypeClassName, Struct_ToStringWithPrototypes));
        for (const ClassMember& member : members) {
            WZObjectBase* accessor = Property_Create(nullptr, member.getter, member.setter);
            holder->GetVarByName(member.name) = RValue::Object(accessor);
            GC_WriteBarrier(holder, accessor);
        }
    }
    SetPrototype(holder);
}

void Struct_InitAsObject(WZObjectBase* object) {
    object->flags |= OBJECT_EXTENSIBLE;
    object->getOwnProperty = JS_GetOwnProperty;
    object->className = "Object";
    if (!ObjectPrototype) KeepForGame(ObjectPrototype, NewPrototype("[[Object]]", Struct_ToString));
    object->SetPrototype(ObjectPrototype);
}

// --- the text of structs ---

namespace {

void AppendMembers(std::string& text, WZObjectBase* object, WZObjectBase* self, bool& first) {
    if (!object->Variables()) return;
    // A getter or toString may change the object.
    std::vector<int> ids;
    for (const VariableMap::Entry& member : *object->Variables())
        ids.push_back(member.key);
    for (const int id : ids) {
        RValue* cell = object->FindVar(id);
        const uint32_t kind = cell ? RValue_GetKind(*cell) : VALUE_UNSET;
        if (kind == VALUE_UNSET) continue;
        if (!first) text += ", ";
        first = false;
        text += Code_Variable_GetName(id);
        text += " : ";
        if (kind == VALUE_UNDEFINED) {
            text += "undefined";
            continue;
        }
        ScopedValue value;
        Array_GetIndexed(value, *cell, self, WHOLE_VALUE);
        TextBuffer_AppendValue(text, value);
    }
}

} // namespace

void Struct_ToString(RValue& result, CInstance* self, CInstance*, int, RValue*) {
    auto* object = reinterpret_cast<WZObjectBase*>(self);
    std::string text = "{ ";
    bool first = true;
    AppendMembers(text, object, object, first);
    RValue_SetString(result, (text + " }").c_str());
}

void Struct_ToStringWithPrototypes(RValue& result, CInstance* self, CInstance*, int, RValue*) {
    auto* object = reinterpret_cast<WZObjectBase*>(self);
    std::string text = "{ ";
    bool first = true;
    for (WZObjectBase* holder = object; holder; holder = holder->prototype)
        AppendMembers(text, holder, object, first);
    RValue_SetString(result, (text + " }").c_str());
}

// --- methods ---

// --- weak references ---

void WZObjectBase::AddWeakRef(CWeakRef* reference) {
    if (!weakRefs) weakRefs = std::make_unique<WeakRefs>();
    reference->position = static_cast<int>(weakRefs->size());
    weakRefs->push_back(reference);
    Collector.table.SetNeedsCare(tableSlot);
}

void WZObjectBase::RemoveWeakRef(CWeakRef* reference) {
    CWeakRef* last = weakRefs->back();
    (*weakRefs)[reference->position] = last;
    last->position = reference->position;
    weakRefs->pop_back();
}

void WZObjectBase::DetachWeakRefs() {
    if (!weakRefs) return;
    for (CWeakRef* reference : *weakRefs)
        reference->target = nullptr;
    weakRefs.reset();
}

namespace {

void GetWeakRefTarget(CInstance* self, CInstance*, RValue& result, int, RValue** args) {
    if (args[0]->int64 != WHOLE_VALUE) Error_Raise("trying to index a property which is not an array");
    WZObjectBase* target = static_cast<CWeakRef*>(reinterpret_cast<WZObjectBase*>(self))->target;
    result = target ? RValue::Object(target) : RValue::Undefined();
}

} // namespace

CWeakRef::CWeakRef() : WZObjectBase(OBJECT_WEAK_REF) {
    Struct_InitAsObject(this);
    className = "WeakRef";
    if (!WeakRefProperty) KeepForGame(WeakRefProperty, Property_Create(nullptr, GetWeakRefTarget, nullptr));
    AddObject("ref", WeakRefProperty, 0);
}

CWeakRef::~CWeakRef() {
    if (target) SetTarget(nullptr);
}

void CWeakRef::DetachWeakRefs() {
    SetTarget(nullptr);
    WZObjectBase::DetachWeakRefs();
}

void CWeakRef::SetTarget(WZObjectBase* object) {
    if (target && target != object) target->RemoveWeakRef(this);
    target = object;
}

// --- the root container ---

GCObjectContainer* ObjectContainer = nullptr;

GCObjectContainer::GCObjectContainer() : WZObjectBase(OBJECT_CONTAINER) { ObjectContainer = this; }

void GCObjectContainer_Add(WZObjectBase* object) {
    if (!ObjectContainer) return;
    object->flags |= OBJECT_ROOTED;
    ObjectContainer->members.Insert(object, object);
    GC_WriteBarrier(ObjectContainer, object);
}

void GCObjectContainer_Remove(WZObjectBase* object) {
    if (object->objectKind == OBJECT_INSTANCE) Instance_FreePhysicsBody(object);
    if (!ObjectContainer) return;
    object->flags &= ~OBJECT_ROOTED;
    ObjectContainer->members.Remove(object);
}

void GCObjectContainer_Shrink() {
    if (!ObjectContainer) return;
    constexpr int FEWEST_MEMBERS = 8; // that there is room for
    auto& members = ObjectContainer->members;
    if (members.Count() * 4 < members.Capacity()) members.Shrink(FEWEST_MEMBERS);
}

#include "value/objects/method_prototype.h"

#include <string>

#include "value/objects/properties.h"
#include "value/scoped_value.h"
#include "value/upcalls.h"

WZObjectBase* Method_CreatePrototype(CScriptRef::Routine toString) {
    ScopedValue value;
    Struct_NewValue(value);
    WZObjectBase* prototype = value.object;
    GCObjectContainer_Add(prototype);
    prototype->flags |= OBJECT_EXTENSIBLE;
    prototype->SetPrototype(nullptr);
    prototype->className = "[[Method]]";
    prototype->AddObject("toString", JS_NewFunctionObject(toString, 0, false), PROPERTY_HIDDEN);
    prototype->getOwnProperty = JS_GetOwnProperty;
    return prototype;
}

void Method_ToString(RValue& result, CInstance* self, CInstance*, int, RValue*) {
    // Routines name their caller CInstance. Game code can give this one to any struct.
    const auto* object = reinterpret_cast<WZObjectBase*>(self);
    const bool isMethod = object && object->objectKind == OBJECT_METHOD;
    const char* name = isMethod ? static_cast<const CScriptRef*>(object)->functionName : nullptr;
    const std::string text = name ? std::string("function ") + name : "function";
    RValue_SetString(result, text.c_str());
}

void MemoryReport_AddMember(void* structObject, const char* name, int64_t value) {
    if (structObject) static_cast<WZObjectBase*>(structObject)->AddInt64(name, value, 0);
}

namespace {

// An object that keeps its variables by position has all of them.
bool HasOwnOrInherited(const WZObjectBase* object, int id) {
    if (id < 0) return false;
    if (object->slots || object->FindVar(id)) return true;
    const WZObjectBase* prototype = object->prototype;
    return prototype && (prototype->slots || prototype->FindVar(id));
}

} // namespace

bool WZObjectBase::VarExists(const char* name) {
    int namedId = Code_Variable_Lookup(name);
    if (objectKind != OBJECT_INSTANCE && HasOwnOrInherited(this, namedId)) return true;
    int builtinId = Variable_BuiltIn_Find(name);
    int id = builtinId >= 0 ? builtinId : namedId;
    if (id < 0) return false;
    if (objectKind == OBJECT_INSTANCE) {
        ScopedValue value;
        return Variable_GetValue(this, id, WHOLE_VALUE, value, false, false) &&
               RValue_GetKind(value) != VALUE_UNSET;
    }
    // Structs may have members that are called like built-in variables.
    return HasOwnOrInherited(this, builtinId);
}

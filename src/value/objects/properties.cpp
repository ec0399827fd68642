// Properties by name, along prototype chains.
#include "value/objects/properties.h"

#include <charconv>
#include <cstring>
#include <optional>

#include "core/scoped_change.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/scoped_value.h"
#include "value/upcalls.h"

namespace {

// "Arguments" and "Array" objects keep their elements by position in the struct that this variable holds.
constexpr int ELEMENTS = 1;

constexpr uint32_t FREELY_CHANGED = PROPERTY_ENUMERABLE | PROPERTY_CONFIGURABLE;

bool IsMissing(const RValue& value) {
    const uint32_t kind = RValue_GetKind(value);
    return kind == VALUE_UNSET || kind == VALUE_UNDEFINED;
}

RValue* FindOwnCell(WZObjectBase* object, const char* name) {
    return object->Variables() ? object->FindVar(Code_Variable_FindAlloc(name)) : nullptr;
}

// The handler is inherited, but called for the object that is asked.
RValue GetOwn(WZObjectBase* object, const char* name) {
    const WZObjectBase* holder = object;
    while (holder && !holder->getOwnProperty)
        holder = holder->prototype;
    RValue own = RValue::Unset();
    if (holder) holder->getOwnProperty(object, own, name);
    return own;
}

RValue WithAttributes(RValue value, uint32_t attributes) {
    value.flags = (value.flags & ~PROPERTY_NORMAL) | (attributes & PROPERTY_NORMAL);
    return value;
}

bool IsOfClass(const WZObjectBase* object, const char* className) {
    return object->className && std::strcmp(object->className, className) == 0;
}

WZObjectBase* ElementsOf(WZObjectBase* object) {
    const RValue* elements = object->FindSlot(ELEMENTS);
    return elements && RValue_GetKind(*elements) == VALUE_OBJECT ? elements->object : nullptr;
}

// The number in a name that is made of digits only.
std::optional<int> ParseIndex(const char* name) {
    int index = 0;
    const char* end = name + std::strlen(name);
    const bool whole = *name >= '0' && *name <= '9' && std::from_chars(name, end, index).ptr == end;
    return whole ? std::optional(index) : std::nullopt;
}

RValue* FindElement(WZObjectBase* object, int64_t index) {
    WZObjectBase* elements = ElementsOf(object);
    const bool inside = elements && elements->slots && index >= 0 && index < elements->slotCount;
    return inside ? &elements->slots[index] : nullptr;
}

// --- accessors ---

enum AccessorVariable { GETTER = 0, SETTER = 1 };

// A property may run functions of game code, or routines of the engine.
bool RunsFunctions(const RValue& value) { return RValue_IsGetterSetter(value) || RValue_GetAccessor(value); }

CScriptRef* FunctionOf(const RValue& accessor, AccessorVariable which) {
    const RValue* function = accessor.object->FindSlot(which);
    const uint32_t kind = function ? RValue_GetKind(*function) : VALUE_UNSET;
    const bool isObject = (kind == VALUE_OBJECT || kind == VALUE_ACCESSOR) && function->object;
    return isObject && JS_IsMethodObject(function->object) ? static_cast<CScriptRef*>(function->object)
                                                           : nullptr;
}

// The function works on the object that has the property, whatever it was bound to.
void CallFor(WZObjectBase* self, CScriptRef* function, RValue& result, int argc, RValue* args) {
    const ScopedChange unbound(function->boundSelf, RValue::Unset());
    Call_ScriptFunctionValue(self, result, RValue::Object(function), argc, args);
}

} // namespace

bool RValue_IsGetterSetter(const RValue& value) {
    return RValue_GetKind(value) == VALUE_OBJECT && value.object &&
           value.object->objectKind == OBJECT_GETTER_SETTER;
}

void Accessor_CallGetter(WZObjectBase* self, RValue& out, const RValue& accessor) {
    if (WZObjectBase* property = RValue_GetAccessor(accessor)) {
        Property_Get(property, self, WHOLE_VALUE, out);
    } else if (RValue_IsGetterSetter(accessor)) {
        ScopedValue result;
        if (CScriptRef* getter = FunctionOf(accessor, GETTER)) CallFor(self, getter, result, 0, nullptr);
        RValue_Free(out);
        out = result.Take();
    }
}

void Accessor_CallSetter(WZObjectBase* self, const RValue& value, const RValue& accessor) {
    if (WZObjectBase* property = RValue_GetAccessor(accessor)) {
        Property_Set(property, self, WHOLE_VALUE, value);
    } else if (RValue_IsGetterSetter(accessor)) {
        CScriptRef* setter = FunctionOf(accessor, SETTER);
        if (!setter) return;
        ScopedValue argument = ScopedValue::CopyOf(value);
        ScopedValue unused;
        CallFor(self, setter, unused, 1, &argument);
    }
}

// --- reading ---

void JS_GetOwnProperty(WZObjectBase* object, RValue& out, const char* name) {
    const RValue* cell = FindOwnCell(object, name);
    out = cell ? *cell : RValue::Unset();
}

void JS_FindProperty(WZObjectBase* object, RValue& out, const char* name) {
    out = RValue::Unset();
    for (; object && RValue_GetKind(out) == VALUE_UNSET; object = object->prototype)
        out = GetOwn(object, name);
}

void JS_GetValue(WZObjectBase* object, RValue& out, const char* name) {
    RValue found;
    JS_FindProperty(object, found, name);
    if (!RunsFunctions(found)) {
        RValue_CopyConstruct(out, found);
        return;
    }
    out = RValue::Undefined();
    Accessor_CallGetter(object, out, found);
}

bool JS_GetArrayElement(const RValue& value, const RValue& key, RValue& out) {
    if (RValue_GetKind(value) != VALUE_OBJECT || !value.object) return false;
    const RValue* found = nullptr;
    if (IsOfClass(value.object, "Array")) {
        if (RValue_GetKind(key) != VALUE_UNDEFINED) found = FindElement(value.object, RValue_ToInt64(key));
        RValue_CopyConstruct(out, found ? *found : RValue::Undefined());
        return true;
    }
    ScopedValue name;
    if (JS_ToString(name, key) == JS_DONE) found = FindOwnCell(value.object, RValue_GetText(name));
    if (found) RValue_CopyConstruct(out, *found);
    return found != nullptr;
}

// --- writing ---

bool JS_CanPut(WZObjectBase* object, const char* name) {
    const auto canSet = [](const RValue& property) {
        return RValue_GetAccessor(property) || FunctionOf(property, SETTER);
    };
    const RValue own = GetOwn(object, name);
    if (!IsMissing(own)) return RunsFunctions(own) ? canSet(own) : own.flags & PROPERTY_WRITABLE;
    RValue inherited;
    JS_FindProperty(object->prototype, inherited, name);
    if (IsMissing(inherited) || RunsFunctions(inherited)) return object->IsExtensible();
    return inherited.flags & PROPERTY_WRITABLE;
}

void JS_PutValue(WZObjectBase* object, const RValue& value, const char* name, bool strict) {
    if (!JS_CanPut(object, name)) {
        if (strict) Error_Raise("NoMessage");
        return;
    }
    const RValue own = GetOwn(object, name);
    if (IsMissing(own) || RunsFunctions(own)) {
        RValue found;
        JS_FindProperty(object, found, name);
        if (RunsFunctions(found))
            Accessor_CallSetter(object, value, found);
        else
            JS_DefineOwnProperty(object, name, WithAttributes(value, PROPERTY_NORMAL), strict);
        return;
    }
    const RValue changed = WithAttributes(value, own.flags);
    if (IsOfClass(object, "Array"))
        JS_ArrayPut(object, changed, name);
    else if (IsOfClass(object, "Arguments"))
        JS_ArgumentsPut(object, changed, name);
    else
        JS_DefineOwnProperty(object, name, changed, strict);
}

namespace {

// Whether a property that is there may become this value. Takes over the attributes that must stay.
bool MayRedefine(const RValue& current, RValue& value) {
    const bool configurable = current.flags & PROPERTY_CONFIGURABLE;
    const uint32_t changes = current.flags ^ value.flags;
    if (!configurable && ((value.flags & PROPERTY_CONFIGURABLE) || (changes & PROPERTY_ENUMERABLE)))
        return false;
    const bool wasAccessor = RunsFunctions(current);
    const bool isAccessor = RunsFunctions(value);
    if (wasAccessor != isAccessor) {
        value.flags = (value.flags & ~FREELY_CHANGED) | (current.flags & FREELY_CHANGED);
        return configurable;
    }
    if (wasAccessor) {
        Error_Raise("these are both accessors i guess??");
        return true;
    }
    const bool fixed = !configurable && !(current.flags & PROPERTY_WRITABLE);
    return !fixed || (!(value.flags & PROPERTY_WRITABLE) && JS_SameValue(current, value));
}

} // namespace

int JS_DefineOwnProperty(WZObjectBase* object, const char* name, const RValue& newValue, bool strict) {
    const int refused = strict ? 2 : 0;
    const RValue current = GetOwn(object, name);
    RValue value = newValue;
    if (IsMissing(current)) {
        if (!object->IsExtensible()) return refused;
    } else {
        const bool differs =
            !JS_SameValue(current, value) || ((current.flags ^ value.flags) & PROPERTY_NORMAL);
        if (RValue_GetKind(value) == VALUE_UNSET || !differs) return 1;
        if (!MayRedefine(current, value)) return refused;
    }
    OwnerScope owner(object);
    RValue& cell = object->GetVarByName(name);
    RValue_Assign(cell, value);
    return 1;
}

bool JS_DeleteProperty(WZObjectBase* object, const char* name, bool strict) {
    const std::optional<int> index = ParseIndex(name);
    if (index && (IsOfClass(object, "Array") || IsOfClass(object, "Arguments"))) {
        RValue* element = FindElement(object, *index);
        if (element) RValue_Release(*element);
        return element != nullptr;
    }
    RValue* cell = FindOwnCell(object, name);
    if (!cell || RValue_GetKind(*cell) == VALUE_UNSET) return true;
    if (!(cell->flags & PROPERTY_CONFIGURABLE)) {
        if (strict) Error_Raise("Trying to delete a non-configurable variable in a strict mode script.");
        return false;
    }
    RValue_Free(*cell);
    *cell = RValue::Unset();
    return true;
}

// --- elements ---

void JS_ArgumentsGet(WZObjectBase* object, RValue& out, const char* name) {
    const std::optional<int> index = ParseIndex(name);
    if (const RValue* element = index ? FindElement(object, *index) : nullptr)
        out = *element;
    else
        JS_GetOwnProperty(object, out, name);
}

void JS_ArgumentsPut(WZObjectBase* object, const RValue& value, const char* name) {
    const std::optional<int> index = ParseIndex(name);
    if (!index) {
        JS_DefineOwnProperty(object, name, WithAttributes(value, 0), false);
    } else if (RValue* element = FindElement(object, *index)) {
        OwnerScope owner(ElementsOf(object));
        RValue_Assign(*element, value);
    }
}

void JS_ArrayPut(WZObjectBase* object, const RValue& value, const char* name) {
    const std::optional<int> index = ParseIndex(name);
    if (!index)
        JS_DefineOwnProperty(object, name, WithAttributes(value, 0), false);
    else if (WZObjectBase* elements = ElementsOf(object))
        elements->GrowSlots(*index, value);
    else
        object->Add(name, value, 0);
}

// --- functions and special objects ---

WZObjectBase* MethodPrototype = nullptr;

bool JS_IsMethodObject(const WZObjectBase* object) { return object && object->objectKind == OBJECT_METHOD; }

bool JS_IsCallable(const RValue& value) {
    const uint32_t kind = RValue_GetKind(value);
    switch (kind) {
    case VALUE_OBJECT:
        return JS_IsMethodObject(value.object);
    case VALUE_REAL:
    case VALUE_STRING:
    case VALUE_UNDEFINED:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_NULL:
    case VALUE_BOOL:
    case VALUE_UNSET:
        return false;
    default:
        Error_Raise("unhandled type for JS_IsCallable %d", kind);
        return false;
    }
}

int JS_InstanceOfTest(CScriptRef* function, const RValue& value) {
    if (RValue_GetKind(value) != VALUE_OBJECT || !value.object) return 0;
    const RValue* prototype = function->FindSlot(0);
    if (!prototype || RValue_GetKind(*prototype) != VALUE_OBJECT) return 2;
    const WZObjectBase* ancestor = value.object->prototype;
    while (ancestor && ancestor != prototype->object)
        ancestor = ancestor->prototype;
    return ancestor ? 1 : 0;
}

void JS_NewPlainObject(RValue& out) {
    Struct_NewValue(out);
    out.object->className = "Object";
    out.object->getOwnProperty = JS_GetOwnProperty;
}

CScriptRef* JS_NewFunctionObject(CScriptRef::Routine routine, int length, bool constructor) {
    CScriptRef* function = CScriptRef::Create();
    function->SetPrototype(MethodPrototype);
    function->className = "Function";
    function->getOwnProperty = JS_GetOwnProperty;
    function->builtin = routine;
    function->instanceOf = JS_InstanceOfTest;
    if (constructor)
        function->construct = [](RValue& result, CInstance*, CInstance*, int, RValue*) {
            JS_NewPlainObject(result);
        };
    function->AddInt("length", length, 0);
    return function;
}

void JS_NewArgumentsObject(RValue& out, const RValue& method, int argc, RValue* args, bool skipCallee) {
    JS_NewPlainObject(out);
    WZObjectBase* object = out.object;
    object->className = "Arguments";
    object->getOwnProperty = JS_ArgumentsGet;
    object->AddInt("length", argc, PROPERTY_HIDDEN);

    ScopedValue declared;
    JS_GetValue(method.object, declared, "length");
    const int declaredCount = RValue_GetKind(declared) == VALUE_REAL ? Real_ToInt32(declared.real) : 0;
    WZObjectBase* elements =
        WZObjectBase_Alloc(std::max(declaredCount, argc), VALUE_UNDEFINED, OBJECT_STRUCT, true);
    object->GetOrAddVar(ELEMENTS) = RValue::Object(elements);
    GC_WriteBarrier(object, elements);
    OwnerScope owner(elements);
    for (int i = argc - 1; i >= 0; --i)
        elements->slots[i] =
            WithAttributes(RValue_CopyConstruct(elements->slots[i], args[i]), PROPERTY_NORMAL);

    if (!skipCallee) JS_DefineOwnProperty(object, "callee", method, false);
}

// Script-object semantics: the second set of rules for values, modelled on ECMAScript 5. Instructions that
// ask for them, and the functions the compiler calls, convert and compare values and reach properties by name
// along prototype chains through these routines. The engine's own rules are in conversions.h and
// comparison.h.
#pragma once

#include <cstdint>

#include "value/objects/script_object.h"

// How a conversion that may run game code ended.
enum JSAnswer { JS_DONE = 0, JS_FAILED = 1 };

// --- conversions. `out` must hold nothing; the caller frees it ---

// What the caller would rather have: VALUE_STRING, VALUE_REAL, or VALUE_UNDEFINED for no preference.
int F_JS_ToPrimitive(RValue& out, const RValue& value, uint32_t hint);
int JS_ObjectToPrimitive(WZObjectBase* object, RValue& out, uint32_t hint);
// A real. Hexadecimal texts that do not fit in 32 bits give an int64, with `keepInt64` all of them do.
int JS_ToNumber(RValue& out, const RValue& value, bool keepInt64 = false);
int JS_ToInt32(RValue& out, const RValue& value); // both give a real
int JS_ToUint32(RValue& out, const RValue& value);
int JS_ToString(RValue& out, const RValue& value);
bool JS_ToBoolean(const RValue& value);

// --- comparisons ---
int JS_AbstractEquals(RValue& out, const RValue& left, const RValue& right); // the real 1 or 0
bool JS_StrictEquals(const RValue& left, const RValue& right);
bool JS_SameValue(const RValue& left, const RValue& right);
// left < right: the real 1 or 0, or undefined when a side is not a number.
int JS_AbstractRelational(RValue& out, const RValue& left, const RValue& right, bool leftFirst);

// --- reading properties. What is not there reads as unset ---

// The value as it stands in the object, attributes included. `out` is a plain copy that holds no reference.
void JS_GetOwnProperty(WZObjectBase* object, RValue& out, const char* name);
void JS_FindProperty(WZObjectBase* object, RValue& out, const char* name);
// Runs getters. `out` is a holder of its own, which the caller frees.
void JS_GetValue(WZObjectBase* object, RValue& out, const char* name);
// False when the value is no struct, or has no such member. `out` is a holder of its own, too.
bool JS_GetArrayElement(const RValue& value, const RValue& key, RValue& out);

// --- writing properties ---
bool JS_CanPut(WZObjectBase* object, const char* name);
void JS_PutValue(WZObjectBase* object, const RValue& value, const char* name, bool strict = false);
// 1 when written; a refusal gives 0, or 2 when strict.
int JS_DefineOwnProperty(WZObjectBase* object, const char* name, const RValue& value, bool strict);
bool JS_DeleteProperty(WZObjectBase* object, const char* name, bool strict); // true when it is gone

// Elements of "Arguments" and "Array" objects are named by digits.
void JS_ArgumentsGet(WZObjectBase* object, RValue& out, const char* name);
void JS_ArgumentsPut(WZObjectBase* object, const RValue& value, const char* name);
void JS_ArrayPut(WZObjectBase* object, const RValue& value, const char* name);

// --- properties that run functions, written in game code or in the engine ---
bool RValue_IsGetterSetter(const RValue& value);
void Accessor_CallGetter(WZObjectBase* self, RValue& out, const RValue& accessor);
void Accessor_CallSetter(WZObjectBase* self, const RValue& value, const RValue& accessor);

// --- functions and special objects ---
bool JS_IsCallable(const RValue& value);
bool JS_IsMethodObject(const WZObjectBase* object);
// 1 when the value's prototypes include the function's; 2 when the function has none.
int JS_InstanceOfTest(CScriptRef* function, const RValue& value);

void JS_NewPlainObject(RValue& out);
// The prototype of all method values, which scripts make when they are prepared; null before.
extern WZObjectBase* MethodPrototype;
CScriptRef* JS_NewFunctionObject(CScriptRef::Routine routine, int length, bool constructor);
void JS_NewArgumentsObject(RValue& out, const RValue& method, int argc, RValue* args, bool skipCallee);

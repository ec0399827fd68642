// What the values expect of the floors above.
#pragma once

#include <cstdint>

struct RValue;
class WZObjectBase;

// --- script: errors, names and calls ---

// Raises a runtime error. Returns only while errors are suppressed: the caller then goes on to answer a
// neutral value. At most 1023 characters.
void Error_Raise(const char* format, ...) __attribute__((format(printf, 1, 2)));

// The name of the built-in function that is running, for messages.
const char* Function_CurrentName();

// Ids of variable names. -1 when the name is not known; the second gives a new name an id.
int Code_Variable_Lookup(const char* name);
int Code_Variable_FindAlloc(const char* name);
const char* Code_Variable_GetName(int id);
int Variable_BuiltIn_Find(const char* name); // only of those that games find ready-made

// Reads a variable of one object. False, with `out` unset, when it has none.
bool Variable_GetValue(WZObjectBase* object, int id, int arrayIndex, RValue& out, bool createArray,
                       bool grow);

// Calls a method value with `self` as both self and other.
bool Call_ScriptFunctionValue(WZObjectBase* self, RValue& result, const RValue& callee, int argc,
                              RValue* args);

// Makes the value a new empty struct.
void Struct_NewValue(RValue& out);

// The struct of all global variables, or null before a game is loaded.
extern WZObjectBase* GlobalObject;

// --- builtins ---

void String_DropIndex(uint16_t index); // of a text that goes away, see RefString::Notes

// --- object ---

int Instance_Id(WZObjectBase* instance);

// --- physics ---

// Frees the physics body of an instance, if it has one.
void Instance_FreePhysicsBody(WZObjectBase* instance);

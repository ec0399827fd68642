// The table of built-in functions and every way to call a function that is held as an id or as a value. An
// entry's index is the function's id for the whole run: names are looked up only while a game is loaded,
// calls go through the index.
#pragma once

#include <string>
#include <vector>

#include "script/builtin_row.h"

class CScriptRef;

// The one id space of functions. Scripts shadow extension functions, which shadow built-ins of the same name.
constexpr int FIRST_SCRIPT_ID = 100000;
constexpr int FIRST_EXTENSION_ID = 500000;

struct BuiltinFunction {
    std::string name;
    BuiltinRoutine routine;
    int argumentCount; // -1: any number; told to game code as a method's "length", never enforced
};

extern std::vector<BuiltinFunction> BuiltinFunctions;

// The function that is running, for the messages of the argument getters; null outside of built-ins.
extern const BuiltinFunction* CurrentBuiltin;

// While set, the data-structure and vertex functions check what they are given. Starts set.
extern bool ValidatingMode;

void Function_Add(const char* name, BuiltinRoutine routine, int argumentCount);
void Function_Replace(const char* name, BuiltinRoutine routine);
void Function_FreeAll();
// An index outside the table leaves the outputs as they are.
void Function_GetInfo(int index, const char*& name, BuiltinRoutine& routine, int& argumentCount);
// The id of a script, extension function or built-in, in this order; -1 and false when nothing has the name.
bool Code_Function_Find(const char* name, int& id);
// Null when there is no built-in of that name.
const BuiltinFunction* Function_FindBuiltin(const char* name);

// Runs a routine as the current built-in. `args` must hold 16 values, or as many as were given if more.
void Function_Run(const BuiltinFunction& function, RValue& result, CInstance* self, CInstance* other,
                  int argc, RValue* args);
// The call of compiled code. `id` may name any kind of function; one that names none is a runtime error.
RValue& Function_CallBuiltin(CInstance* self, CInstance* other, RValue& result, int argc, int id,
                             RValue** args);

// Makes a number that stands for a function a method value. A runtime error, and false, when it names none.
bool Function_BindId(RValue& function);

// Calls a function id or a method value; anything else is a runtime error.
RValue& Script_CallMethod(WZObjectBase* self, WZObjectBase* other, RValue& result, int argc,
                          const RValue& callee, RValue** args);
// Calls a method value with `self` as both self and other; false for any other value.
bool Call_ScriptFunctionValue(WZObjectBase* self, RValue& result, const RValue& callee, int argc,
                              RValue* args);
void Call_ScriptFunction(WZObjectBase* self, WZObjectBase* other, RValue& result, CScriptRef* method,
                         int argc, RValue* args);

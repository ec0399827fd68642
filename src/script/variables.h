// Variables of game code: names become ids while a game is loaded, and everything that reads or writes a
// variable of an instance, a struct, the global object or the scope chain by id goes through here. Ids below
// 10000 are built-in variables, named ones begin at 100000. An array index of 0x80000000 stands for the whole
// variable.
#pragma once

#include <cstdint>

struct RValue;
class WZObjectBase;

constexpr int FIRST_NAMED_VARIABLE = 100000;
constexpr int BUILTIN_VARIABLE_LIMIT = 10000;
constexpr int STATICS_READY_VARIABLE = 99999; // set in a static struct once its variables are initialised

// The scopes of game code, as instructions and targets write them.
enum InstanceKind {
    TARGET_SELF = -1,
    TARGET_OTHER = -2,
    TARGET_ALL = -3,
    TARGET_NOONE = -4,
    TARGET_GLOBAL = -5,
};

// The struct that holds every global variable, and the outermost scope of the scope chain. Made when a game
// is loaded.
extern WZObjectBase* GlobalObject;
extern WZObjectBase* GlobalScope;

// Set when a read by target met no instance; reads by target clear it first.
extern bool Variable_NoInstance;

// Above 0 while a rollback session runs code that must not change the instances it manages.
extern int VariableWriteGuard;

// Set by debug_event("VMBadRefsIgnore"): what is reached through something that is no object reads as
// undefined instead of being an error.
extern bool BadReferencesIgnored;

// --- names and ids ---
void Code_Variable_Init(); // forgets all names
// The id of a name, which is new to the table if need be. A built-in variable gives its own id.
int Code_Variable_FindAlloc(const char* name);
inline int Code_Variable_FindAddInstance(const char* name) { return Code_Variable_FindAlloc(name); }
int Code_Variable_FindAddGlobal(const char* name);
int Code_Variable_Lookup(const char* name); // -1 when the name is not known
inline int Code_Variable_Find(const char* name) { return Code_Variable_Lookup(name); }
void Code_Variable_AddName(const char* name, int id);
int Code_Variable_FindByKind(const char* name, int scopeKind); // for the debugger
const char* Code_Variable_GetName(int id);                     // "<unknown variable>" when no table has it
int Variable_LengthId(); // of "length", which every call of a method reads

// --- one object ---
// `out` holds nothing before the call. False, with `out` unset, when the variable does not exist.
// `createArray` makes a missing variable an empty array and answers a reference to the element; `grow` lets
// that array grow.
bool Variable_GetValue(WZObjectBase* object, int id, int arrayIndex, RValue& out, bool createArray = false,
                       bool grow = false);
bool Variable_SetValue(WZObjectBase* object, int id, int arrayIndex, const RValue& value);
// What a target is, in the words of messages: an object's name, "function", a struct's class ...
const char* Variable_ObjectKindName(WZObjectBase* self, WZObjectBase* other, int target);

// --- the instances that a target names: reads take the first live one, writes go to all ---
bool Variable_GetValueByTarget(int target, int id, int arrayIndex, RValue& out, bool createArray = false,
                               bool grow = false);
bool Variable_SetByTarget(int target, int id, int arrayIndex, const RValue& value);
// As above, but a failed read is a runtime error. Compiled code reads other objects with it.
bool Variable_GetValueChecked(int target, int id, int arrayIndex, RValue& out);

// --- the global object and the scope chain ---
bool Variable_GetGlobal(int id, int arrayIndex, RValue& out, bool createArray = false, bool grow = false);
bool Variable_SetGlobal(int id, int arrayIndex, const RValue& value);
bool Variable_GetScoped(int id, int arrayIndex, RValue& out);
bool Variable_SetScoped(int id, int arrayIndex, const RValue& value);
bool Variable_DeleteScoped(int id, int arrayIndex);

// Named variables that unscoped instructions take from the global object. Saved games carry these marks.
constexpr int GLOBAL_MARK_COUNT = 10000;
extern uint8_t GlobalVariableMarks[GLOBAL_MARK_COUNT];
bool Variable_IsGlobalMarked(int id);
void Temp_ArrayInit(); // clears the marks

// A struct for the local variables of one call. Its outer scope, where it has one, is its prototype.
constexpr int LOCALS_ARGUMENTS = 0; // the variable that holds the call's arguments object, if it has one
WZObjectBase* Locals_Create(int slotCount);

// The variables that games find ready-made: x, speed, room, score ... To game code they look like any other
// variable, but reading and writing them runs a routine. Their ids are fixed by the one order in
// variable_order.cpp, which bytecode and compiled games rely on.
//
// A variable's routines live with what it tells about. Folders above this one (object, room, input ...) end
// their file of variables with a table of rows, as they do for built-in functions;
// runner/registration/variable_tables.cpp gathers the tables and the registry puts their rows behind the
// names. Every name of the order has a row.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "value/rvalue.h"

class CInstance;
class WZObjectBase;

// `self` is the instance for the variables of instances. All others are told the caller, or null, and ignore
// it. `arrayIndex` is WHOLE_VALUE when the game gave none. `result` holds nothing yet. False after an error.
using VariableGetter = bool (*)(CInstance* self, int arrayIndex, RValue& result);
using VariableSetter = bool (*)(CInstance* self, int arrayIndex, const RValue& value);

struct BuiltinVariableRow {
    const char* name;
    VariableGetter getter;
    VariableSetter setter = nullptr; // none: game code cannot write it
    bool isPlain = false; // a real of an instance, whose routines raise no error and run no game code
};
using BuiltinVariableTable = std::span<const BuiltinVariableRow>;

// --- the registry ---

// Once, before a game is loaded.
void Variable_BuiltIn_Init(std::span<const BuiltinVariableTable> tables);
void Variable_FreeBuiltIns();
int Variable_BuiltIn_Count();
// Ids below are variables of instances, the others belong to the game as a whole.
extern int BuiltIn_InstanceVarCount;

int Variable_BuiltIn_Find(const char* name); // -1 when there is none
const char* Variable_BuiltIn_GetName(int index);
// Both false, with nothing done, for an id that is none.
bool Variable_BuiltIn_Get(WZObjectBase* self, int index, int arrayIndex, RValue& result);
bool Variable_BuiltIn_Set(WZObjectBase* self, int index, int arrayIndex, const RValue& value);
bool Variable_BuiltIn_CanSet(int index);
bool Variable_BuiltIn_IsPlain(int index); // and can be written

// The routines behind reading and writing, by index; null where there is none, or no writing.
struct BuiltinVariableRoutines {
    VariableGetter get;
    VariableSetter set;
};
extern std::vector<BuiltinVariableRoutines> BuiltIn_Routines;

// --- what setters and getters are made of ---

// The nearest whole number, ties to even.
int32_t VariableValue_Round(const RValue& value);
// The two ways in which a number becomes a flag. -1 is false for the first and true for the second.
bool VariableValue_IsOneOrMore(const RValue& value);
bool VariableValue_IsNonZero(const RValue& value);
// The element that an array variable takes: the first one for an index that it does not have.
constexpr int VariableIndex_Clamp(int arrayIndex, int count) {
    return static_cast<unsigned>(arrayIndex) < static_cast<unsigned>(count) ? arrayIndex : 0;
}

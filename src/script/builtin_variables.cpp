#include "script/builtin_variables.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/quick_hash.h"
#include "script/builtin_row.h"
#include "script/variable_order.h"
#include "value/conversions.h"
#include "value/objects/script_object.h"
#include "value/upcalls.h"

int BuiltIn_InstanceVarCount = 0;
std::vector<BuiltinVariableRoutines> BuiltIn_Routines;

namespace {

struct BuiltInVariable {
    std::string name;
    VariableGetter getter;
    VariableSetter setter;
    bool readOnly;
    bool isPlain;
};

struct NameHash {
    size_t operator()(std::string_view name) const { return Hash_Quickly(name); }
};

std::vector<BuiltInVariable> Variables;
std::unordered_map<std::string_view, int, NameHash> IndexByName; // the keys lie in Variables

using RowsByName = std::unordered_map<std::string_view, const BuiltinVariableRow*>;

bool Exists(int index) { return index >= 0 && index < Variable_BuiltIn_Count(); }

void Register(const std::vector<VariableName>& names, const RowsByName& rows) {
    for (const VariableName& variable : names) {
        const BuiltinVariableRow& row = *rows.at(variable.name);
        Variables.push_back(
            {variable.name, row.getter, row.setter, variable.readOnly || !row.setter, row.isPlain});
        BuiltIn_Routines.push_back({row.getter, variable.readOnly ? nullptr : row.setter});
    }
}

} // namespace

// --- the registry ------------------------------------------------------------------------------------------

void Variable_BuiltIn_Init(std::span<const BuiltinVariableTable> tables) {
    Variable_FreeBuiltIns();
    RowsByName rows;
    for (BuiltinVariableTable table : tables)
        for (const BuiltinVariableRow& row : table)
            rows.emplace(row.name, &row);

    const VariableOrder order = Variable_Order();
    Register(order.ofInstances, rows);
    BuiltIn_InstanceVarCount = Variable_BuiltIn_Count();
    Register(order.ofTheGame, rows);
    for (int index = 0; index < Variable_BuiltIn_Count(); ++index)
        IndexByName[Variables[index].name] = index;
}

void Variable_FreeBuiltIns() {
    IndexByName.clear();
    Variables.clear();
    BuiltIn_Routines.clear();
    BuiltIn_InstanceVarCount = 0;
}

int Variable_BuiltIn_Count() { return static_cast<int>(Variables.size()); }

int Variable_BuiltIn_Find(const char* name) {
    const auto found = IndexByName.find(name);
    return found != IndexByName.end() ? found->second : -1;
}

const char* Variable_BuiltIn_GetName(int index) {
    return Exists(index) ? Variables[index].name.c_str() : "<unknown built-in variable>";
}

bool Variable_BuiltIn_CanSet(int index) { return Exists(index) && !Variables[index].readOnly; }

// --- access ------------------------------------------------------------------------------------------------

namespace {

// Structs have none of the variables of instances, but game code may ask anything for its id.
bool ReadFromStruct(const BuiltInVariable& variable, RValue& result) {
    if (variable.name != "id") return false;
    result = RValue::Real(-1);
    return true;
}

bool Belongs(int index, const WZObjectBase* self) {
    return index >= BuiltIn_InstanceVarCount || (self && self->objectKind == OBJECT_INSTANCE);
}

} // namespace

bool Variable_BuiltIn_Get(WZObjectBase* self, int index, int arrayIndex, RValue& result) {
    result = RValue::Unset();
    if (!Exists(index)) return false;
    const BuiltInVariable& variable = Variables[index];
    if (!Belongs(index, self)) return ReadFromStruct(variable, result);
    return variable.getter(Object_AsCaller(self), arrayIndex, result);
}

bool Variable_BuiltIn_Set(WZObjectBase* self, int index, int arrayIndex, const RValue& value) {
    if (!Variable_BuiltIn_CanSet(index) || !Belongs(index, self)) return false;
    const BuiltInVariable& variable = Variables[index];
    return variable.setter(Object_AsCaller(self), arrayIndex, value);
}

bool Variable_BuiltIn_IsPlain(int index) { return Variables[index].isPlain && !Variables[index].readOnly; }

// --- values ------------------------------------------------------------------------------------------------

int32_t VariableValue_Round(const RValue& value) { return Real_RoundToInt32(RValue_GetReal(value)); }
bool VariableValue_IsOneOrMore(const RValue& value) { return VariableValue_Round(value) >= 1; }
bool VariableValue_IsNonZero(const RValue& value) {
    return std::nearbyint(static_cast<float>(RValue_GetReal(value))) != 0;
}

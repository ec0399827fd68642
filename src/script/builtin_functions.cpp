#include "script/builtin_functions.h"

#include <unordered_map>

#include "script/scripts.h"
#include "script/upcalls.h"

std::vector<BuiltinFunction> BuiltinFunctions;
const BuiltinFunction* CurrentBuiltin = nullptr;
bool ValidatingMode = true;

namespace {

// The first registration of a name wins, so later ones never enter this map.
std::unordered_map<std::string, int>& IndexByName() {
    static std::unordered_map<std::string, int> map;
    return map;
}

} // namespace

void Function_Add(const char* name, BuiltinRoutine routine, int argumentCount) {
    IndexByName().emplace(name, static_cast<int>(BuiltinFunctions.size()));
    BuiltinFunctions.push_back({name, routine, argumentCount});
}

void Function_Replace(const char* name, BuiltinRoutine routine) {
    auto found = IndexByName().find(name);
    if (found != IndexByName().end()) BuiltinFunctions[found->second].routine = routine;
}

void Function_FreeAll() {
    BuiltinFunctions.clear();
    BuiltinFunctions.shrink_to_fit();
    IndexByName().clear();
    CurrentBuiltin = nullptr;
    ValidatingMode = true; // as the routines that the next game registers
}

void Function_GetInfo(int index, const char*& name, BuiltinRoutine& routine, int& argumentCount) {
    if (index < 0 || index >= static_cast<int>(BuiltinFunctions.size())) return;
    const BuiltinFunction& function = BuiltinFunctions[index];
    name = function.name.c_str();
    routine = function.routine;
    argumentCount = function.argumentCount;
}

bool Code_Function_Find(const char* name, int& id) {
    id = -1;
    if (!name || !*name) return false;
    if (int script = Script_FindIndex(name); script >= 0) {
        id = FIRST_SCRIPT_ID + script;
    } else if (int extension = Extension_FindFunctionId(name); extension >= 0) {
        id = FIRST_EXTENSION_ID + extension;
    } else if (const BuiltinFunction* function = Function_FindBuiltin(name)) {
        id = static_cast<int>(function - BuiltinFunctions.data());
    }
    return id >= 0;
}

const BuiltinFunction* Function_FindBuiltin(const char* name) {
    if (!name) return nullptr;
    auto found = IndexByName().find(name);
    return found != IndexByName().end() ? &BuiltinFunctions[found->second] : nullptr;
}

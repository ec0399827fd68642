#include "runner/registration/function_registration.h"

#include <string_view>
#include <unordered_map>

#include "core/consoles.h"
#include "runner/registration/function_order.h"
#include "runner/registration/function_tables.h"
#include "script/builtin_functions.h"
#include "system/builtin_tables.h"

namespace {

using RowsByName = std::unordered_map<std::string_view, BuiltinRow>;

RowsByName CollectRows() {
    RowsByName rows;
    for (BuiltinTable table : Function_Tables())
        for (const BuiltinRow& row : table)
            rows.emplace(row.name, row);
    return rows;
}

bool Exists(FunctionCondition condition, const GameTraits& game) {
    switch (condition) {
    case FunctionCondition::layerGames:
        return game.layers;
    case FunctionCondition::noStore:
        return !game.store;
    case FunctionCondition::always:
        break;
    }
    return true;
}

void RegisterFamily(const FunctionFamily& family, const RowsByName& rows, const GameTraits& game) {
    for (const FunctionName& function : family.names) {
        if (!Exists(function.condition, game)) continue;
        const char* name = function.name.c_str();
        const auto found = rows.find(function.name);
        if (found != rows.end())
            Function_Add(name, found->second.routine, found->second.argumentCount);
        else
            Function_Add(name, OtherPlatform_FindRoutine(function.name), function.argumentCount);
    }
}

} // namespace

void Camera_RegisterFunctions() { RegisterFamily(Function_Order().front(), CollectRows(), {}); }

void InitZVLFunctions(const GameTraits& game) {
    const RowsByName rows = CollectRows();
    for (const FunctionFamily& family : Function_Order().subspan(1)) {
        StartupConsole.Output("%s", family.label);
        RegisterFamily(family, rows, game);
    }
    StartupConsole.Output("Fini\n");
}

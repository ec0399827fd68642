#include "runner/registration/function_registration.h"

#include <string_view>
#include <unordered_map>

#include "core/consoles.h"
#include "files/formats/high_scores.h"
#include "graphics/drawing/primitives.h"
#include "graphics/view/matrices.h"
#include "runner/registration/function_order.h"
#include "runner/registration/function_tables.h"
#include "script/builtin_functions.h"
#include "system/builtin_tables.h"

namespace {

using RoutinesByName = std::unordered_map<std::string_view, BuiltinRoutine>;

RoutinesByName CollectRoutines() {
    RoutinesByName routines;
    for (BuiltinTable table : Function_Tables())
        for (const BuiltinRow& row : table)
            routines.emplace(row.name, row.routine);
    return routines;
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

void RegisterFamily(const FunctionFamily& family, const RoutinesByName& routines, const GameTraits& game) {
    for (const FunctionName& function : family.names) {
        if (!Exists(function.condition, game)) continue;
        auto found = routines.find(function.name);
        BuiltinRoutine routine =
            found != routines.end() ? found->second : OtherPlatform_FindRoutine(function.name);
        Function_Add(function.name.c_str(), routine, function.argumentCount);
    }
}

} // namespace

void Camera_RegisterFunctions() { RegisterFamily(Function_Order().front(), CollectRoutines(), {}); }

void InitZVLFunctions(const GameTraits& game) {
    Highscore_Load(); // the game's name is known since a moment ago, and with it the save area
    const RoutinesByName routines = CollectRoutines();
    for (const FunctionFamily& family : Function_Order().subspan(1)) {
        StartupConsole.Output("%s", family.label);
        RegisterFamily(family, routines, game);
    }
    if (game.layers) { // the other games start to draw in black
        GR_Draw_SetColourWord(0xFFFFFFFF);
        MatrixStack_Clear();
    }
    StartupConsole.Output("Fini\n");
}

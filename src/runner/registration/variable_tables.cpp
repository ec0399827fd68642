// To put a folder's variables into the game's hands: include the header that declares its table here and add
// the table to the list. The order of this list means nothing, ids come from script/variable_order.cpp.
#include "runner/registration/variable_tables.h"

#include "input/builtin_tables.h"
#include "object/builtin_tables.h"
#include "physics/builtin_tables.h"
#include "rollback/builtin_tables.h"
#include "room/builtin_tables.h"
#include "runner/game_variables.h"

std::vector<BuiltinVariableTable> Variable_Tables() {
    return {
        Instance_Variables(), GameState_Variables(), Game_Variables(),     Room_Variables(),
        Input_Variables(),    Physics_Variables(),   Rollback_Variables(),
    };
}

void Variable_RegisterBuiltIns() { Variable_BuiltIn_Init(Variable_Tables()); }

// To put a folder's variables into the game's hands: include the header that declares its table here and add
// the table to the list. The order of this list means nothing, ids come from
// object/variables/variable_order.cpp. A name that no table has yet keeps its place and says "NAME is not
// available yet" when a game uses it.
#include "runner/registration/variable_tables.h"

#include "input/builtin_tables.h"
#include "object/variables/builtin_variables.h"
#include "physics/builtin_tables.h"
#include "rollback/builtin_tables.h"
#include "room/builtin_tables.h"
#include "runner/game_variables.h"

void Variable_RegisterBuiltIns() {
    const BuiltinVariableTable tables[] = {
        Instance_Variables(), GameState_Variables(), Game_Variables(),     Room_Variables(),
        Input_Variables(),    Physics_Variables(),   Rollback_Variables(),
    };
    Variable_BuiltIn_Init(tables);
}

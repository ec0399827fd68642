#include "runner/loading/game_linking.h"

#include <algorithm>

#include "script/builtin_functions.h"
#include "script/game_code.h"
#include "script/link_record.h"
#include "script/variables.h"

void Link_RegisterVariables() {
    if (!Game_IsCompiled()) return;
    GameCode.globalVariableCount = std::max(LinkRecord.globalVariableCount, 1);
    if (LinkRecord.instanceVariableCount > 0) GameCode.structSlotCount = LinkRecord.instanceVariableCount;
    Code_Variable_Init();
    LinkedVariableRef** variable = LinkRecord.variables;
    for (int left = LinkRecord.globalVariableCount; left > 0 && variable && *variable; --left, ++variable)
        (*variable)->id = Code_Variable_FindAddInstance((*variable)->name);
}

void Link_ResolveReferences() {
    if (!Game_IsCompiled()) return;
    for (LinkedVariableRef** variable = LinkRecord.variables; variable && *variable; ++variable) {
        LinkedVariableRef& reference = **variable;
        if (reference.id < FIRST_NAMED_VARIABLE)
            reference.id = Code_Variable_FindAddGlobal(reference.name);
        else
            Code_Variable_AddName(reference.name, reference.id);
    }
    for (LinkedFunctionRef** function = LinkRecord.functions; function && *function; ++function)
        Code_Function_Find((*function)->name, (*function)->id);
    for (int index = 0; index < LinkRecord.codeEntryCount; ++index) {
        LinkedCodeEntry* entry = LinkRecord.events[index].codeEntry;
        int id = -1;
        if (entry && Code_Function_Find(entry->name, id) && id > 0) entry->id = id;
    }
}

// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"
#include "script/quick_forms.h"

BuiltinTable DsTable_Builtins(); // for all kinds of data structures
BuiltinTable DsList_Builtins();
BuiltinTable DsMap_Builtins();
BuiltinTable DsGrid_Builtins();
BuiltinTable DsQueue_Builtins();    // stacks, queues and priority queues
BuiltinTable DsTextForm_Builtins(); // ds_*_write, ds_*_read
BuiltinTable Buffer_Builtins();

// Whether ds_grid_get and ds_grid_set, once registered, say what is wrong with their arguments.
void DS_RegisterGridAccessors(bool validating);

QuickFormTable DsList_QuickForms();
QuickFormTable DsMap_QuickForms();
QuickFormTable Buffer_QuickForms();
QuickFormTable DsGrid_QuickForms();
QuickFormTable DsQueue_QuickForms();

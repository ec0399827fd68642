// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"
#include "script/quick_forms.h"

BuiltinTable Maths_Builtins();
BuiltinTable Vector_Builtins(); // points, directions, dot products
BuiltinTable Type_Builtins();   // what kind a value has, and conversions
BuiltinTable Random_Builtins();
BuiltinTable String_Builtins();
BuiltinTable Array_Builtins();
BuiltinTable Date_Builtins();
BuiltinTable Variable_Builtins(); // by name, of globals, instances and structs
BuiltinTable Method_Builtins();   // and weak references
BuiltinTable Geometry_Builtins();

QuickFormTable Maths_QuickForms();
QuickFormTable Vector_QuickForms();
QuickFormTable Geometry_QuickForms();
QuickFormTable Random_QuickForms();
QuickFormTable Type_QuickForms();
QuickFormTable String_QuickForms();
QuickFormTable Array_QuickForms();
QuickFormTable Variable_QuickForms();

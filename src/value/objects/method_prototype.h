// The prototypes that give structs and methods their text. They are made once and live as long as the game.
#pragma once

#include <cstdint>

#include "value/objects/script_object.h"

// A new prototype for the structs that a constructor function builds, or with Method_ToString for methods.
WZObjectBase* Method_CreatePrototype(CScriptRef::Routine toString = Struct_ToString);

// "function" and the name of the function, if it has one.
void Method_ToString(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args);

// Takes the memory manager's report into a struct, or nowhere when it is null.
void MemoryReport_AddMember(void* structObject, const char* name, int64_t value);

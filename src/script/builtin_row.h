// One row of a table of built-in functions. Every folder that offers functions to game code ends its
// *_builtins.cpp with such a table; the runner joins the tables in the one fixed order of ids.
#pragma once

#include <span>

struct RValue;
class CInstance;
class WZObjectBase;

// `args` holds at least 16 values: those the caller did not give read as undefined.
using BuiltinRoutine = void (*)(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args);

struct BuiltinRow {
    const char* name;
    BuiltinRoutine routine;
    int argumentCount; // -1: any number
};

using BuiltinTable = std::span<const BuiltinRow>;

// Routines name their caller CInstance, because it mostly is one, but a struct can call them too. These two
// turn one into the other on floors that do not know CInstance, whose first and only base is WZObjectBase.
inline WZObjectBase* Caller_Object(CInstance* caller) { return reinterpret_cast<WZObjectBase*>(caller); }
inline CInstance* Object_AsCaller(WZObjectBase* object) { return reinterpret_cast<CInstance*>(object); }

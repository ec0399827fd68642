// One row of a table of built-in functions. Every folder that offers functions to game code ends its
// *_builtins.cpp with such a table; the runner joins the tables in the one fixed order of ids.
#pragma once

#include <span>

struct RValue;
class CInstance;

// `args` holds at least 16 values: those the caller did not give read as undefined.
using BuiltinRoutine = void (*)(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args);

struct BuiltinRow {
    const char* name;
    BuiltinRoutine routine;
    int argumentCount; // -1: any number
};

using BuiltinTable = std::span<const BuiltinRow>;

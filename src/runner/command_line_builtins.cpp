// What game code learns of the command line.
#include "runner/builtin_tables.h"
#include "runner/command_line.h"
#include "value/arguments.h"

namespace {

void CountParameters(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(Parameter_Count());
}

void GetParameter(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const char* word = Parameter_String(Arg_GetInt32(args, 0));
    result = RValue::String(word ? word : "");
}

constexpr BuiltinRow TABLE[] = {
    {"parameter_count", CountParameters, 0},
    {"parameter_string", GetParameter, 1},
};

} // namespace

BuiltinTable CommandLine_Builtins() { return TABLE; }

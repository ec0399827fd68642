// Scripts by name and number, for game code.
#include <cmath>

#include "script/argument_block.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/intrinsics/builtin_tables.h"
#include "script/scripts.h"
#include "value/arguments.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

bool IsBuiltin(int id) { return id >= 0 && id < static_cast<int>(BuiltinFunctions.size()); }

// Of the function that the first argument names. -1 for a struct that stands for no number: as an integer it
// would be 0, a built-in function.
int FunctionIdIn(const RValue* args) {
    if (RValue_GetKind(args[0]) != VALUE_OBJECT) return Arg_GetInt32(args, 0);
    ScopedValue number;
    const bool isNumber = JS_ToNumber(number, args[0]) == JS_DONE && !std::isnan(number.real);
    return isNumber ? Real_ToInt32(number.real) : -1;
}

void Execute(RValue& result, CInstance* self, CInstance* other, const RValue& function, int argc,
             RValue* args) {
    if (CScriptRef* method = RValue_GetMethod(function)) {
        Call_ScriptFunction(Caller_Object(self), Caller_Object(other), result, method, argc, args);
        return;
    }
    const int id = FunctionIdIn(&function);
    if (IsBuiltin(id)) {
        Function_Run(BuiltinFunctions[id], result, self, other, argc, args);
        return;
    }
    ScopedValue answer;
    ArgumentList list{argc, args};
    if (id >= FIRST_SCRIPT_ID &&
        Script_Perform(id, Caller_Object(self), Caller_Object(other), argc, answer, list))
        RValue_Assign(result, answer);
    else
        Error_Raise("Trying to execute non-existing script.");
}

// Interpreted code mostly comes to ExecuteScript in vm/steps/shortcuts.cpp instead.
void F_ScriptExecute(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    // Scripts release and replace their arguments, also when they fail. What is left of them goes back to the
    // caller, who frees it.
    struct Rest : ArgumentBlock {
        Rest(int count, RValue* given) : ArgumentBlock(count), given(given) {
            std::copy(given, given + count, Values());
        }
        ~Rest() { std::copy(Values(), Values() + Count(), given); }
        RValue* given;
    } rest(std::max(argc - 1, 0), args + 1);
    Execute(result, self, other, args[0], rest.Count(), rest.Values());
}

void F_ScriptExecuteExt(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    if (argc < 2 || RValue_GetKind(args[1]) != VALUE_ARRAY || !args[1].array) {
        Error_Raise("script_execute_ext : argument 2 is not an array");
        return;
    }
    const int offset = argc > 2 ? Arg_GetInt32(args, 2) : 0;
    const int wanted = argc > 3 ? Arg_GetInt32(args, 3) : INT32_MAX;
    const int length = args[1].array->length; // which the two may have changed
    if (offset < 0 || offset > length) {
        Error_Raise("array base offset %d is out of range 0..%d", offset, length);
        return;
    }
    const int count = std::clamp(wanted, 0, length - offset);
    ArgumentCopies copies(count);
    for (int index = 0; index < count; ++index)
        RValue_CopyConstruct(copies[index], args[1].array->items[offset + index]);
    Execute(result, self, other, args[0], count, copies.Values());
}

void F_ScriptExists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(RValue_GetMethod(args[0]) || Script_Exists(FunctionIdIn(args)));
}

void F_ScriptGetName(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (CScriptRef* method = RValue_GetMethod(args[0])) {
        if (!method->functionName && method->compiled)
            if (const CScript* script = Script_FindByCompiledFunction(method->compiled))
                method->functionName = script->name.c_str();
        if (method->functionName) RValue_SetString(result, method->functionName);
        return;
    }
    const int id = FunctionIdIn(args);
    const char* name = "<unknown>";
    if (id < 0)
        name = "<undefined>";
    else if (id >= FIRST_SCRIPT_ID)
        name = Script_GetName(id);
    else if (IsBuiltin(id))
        name = BuiltinFunctions[id].name.c_str();
    RValue_SetString(result, name);
}

constexpr BuiltinRow TABLE[] = {
    {"script_exists", F_ScriptExists, 1},
    {"script_get_name", F_ScriptGetName, 1},
    {"script_execute", F_ScriptExecute, -1},
    {"script_execute_ext", F_ScriptExecuteExt, -1},
};

} // namespace

BuiltinTable Script_Builtins() { return TABLE; }

// Scripts by name and number, for game code.
#include "script/argument_block.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/intrinsics/builtin_tables.h"
#include "script/scripts.h"
#include "value/arguments.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

bool IsBuiltin(int id) { return id >= 0 && id < static_cast<int>(BuiltinFunctions.size()); }

void Execute(RValue& result, CInstance* self, CInstance* other, int id, int argc, RValue* args) {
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
    Execute(result, self, other, Arg_GetInt32(args, 0), rest.Count(), rest.Values());
}

void F_ScriptExecuteExt(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    if (argc < 2 || RValue_GetKind(args[1]) != VALUE_ARRAY || !args[1].array) {
        Error_Raise("script_execute_ext : argument 2 is not an array");
        return;
    }
    const int length = args[1].array->length;
    const int offset = argc > 2 ? Arg_GetInt32(args, 2) : 0;
    if (offset < 0 || offset > length) {
        Error_Raise("array base offset %d is out of range 0..%d", offset, length);
        return;
    }
    int count = length - offset;
    if (argc > 3) count = std::clamp(Arg_GetInt32(args, 3), 0, count);
    ArgumentCopies copies(count);
    for (int index = 0; index < count; ++index)
        RValue_CopyConstruct(copies[index], args[1].array->items[offset + index]);
    Execute(result, self, other, Arg_GetInt32(args, 0), count, copies.Values());
}

void F_ScriptExists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Script_Exists(Arg_GetInt32(args, 0)));
}

void F_ScriptGetName(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (CScriptRef* method = RValue_GetMethod(args[0])) {
        if (!method->functionName && method->compiled)
            if (const CScript* script = Script_FindByCompiledFunction(method->compiled))
                method->functionName = script->name.c_str();
        if (method->functionName) RValue_SetString(result, method->functionName);
        return;
    }
    const int id = Arg_GetInt32(args, 0);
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

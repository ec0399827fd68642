// How game code calls a library that belongs to no package, and reads the options of those that do.
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "system/builtin_tables.h"
#include "system/extensions/extension_packages.h"
#include "system/extensions/library_calls.h"

namespace {

// Library, symbol, calling convention, the result's type, the number of arguments, and their types.
void Define(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    constexpr int FIRST_TYPE = 5, NUMBER = 0, TEXT = 1;
    result = RValue::Real(-1);
    if (argc < FIRST_TYPE || Arg_GetInt32(args, 4) != argc - FIRST_TYPE)
        return Error_Raise("Wrong number of arguments to external_define()");
    const char *library = Arg_GetString(args, 0), *symbol = Arg_GetString(args, 1);
    LibrarySignature signature = {.argumentCount = argc - FIRST_TYPE,
                                  .resultIsText = Arg_GetInt32(args, 3) == TEXT};
    if (signature.argumentCount > DLL_MOST_ARGUMENTS)
        return Error_Raise("DLL functions can have at most 16 arguments");
    for (int argument = 0; argument < signature.argumentCount; ++argument) {
        const int type = Arg_GetInt32(args, FIRST_TYPE + argument);
        if (type != NUMBER && signature.argumentCount > DLL_MOST_MIXED_ARGUMENTS)
            return Error_Raise("DLL functions with more than 4 arguments cannot have string arguments");
        signature.argumentIsText[argument] = type == TEXT;
    }
    result = RValue::Real(DLL_Define(library, symbol, signature));
    if (result.real < 0) Error_Raise("Error defining an external function.");
}

void Call(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    const int index = argc > 0 ? Arg_GetInt32(args, 0) : -1;
    result = RValue::Real(-1);
    if (index >= 0) DLL_Call(self, other, index, argc - 1, args + 1, result);
}

void Free(std::string_view library) { DLL_Free(library.data()); }

void GetOption(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 2) return Error_Raise("extension_get_string() - should be passed two parameters");
    const char *package = Arg_GetString(args, 0), *option = Arg_GetString(args, 1);
    if (!ExtensionOptions.FindSection(package))
        return Error_Raise(
            "extension_get_string() - Extension not found, extension name not listed with options");
    result = RValue::String(ExtensionOptions.ReadString(package, option, "<none>"));
}

std::string_view EmptyText() { return ""; }

constexpr BuiltinRow ROWS[] = {
    {"external_define", Define, -1},
    {"external_call", Call, -1},
    {"external_free", PlainRoutine<Free>, 1},
    {"extension_get_string", GetOption, 2},
    // Compilers call these in place of a function whose package is not made for this machine.
    {"extension_stubfunc_real", Builtin_Answer<0>, 0},
    {"extension_stubfunc_string", PlainRoutine<EmptyText>, 0},
};

} // namespace

BuiltinTable Extension_Builtins() { return ROWS; }

// How built-in functions read their arguments. Each getter converts one argument to the type the function
// wants; a value of the wrong kind is a runtime error that names the function and the argument.
#pragma once

#include <cstddef>
#include <cstdint>

#include "value/conversions.h"

// The common kinds are answered here, everything else by the routine behind.
namespace argument_detail {
float GetFloat(const RValue* args, int index);
double GetReal(const RValue* args, int index);
int32_t GetInt32(const RValue* args, int index);
uint32_t GetUint32(const RValue* args, int index);
extern bool ScratchInUse;
void ResetScratch();
} // namespace argument_detail

bool Arg_GetBool(const RValue* args, int index);
inline float Arg_GetFloat(const RValue* args, int index) {
    return args[index].kind == VALUE_REAL ? static_cast<float>(args[index].real)
                                          : argument_detail::GetFloat(args, index);
}
inline double Arg_GetReal(const RValue* args, int index) {
    return args[index].kind == VALUE_REAL ? args[index].real : argument_detail::GetReal(args, index);
}
// The low 32 bits: 3e9 gives -1294967296.
inline int32_t Arg_GetInt32(const RValue* args, int index) {
    return args[index].kind == VALUE_REAL ? static_cast<int32_t>(Real_ToInt64(args[index].real))
                                          : argument_detail::GetInt32(args, index);
}
inline uint32_t Arg_GetUint32(const RValue* args, int index) {
    const bool isPlain = args[index].kind == VALUE_REAL && args[index].real >= 0;
    return isPlain ? static_cast<uint32_t>(Real_ToInt64(args[index].real))
                   : argument_detail::GetUint32(args, index);
}
int64_t Arg_GetInt64(const RValue* args, int index);
void* Arg_GetPtr(const RValue* args, int index);
int64_t Arg_GetPtrOrInt(const RValue* args, int index);
// The string's own text, or the text of a number or struct in the scratch area. Valid until the function
// returns, whatever game code it runs in between.
const char* Arg_GetString(const RValue* args, int index);
// The same with its length, which a string need not count again.
inline std::string_view Arg_GetText(const RValue* args, int index) {
    const RValue& value = args[index];
    return value.kind == VALUE_STRING && value.string ? value.string->View() : Arg_GetString(args, index);
}

// Space that stays in place until the next reset: when a built-in returns to the interpreter, when an
// interpreter call ends, and at each frame.
void* ArgScratch_Alloc(size_t size);
// A value in the scratch area, unset at first. The reset releases what it holds.
RValue& ArgScratch_AllocValue();

inline void Arg_ResetStringScratch() {
    if (argument_detail::ScratchInUse) argument_detail::ResetScratch();
}

// The call stack as texts, for exceptions and for game code.
#include <algorithm>

#include "script/errors.h"
#include "script/intrinsics/builtin_tables.h"
#include "value/arguments.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

CompiledFrame*& Frame_Chain() {
    static CompiledFrame* ownChain = nullptr;
    return LinkRecord.frameChain ? *LinkRecord.frameChain : ownChain;
}

std::vector<std::string> Frame_Texts() {
    std::vector<std::string> texts;
    for (const CompiledFrame* frame = Frame_Chain(); frame; frame = frame->next) {
        texts.emplace_back(frame->name);
        if (frame->line >= 0) texts.back() += " (line " + std::to_string(frame->line) + ")";
    }
    return texts;
}

namespace {

constexpr int DEFAULT_DEPTH = 100;

// The last element stays 0, so that game code finds the end without asking for the length.
void Debug_GetCallstack(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const int most = argc > 0 ? Arg_GetInt32(args, 0) : DEFAULT_DEPTH;
    result = RValue::Array(RefDynamicArrayOfRValue_Create());
    for (const CompiledFrame* frame = Frame_Chain(); frame && result.array->length < most;
         frame = frame->next) {
        std::string text = frame->name;
        if (frame->line >= 0) text += ":" + std::to_string(frame->line + 1);
        result.array->Push(ScopedValue(text.c_str()));
    }
    result.array->Push(RValue::Real(0));
}

constexpr BuiltinRow TABLE[] = {
    {"debug_get_callstack", Debug_GetCallstack, 0},
};

} // namespace

BuiltinTable Callstack_Builtins() { return TABLE; }

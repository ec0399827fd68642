#include "value/arguments.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "value/argument_scratch.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"
#include "value/upcalls.h"

namespace {

template<typename Result>
Result Refuse(const RValue& value, int index, const char* expected, Result fallback) {
    Error_Raise("%s argument %d incorrect type (%s) expecting a %s", Function_CurrentName(), index + 1,
                RValue_KindName(value), expected);
    return fallback;
}

bool IsDigit(char character) { return character >= '0' && character <= '9'; }

// Texts count as numbers when they begin like one; the whole text decides what number that is.
bool LooksNumeric(const char* text) { return IsDigit(text[0]); }
bool LooksNumericOrNegative(const char* text) {
    return IsDigit(text[0]) || (text[0] == '-' && IsDigit(text[1]));
}

// What a getter for numbers works with: a copy of the value, or of the number that a text or struct stands
// for.
struct NumericArgument {
    ScopedValue converted;
    const RValue* value;

    NumericArgument(const RValue& argument, bool (*isNumeric)(const char*) = LooksNumeric,
                    bool keepInt64 = false)
        : value(&argument) {
        uint32_t kind = RValue_GetKind(argument);
        bool converts = kind == VALUE_OBJECT || (kind == VALUE_STRING && isNumeric(RValue_GetText(argument)));
        if (!converts) return;
        converted.kind = VALUE_UNSET;
        JS_ToNumber(converted, argument, keepInt64);
        value = &converted;
    }
};

} // namespace

bool Arg_GetBool(const RValue* args, int index) {
    const RValue& value = args[index];
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
        return value.real > 0.5;
    case VALUE_BOOL:
        return value.real != 0;
    case VALUE_OBJECT:
    case VALUE_PTR:
        return value.pointer != nullptr;
    case VALUE_INT32:
        return value.int32 > 0;
    case VALUE_INT64:
        return value.int64 > 0;
    case VALUE_UNDEFINED:
        return false;
    default:
        return Refuse(value, index, "Boolean (WZGB)", false);
    }
}

namespace {

double ToReal(const NumericArgument& argument, int index, const char* expected) {
    const RValue& value = *argument.value;
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return value.real;
    case VALUE_INT32:
        return value.int32;
    case VALUE_INT64:
        return static_cast<double>(value.int64);
    default:
        return Refuse(value, index, expected, 0.0);
    }
}

int64_t ToInt64(const NumericArgument& argument, int index, const char* expected) {
    const RValue& value = *argument.value;
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return Real_ToInt64(value.real);
    case VALUE_INT32:
        return value.int32;
    case VALUE_INT64:
        return value.int64;
    default:
        return Refuse<int64_t>(value, index, expected, 0);
    }
}

} // namespace

float argument_detail::GetFloat(const RValue* args, int index) {
    return static_cast<float>(ToReal({args[index], LooksNumericOrNegative}, index, "Number (WZGF)"));
}

double argument_detail::GetReal(const RValue* args, int index) {
    return ToReal(args[index], index, "Number (WZGR)");
}

int32_t argument_detail::GetInt32(const RValue* args, int index) {
    return static_cast<int32_t>(ToInt64(args[index], index, "Number (WZGI32)"));
}

uint32_t argument_detail::GetUint32(const RValue* args, int index) {
    NumericArgument argument(args[index]);
    const RValue& value = *argument.value;
    bool isReal = RValue_GetKind(value) == VALUE_REAL || RValue_GetKind(value) == VALUE_BOOL;
    if (isReal && value.real < 0) return static_cast<uint32_t>(Real_ToInt32(value.real));
    return static_cast<uint32_t>(ToInt64(argument, index, "Number (WZGU32)"));
}

int64_t Arg_GetInt64(const RValue* args, int index) {
    if (args[index].kind == VALUE_REAL) return Real_ToInt64(args[index].real);
    return ToInt64({args[index], LooksNumeric, true}, index, "Number");
}

void* Arg_GetPtr(const RValue* args, int index) {
    const RValue& value = args[index];
    return RValue_GetKind(value) == VALUE_PTR ? value.pointer
                                              : Refuse<void*>(value, index, "Pointer", nullptr);
}

int64_t Arg_GetPtrOrInt(const RValue* args, int index) {
    const RValue& value = args[index];
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
        return Real_ToInt64(value.real);
    case VALUE_INT32:
        return value.int32;
    case VALUE_PTR:
    case VALUE_INT64:
        return value.int64;
    default:
        return Refuse<int64_t>(value, index, "Number or Pointer", -1);
    }
}

const char* Arg_GetString(const RValue* args, int index) {
    const RValue& value = args[index];
    switch (RValue_GetKind(value)) {
    case VALUE_STRING:
        return RValue_GetText(value);
    case VALUE_REAL:
    case VALUE_BOOL:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_OBJECT: {
        std::string text;
        RValue_AppendAsText(text, value);
        return static_cast<char*>(memcpy(ArgScratch_Alloc(text.size() + 1), text.c_str(), text.size() + 1));
    }
    default:
        return Refuse(value, index, "String (WZGS)", "");
    }
}

// --- the scratch area ---

bool argument_detail::ScratchInUse = false;

namespace {

// Blocks that never move. After a reset they are filled again.
class ScratchArea {
  public:
    void* Alloc(size_t size) {
        size = (size + 15) & ~size_t(15);
        while (current < blocks.size() && blocks[current].size - used < size) {
            ++current;
            used = 0;
        }
        if (current == blocks.size()) AddBlock(size);
        char* place = blocks[current].bytes.get() + used;
        used += size;
        return place;
    }

    RValue& AllocValue() {
        values.push_back(new (Alloc(sizeof(RValue))) RValue(RValue::Unset()));
        return *values.back();
    }

    void Reset() {
        for (; values.size() > kept.values; values.pop_back())
            RValue_Free(*values.back());
        current = kept.block;
        used = kept.used;
    }

    ArgScratchScope::Mark End() const { return {current, used, values.size()}; }

    ArgScratchScope::Mark kept; // a reset leaves what lies before it

  private:
    struct Block {
        std::unique_ptr<char[]> bytes;
        size_t size;
    };

    void AddBlock(size_t needed) {
        size_t size = std::max(needed, blocks.empty() ? FIRST_BLOCK : blocks.back().size * 3 / 2);
        blocks.push_back({std::make_unique_for_overwrite<char[]>(size), size});
    }

    static constexpr size_t FIRST_BLOCK = 4096;
    std::vector<Block> blocks;
    std::vector<RValue*> values;
    size_t current = 0;
    size_t used = 0; // of the current block
};

ScratchArea Scratch;

} // namespace

void* ArgScratch_Alloc(size_t size) {
    argument_detail::ScratchInUse = true;
    return Scratch.Alloc(size);
}

RValue& ArgScratch_AllocValue() {
    argument_detail::ScratchInUse = true;
    return Scratch.AllocValue();
}

void argument_detail::ResetScratch() {
    ScratchInUse = false;
    Scratch.Reset();
}

void ArgScratchScope::Protect() {
    keptBefore = std::exchange(Scratch.kept, Scratch.End());
    argument_detail::ScratchInUse = false;
}

void ArgScratchScope::Unprotect() {
    Scratch.kept = keptBefore;
    argument_detail::ScratchInUse = true;
}

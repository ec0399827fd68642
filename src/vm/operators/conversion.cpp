#include <cstdio>

#include "script/errors.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"
#include "value/text/text_parsing.h"
#include "vm/instructions.h"
#include "vm/operators/operators.h"

namespace {

// What the source counts as once a variable has been looked into: an item of one of the plain types.
struct Source {
    int type;
    const RValue* item;
};

Source SourceOfVariable(const RValue& item, int targetType) {
    switch (RValue_GetKind(item)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return {VMTYPE_DOUBLE, &item};
    case VALUE_STRING:
        return {VMTYPE_STRING, &item};
    case VALUE_INT32:
        return {VMTYPE_INT32, &item};
    case VALUE_INT64:
    case VALUE_PTR:
    case VALUE_OBJECT:
        return {VMTYPE_INT64, &item};
    case VALUE_UNDEFINED:
    case VALUE_NULL:
        if (targetType == VMTYPE_BOOL) return {VMTYPE_BOOL, &item};
        VM_Error("DoConv :1: illegal undefined/null use");
    case VALUE_ARRAY:
        VM_Error("DoConv :1: illegal array use");
    case VALUE_UNSET:
        VM_Error("DoConv :1: Could not find variable");
    default:
        VM_Error("DoConv :1: Malformed variable");
    }
}

// The payload of a pointer or struct is its address.
int64_t WholeOf(const Source& source) {
    const uint32_t kind = RValue_GetKind(*source.item);
    return kind == VALUE_PTR || kind == VALUE_OBJECT ? source.item->int64 : VM_ItemInt64(*source.item);
}

double ToReal(const Source& source) {
    const char* text = RValue_GetText(*source.item);
    switch (source.type) {
    case VMTYPE_STRING: {
        double number;
        if (!Str_TryParseReal(text, number)) Error_Raise("unable to convert string \"%s\" to float", text);
        return number;
    }
    case VMTYPE_INT64:
        return static_cast<double>(WholeOf(source));
    case VMTYPE_BOOL:
        return VM_ItemInt32(*source.item) != 0;
    default:
        return VM_ItemReal(*source.item);
    }
}

int64_t ToInt64(const Source& source) {
    const char* text = RValue_GetText(*source.item);
    switch (source.type) {
    case VMTYPE_STRING: {
        int64_t number;
        if (!Str_TryParseInt64(text, number)) Error_Raise("unable to convert string \"%s\" to int64", text);
        return number;
    }
    case VMTYPE_BOOL:
        return VM_ItemInt32(*source.item) != 0;
    default:
        return WholeOf(source);
    }
}

// As an array index, a struct's address would be a very high one.
int32_t IdOfInstance(const RValue& value) {
    if (!value.object || value.object->objectKind != OBJECT_INSTANCE)
        VM_Error("DoConv :1: illegal struct use");
    ScopedValue id;
    JS_ToNumber(id, value);
    return VM_ItemInt32(id);
}

int32_t ToInt32(const Source& source) {
    if (RValue_GetKind(*source.item) == VALUE_OBJECT) return IdOfInstance(*source.item);
    const bool isReal = source.type == VMTYPE_DOUBLE || source.type == VMTYPE_FLOAT;
    return isReal ? Real_ToInt32(VM_ItemReal(*source.item)) : static_cast<int32_t>(ToInt64(source));
}

bool ToBool(const Source& source) {
    switch (source.type) {
    case VMTYPE_DOUBLE:
    case VMTYPE_FLOAT:
        return VM_ItemReal(*source.item) > 0.5;
    case VMTYPE_INT32:
    case VMTYPE_INT64:
        return WholeOf(source) > 0;
    case VMTYPE_STRING: {
        bool failed = false;
        return Str_ToBool(RValue_GetText(*source.item), true, failed);
    }
    default:
        return VM_ItemInt32(*source.item) != 0;
    }
}

RValue ToText(const Source& source) {
    if (source.type == VMTYPE_STRING) {
        RValue shared;
        return RValue_CopyConstruct(shared, *source.item);
    }
    if (source.type == VMTYPE_BOOL) return RValue::String(VM_ItemInt32(*source.item) ? "true" : "false");
    char text[64];
    if (source.type == VMTYPE_INT32 || source.type == VMTYPE_INT64)
        snprintf(text, sizeof(text), "%lld", static_cast<long long>(WholeOf(source)));
    else
        snprintf(text, sizeof(text), "%g", VM_ItemReal(*source.item));
    return RValue::String(text);
}

// Integers of 32 bits become reals on their way into a variable, those of 64 bits stay what they are.
RValue ToVariable(const Source& source) {
    switch (source.type) {
    case VMTYPE_INT64:
        return RValue::Int64(WholeOf(source));
    case VMTYPE_BOOL:
        return RValue::Bool(VM_ItemInt32(*source.item) != 0);
    case VMTYPE_STRING:
        return ToText(source);
    default:
        return RValue::Real(VM_ItemReal(*source.item));
    }
}

RValue ConvertByType(int sourceType, int targetType, const RValue& item) {
    if (sourceType > VMTYPE_STRING || targetType > VMTYPE_STRING) VM_Error("DoConv :: Execution Error");
    const Source source =
        sourceType == VMTYPE_VARIABLE ? SourceOfVariable(item, targetType) : Source{sourceType, &item};
    switch (targetType) {
    case VMTYPE_DOUBLE:
        return RValue::Real(ToReal(source));
    case VMTYPE_FLOAT:
        return RValue::Real(static_cast<float>(ToReal(source)));
    case VMTYPE_INT32:
        return RValue::Int32(ToInt32(source));
    case VMTYPE_INT64:
        return RValue::Int64(ToInt64(source));
    case VMTYPE_BOOL:
        return RValue::Bool(ToBool(source));
    case VMTYPE_STRING:
        return ToText(source);
    default:
        return ToVariable(source);
    }
}

} // namespace

RValue VM_Convert(uint32_t word, const RValue& source) {
    const VMInstruction instruction{word};
    const int mode = instruction.Mode(), type = instruction.FirstType();
    if ((mode & 3) == 0) return ConvertByType(type, instruction.SecondType(), source);
    const RValue operand = VM_ScriptOperand(type, source);
    if (operand.kind == VALUE_UNSET) Exception_ThrowReferenceError("could not find lhs variable on conv");
    if (mode & 1) return RValue::Bool(JS_ToBoolean(operand));
    ScopedValue number;
    if (JS_ToNumber(number, operand) == JS_FAILED) Error_Raise("DoConv - could not convert expr to a number");
    return RValue::Real(VM_ItemReal(number));
}

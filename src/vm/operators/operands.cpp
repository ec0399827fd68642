#include <cmath>

#include "script/errors.h"
#include "value/conversions.h"
#include "value/text/text_parsing.h"
#include "vm/instructions.h"
#include "vm/operators/operators.h"

double VM_ItemReal(const RValue& item) {
    switch (RValue_GetKind(item)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return item.real;
    case VALUE_INT32:
        return item.int32;
    case VALUE_INT64:
        return static_cast<double>(item.int64);
    default:
        return 0;
    }
}

int64_t VM_ItemInt64(const RValue& item) {
    switch (RValue_GetKind(item)) {
    case VALUE_INT32:
        return item.int32;
    case VALUE_INT64:
        return item.int64;
    default:
        return Real_ToInt64(VM_ItemReal(item));
    }
}

const char* VMOperand::Text() const {
    const char* text = string ? string->Text() : nullptr;
    return text ? text : "";
}

namespace {

VMOperand Parsed(const VMOperatorStyle& style, const RValue& item, const char* mark) {
    const char* text = RValue_GetText(item);
    double number;
    if (!Str_TryParseReal(text, number)) {
        Error_Raise("unable to convert string \"%s\" to float", text);
        VM_Error("%s %sExecution Engine - Cannot operate on string type", style.name, mark);
    }
    return {.type = VMOperand::REAL, .real = number};
}

[[noreturn]] void ReportUnusable(const VMOperatorStyle& style, const RValue& item, bool isRight) {
    const uint32_t kind = RValue_GetKind(item);
    const char* fault = style.bareFaults ? "Variable is malformed" : "Malformed variable";
    if (kind == VALUE_PTR) fault = "illegal pointer use";
    if (kind == VALUE_UNDEFINED) fault = "undefined value";
    if (kind == VALUE_ARRAY && (isRight || !style.bareFaults)) fault = "illegal array use";
    if (style.bareFaults) VM_Error("%s", fault);
    VM_Error("%s %s%s", style.name, isRight ? style.rightFault : style.leftFault, fault);
}

VMOperand ResolveVariable(const VMOperatorStyle& style, const RValue& item, bool isRight) {
    switch (RValue_GetKind(item)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return {.type = VMOperand::REAL, .real = item.real};
    case VALUE_INT32:
        return {.type = VMOperand::INT32, .whole = item.int32};
    case VALUE_INT64:
        return {.type = VMOperand::INT64, .whole = item.int64};
    case VALUE_STRING:
        if (style.parsesStrings) return Parsed(style, item, isRight ? style.rightString : ":: ");
        return {.type = VMOperand::STRING, .string = item.string};
    default:
        ReportUnusable(style, item, isRight);
    }
}

} // namespace

VMOperand VM_ResolveOperand(const VMOperatorStyle& style, int type, const RValue& item, bool isRight) {
    switch (type) {
    case VMTYPE_DOUBLE:
        return {.type = VMOperand::REAL, .real = VM_ItemReal(item)};
    case VMTYPE_INT32:
        return {.type = VMOperand::INT32, .whole = VM_ItemInt32(item)};
    case VMTYPE_INT64:
        return {.type = VMOperand::INT64, .whole = VM_ItemInt64(item)};
    case VMTYPE_BOOL:
        return {.type = VMOperand::BOOL, .whole = VM_ItemInt32(item)};
    case VMTYPE_STRING:
        if (style.parsesStrings) return Parsed(style, item, ":: ");
        return {.type = VMOperand::STRING,
                .string = RValue_GetKind(item) == VALUE_STRING ? item.string : nullptr};
    case VMTYPE_VARIABLE:
        return ResolveVariable(style, item, isRight);
    default:
        return {.type = VMOperand::OTHER};
    }
}

RValue VM_ScriptOperand(int type, const RValue& item) {
    switch (type) {
    case VMTYPE_DOUBLE:
    case VMTYPE_FLOAT:
    case VMTYPE_INT32:
    case VMTYPE_INT64:
        return RValue::Real(VM_ItemReal(item));
    case VMTYPE_BOOL: {
        RValue truth = RValue::Bool(false);
        truth.real = VM_ItemReal(item);
        return truth;
    }
    case VMTYPE_VARIABLE:
    case VMTYPE_STRING:
        return item;
    case VMTYPE_UNDEFINED:
        return RValue::Undefined();
    default:
        return RValue::Unset();
    }
}

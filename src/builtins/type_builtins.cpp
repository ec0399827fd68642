// What kind a value has, and conversions between kinds.
#include <algorithm>
#include <cmath>
#include <string_view>

#include "builtins/builtin_tables.h"
#include "script/errors.h"
#include "script/scripts.h"
#include "script/variables.h"
#include "value/arguments.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"

namespace {

// --- tests. They answer a real: game code adds them up -----------------------------------------------------

template<bool (*Test)(const RValue& value)>
void Is(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Test(args[0]));
}

template<ValueKind Kind> bool OfKind(const RValue& value) { return value.kind == Kind; }

bool IsStruct(const RValue& value) {
    return value.kind == VALUE_OBJECT && value.object && value.object->objectKind != OBJECT_INSTANCE;
}
bool IsMethod(const RValue& value) { return value.kind == VALUE_OBJECT && JS_IsCallable(value); }

bool IsMatrix(const RValue& value) {
    if (RValue_GetKind(value) == VALUE_VEC44) return true;
    if (RValue_GetKind(value) != VALUE_ARRAY || !value.array || value.array->length != 16) return false;
    return std::all_of(value.array->items, value.array->items + 16, RValue_IsNumber);
}

// 0 for what is no number, without an error.
double ReadQuietly(const RValue& value) {
    const ErrorSuppression suppression;
    const bool pendingBefore = ErrorPending;
    const double number = Arg_GetReal(&value, 0);
    ErrorPending = pendingBefore;
    return number;
}
bool IsNaN(const RValue& value) { return std::isnan(ReadQuietly(value)); }
bool IsInfinity(const RValue& value) { return std::isinf(ReadQuietly(value)); }

// --- names -------------------------------------------------------------------------------------------------

void TypeOf(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (RValue_GetKind(args[0]) == VALUE_UNSET)
        Error_Raise("typeof : argument is unset");
    else
        RValue_SetString(result, RValue_KindName(args[0]));
}

// The name of the constructor, for structs that have one.
const char* StructName(const WZObjectBase* object) {
    if (!object->className) return object == GlobalObject ? "global" : "<unknown>";
    const char* name = Script_BareName(object->className);
    return std::string_view(name).starts_with("___struct___") ? "struct" : name;
}

const char* ClassOf(const WZObjectBase* object) {
    switch (object->objectKind) {
    case OBJECT_STRUCT:
        return StructName(object);
    case OBJECT_INSTANCE:
        return "instance";
    case OBJECT_GETTER_SETTER:
        return "accessor";
    case OBJECT_METHOD:
        return "function";
    case OBJECT_WEAK_REF:
        return "weakref";
    default:
        return nullptr;
    }
}

void InstanceOf(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1) {
        Error_Raise("too many arguments to instanceof");
        return;
    }
    if (RValue_GetKind(args[0]) != VALUE_OBJECT || !args[0].object) return;
    if (const char* name = ClassOf(args[0].object)) RValue_SetString(result, name);
}

// --- conversions -------------------------------------------------------------------------------------------

void ToReal(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(RValue_GetReal(args[0]));
}
void ToBool(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Bool(RValue_ToBool(args[0]));
}
void ToInt64(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Int64(RValue_ToInt64(args[0]));
}
void ToPointer(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Ptr(reinterpret_cast<void*>(RValue_ToPtr(args[0])));
}

constexpr BuiltinRow TABLE[] = {
    {"is_real", Is<OfKind<VALUE_REAL>>, 1},
    {"is_string", Is<OfKind<VALUE_STRING>>, 1},
    {"is_array", Is<OfKind<VALUE_ARRAY>>, 1},
    {"is_ptr", Is<OfKind<VALUE_PTR>>, 1},
    {"is_vec3", Is<OfKind<VALUE_VEC3>>, 1},
    {"is_undefined", Is<OfKind<VALUE_UNDEFINED>>, 1},
    {"is_int32", Is<OfKind<VALUE_INT32>>, 1},
    {"is_vec4", Is<OfKind<VALUE_VEC4>>, 1},
    {"is_int64", Is<OfKind<VALUE_INT64>>, 1},
    {"is_bool", Is<OfKind<VALUE_BOOL>>, 1},
    {"is_numeric", Is<RValue_IsNumeric>, 1},
    {"is_struct", Is<IsStruct>, 1},
    {"is_method", Is<IsMethod>, 1},
    {"is_matrix", Is<IsMatrix>, 1},
    {"is_nan", Is<IsNaN>, 1},
    {"is_infinity", Is<IsInfinity>, 1},
    {"typeof", TypeOf, 1},
    {"instanceof", InstanceOf, 1},
    {"real", ToReal, 1},
    {"bool", ToBool, 1},
    {"int64", ToInt64, 1},
    {"ptr", ToPointer, 1},
};

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "is_real", "v">,    QUICK<TABLE, "is_string", "v">,
    QUICK<TABLE, "is_array", "v">,   QUICK<TABLE, "is_undefined", "v", Quick_Always, QuickStep::IS_UNDEFINED>,
    QUICK<TABLE, "is_bool", "v">,    QUICK<TABLE, "is_int32", "v">,
    QUICK<TABLE, "is_int64", "v">,   QUICK<TABLE, "is_ptr", "v">,
    QUICK<TABLE, "is_numeric", "v">, QUICK<TABLE, "is_struct", "v">,
    QUICK<TABLE, "is_method", "v">,  QUICK<TABLE, "real", "n">,
    QUICK<TABLE, "int64", "r">,      QUICK<TABLE, "bool", "r">,
};

} // namespace

BuiltinTable Type_Builtins() { return TABLE; }
QuickFormTable Type_QuickForms() { return QUICK_FORMS; }

// Calls of built-in functions by name, as cases of a table: {"string_copy", {"abc", 2, 1}, "'b'"}. Answers
// and errors are compared as texts, which tell the kinds of values apart. Works wherever functions are
// registered: in a PlayedGame, a Program, or the fixture of builtins/library_calls.h.
#pragma once

#include <cstdio>
#include <initializer_list>
#include <string>
#include <type_traits>
#include <vector>

#include <gtest/gtest.h>

#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/variables.h"
#include "value/objects/script_object.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

// A value that can be written as a plain number, text or truth value.
class Value : public RValue {
  public:
    template<class Number>
    requires std::is_arithmetic_v<Number> Value(Number number)
        : RValue(std::is_same_v<Number, bool>      ? RValue::Bool(number)
                 : std::is_same_v<Number, int64_t> ? RValue::Int64(static_cast<int64_t>(number))
                                                   : RValue::Real(static_cast<double>(number))) {}
    Value(const char* text) : RValue(RValue::String(text)) {}
    Value(const RValue& value) { RValue_CopyConstruct(*this, value); }
    Value(const Value& value) : Value(static_cast<const RValue&>(value)) {}
    Value& operator=(const Value& value) {
        RValue_Assign(*this, value);
        return *this;
    }
    ~Value() { RValue_Free(*this); }
};
inline const RValue UNDEFINED = RValue::Undefined();

inline Value ArrayOf(const std::vector<Value>& elements) {
    Value list(RValue::Array(RefDynamicArrayOfRValue_Create()));
    list.array->refCount = 1; // the one above was shared with the copy
    for (const Value& element : elements)
        list.array->Push(element);
    return list;
}

inline std::string Show(const RValue& value) {
    char number[40];
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
        std::snprintf(number, sizeof number, "%.10g", value.real);
        return number;
    case VALUE_STRING:
        return "'" + std::string(RValue_GetText(value)) + "'";
    case VALUE_BOOL:
        return value.real ? "true" : "false";
    case VALUE_INT64:
        return std::to_string(value.int64) + "L";
    case VALUE_ARRAY: {
        std::string text;
        for (int i = 0; i < value.array->length; ++i)
            text += (i ? " " : "") + Show(value.array->items[i]);
        return "[" + text + "]";
    }
    default:
        return RValue_KindName(value);
    }
}

// Undefined after an error, whose message goes to `error`.
inline Value CallFunction(const char* name, const std::vector<Value>& arguments, std::string& error,
                          WZObjectBase* self = GlobalObject) {
    int id = -1;
    EXPECT_TRUE(Code_Function_Find(name, id)) << name;
    std::vector<RValue*> pointers;
    for (const Value& argument : arguments)
        pointers.push_back(const_cast<Value*>(&argument));
    ScopedValue result;
    try {
        Function_CallBuiltin(Object_AsCaller(self), Object_AsCaller(self), result,
                             static_cast<int>(pointers.size()), id, pointers.data());
    } catch (const WZZVLException& exception) {
        error = exception.what();
        return UNDEFINED;
    }
    return result;
}
inline Value Call(const char* name, const std::vector<Value>& arguments = {}) {
    std::string error;
    Value result = CallFunction(name, arguments, error);
    EXPECT_EQ(error, "") << name;
    return result;
}

struct Case {
    const char* function;
    std::vector<Value> arguments;
    std::string answer; // an error reads "error: ..."
};

inline void Check(const std::vector<Case>& cases) {
    for (const Case& one : cases) {
        std::string error, arguments;
        const Value result = CallFunction(one.function, one.arguments, error);
        for (const Value& argument : one.arguments)
            arguments += (arguments.empty() ? "" : ", ") + Show(argument);
        EXPECT_EQ(error.empty() ? Show(result) : "error: " + error, one.answer)
            << one.function << "(" << arguments << ")";
    }
}

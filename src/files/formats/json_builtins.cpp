// How game code turns maps, and structs and arrays, into JSON and back.
#include <cstdio>

#include "files/builtin_tables.h"
#include "files/formats/json.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

void AnswerText(RValue& result, const std::string& text) {
    if (RefString_CanHold(static_cast<int64_t>(text.size())))
        result = RValue::String(RefString_Create(text.data(), static_cast<int>(text.size())));
}

const char* TextOf(const RValue& string) { return string.string ? string.string->Text() : nullptr; }

void Encode(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    std::string text;
    Json_MapToText(Arg_GetInt32(args, 0), text);
    AnswerText(result, text);
}

void Decode(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    if (RValue_GetKind(args[0]) != VALUE_STRING) {
        char digits[400]; // the largest real has 309 of them before its point
        std::snprintf(digits, sizeof digits, "%.2f", Arg_GetReal(args, 0));
        result.real = Json_Decode(digits);
    } else if (const char* text = TextOf(args[0])) {
        result.real = Json_Decode(text);
    }
}

void Stringify(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc < 1) return Error_Raise("json_stringify expects a parameter");
    AnswerText(result, Json_FromValue(args[0]));
}

void Parse(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (RValue_GetKind(args[0]) != VALUE_STRING) return Error_Raise("json_parse : expects a string argument");
    const char* text = TextOf(args[0]);
    // The text "null" is one, too: games catch it when a server has nothing to tell.
    if (text && !Json_TextToValue(text, result)) Error_Raise("JSON parse error");
}

constexpr BuiltinRow TABLE[] = {
    {"json_encode", Encode, 1},
    {"json_decode", Decode, 1},
    {"json_stringify", Stringify, 1},
    {"json_parse", Parse, 1},
};

} // namespace

BuiltinTable Json_Builtins() { return TABLE; }

// The built-in variables of keyboard and mouse.
#include "core/text/text_encodings.h"
#include "input/builtin_tables.h"
#include "input/input_state.h"
#include "value/conversions.h"
#include "value/ref_string.h"

namespace {

using Self = CInstance*; // nobody here cares who asks

template<int (*Read)()> bool GetKey(Self, int, RValue& result) {
    result = RValue::Real(Read());
    return true;
}
template<void (*Write)(int key)> bool SetKey(Self, int, const RValue& value) {
    Write(VariableValue_Round(value));
    return true;
}

template<int (*Read)(int device)> bool GetButton(Self, int, RValue& result) {
    result = RValue::Real(Read(0));
    return true;
}
template<void (*Write)(int button, int device)> bool SetButton(Self, int, const RValue& value) {
    Write(VariableValue_Round(value), 0);
    return true;
}

bool GetLastChar(Self, int, RValue& result) {
    char text[5] = {}, *end = text;
    UTF8_Encode(end, static_cast<int32_t>(IO_GetLastChar()));
    result = RValue::String(text);
    return true;
}
// The empty text counts too: it is how games mark a character as dealt with.
bool SetLastChar(Self, int, const RValue& value) {
    if (RValue_GetKind(value) != VALUE_STRING) return true;
    const char* text = RValue_GetText(value);
    IO_SetLastChar(*text ? static_cast<char32_t>(UTF8_Decode(text)) : 0);
    return true;
}

bool GetKeyString(Self, int, RValue& result) {
    result = RValue::String(IO_GetKeyString().c_str());
    return true;
}
bool SetKeyString(Self, int, const RValue& value) {
    IO_SetKeyString(RValue_GetText(value));
    return true;
}

constexpr BuiltinVariableRow ROWS[] = {
    {"keyboard_key", GetKey<IO_GetKey>, SetKey<IO_SetKey>},
    {"keyboard_lastkey", GetKey<IO_GetLastKey>, SetKey<IO_SetLastKey>},
    {"keyboard_lastchar", GetLastChar, SetLastChar},
    {"keyboard_string", GetKeyString, SetKeyString},
    {"mouse_button", GetButton<IO_GetMouseButton>, SetButton<IO_SetMouseButton>},
    {"mouse_lastbutton", GetButton<IO_GetMouseLastButton>, SetButton<IO_SetMouseLastButton>},
};

} // namespace

BuiltinVariableTable Input_Variables() { return ROWS; }

// The keyboard as game code sees it.
#include "host/desktop/events.h"
#include "input/builtin_tables.h"
#include "input/input_state.h"
#include "input/io_state.h"
#include "value/arguments.h"

namespace {

// --- questions ---

// In place of a key, games can ask for none and for any.
constexpr int NO_KEY = 0, ANY_KEY = 1;

using KeySet = std::bitset<INPUT_KEYS>;

template<KeySet SwitchStates<INPUT_KEYS>::*States>
void CheckKey(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const KeySet& keys = FrameInput.keyboard.keys.*States;
    const int32_t key = Arg_GetInt32(args, 0);
    if (key == NO_KEY)
        result = RValue::Real(keys.none());
    else if (key == ANY_KEY)
        result = RValue::Real(keys.any());
    else
        result = RValue::Real(Input_IsKey(key) && keys[key]);
}

// The numbers below 8 are those of the mouse buttons, and no key has the last one.
bool IsAnyKey(KeySet held) { return (held.reset(INPUT_KEYS - 1) >> 8).any(); }

void keyboard_check_direct(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int32_t key = Arg_GetInt32(args, 0);
    result = RValue::Real(key == ANY_KEY ? IsAnyKey(Host_KeysDownNow()) : Host_IsKeyDownNow(key));
}

// --- forgetting ---

void keyboard_clear(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t key = Arg_GetInt32(args, 0);
    Runner_ProcessMessages();
    IO_ClearKey(key);
}
void io_clear(RValue&, CInstance*, CInstance*, int, RValue*) {
    Runner_ProcessMessages();
    IO_Clear();
}

// --- the key map ---

void keyboard_set_map(RValue&, CInstance*, CInstance*, int, RValue* args) {
    IO_SetKeyMap(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1));
}
void keyboard_get_map(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(IO_GetKeyMap(Arg_GetInt32(args, 0)));
}
void keyboard_unset_map(RValue&, CInstance*, CInstance*, int, RValue*) { IO_ResetKeyMap(); }

// --- pressing keys in the player's place ---

void keyboard_get_numlock(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(Host_IsNumLockOn());
}
void keyboard_set_numlock(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (Arg_GetBool(args, 0) == Host_IsNumLockOn()) return;
    Host_SendKey(KEY_NUM_LOCK, true);
    Host_SendKey(KEY_NUM_LOCK, false);
}
template<bool Down> void SendKey(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Host_SendKey(Arg_GetInt32(args, 0), Down);
}

constexpr BuiltinRow ROWS[] = {
    {"keyboard_check", CheckKey<&SwitchStates<INPUT_KEYS>::down>, 1},
    {"keyboard_check_pressed", CheckKey<&SwitchStates<INPUT_KEYS>::pressed>, 1},
    {"keyboard_check_released", CheckKey<&SwitchStates<INPUT_KEYS>::released>, 1},
    {"keyboard_check_direct", keyboard_check_direct, 1},
    {"keyboard_clear", keyboard_clear, 1},
    {"io_clear", io_clear, 0},
    {"keyboard_set_map", keyboard_set_map, 2},
    {"keyboard_get_map", keyboard_get_map, 1},
    {"keyboard_unset_map", keyboard_unset_map, 0},
    {"keyboard_get_numlock", keyboard_get_numlock, 0},
    {"keyboard_set_numlock", keyboard_set_numlock, 1},
    {"keyboard_key_press", SendKey<true>, 1},
    {"keyboard_key_release", SendKey<false>, 1},
    {"keyboard_virtual_show", Input_ForOtherMachines, 4},
    {"keyboard_virtual_hide", Input_ForOtherMachines, 0},
    {"keyboard_virtual_status", Input_ForOtherMachines, 0},
    {"keyboard_virtual_height", Input_ForOtherMachines, 0},
};

} // namespace

BuiltinTable Keyboard_Builtins() { return ROWS; }

#include "input/input_state.h"
#include "object/object_world.h"

namespace {

class InputVariables : public ObjectWorld {
  protected:
    InputVariables() {
        IO_Init();
        IO_Update();
    }
};

// Each row reads right after it was written, and again in the next frame.
TEST_F(InputVariables, TakeOnlyWhatCanBe) {
    IO_OnKeyDown('B', false);
    IO_OnChar('b');
    IO_OnButtonDown(3, 0, 0);
    IO_Update();
    const struct {
        const char* name;
        double value, now, nextFrame;
    } numbers[] = {
        {"keyboard_key", 300, 'B', 'B'},  {"keyboard_key", -1, 'B', 'B'}, {"keyboard_key", 65, 65, 'B'},
        {"mouse_button", 0, 3, 3},        {"mouse_button", 1.6, 2, 3},    {"mouse_lastbutton", 6, 3, 3},
        {"keyboard_lastkey", 70, 70, 70},
    };
    for (const auto& [name, value, now, nextFrame] : numbers) {
        Set(nullptr, name, RValue::Real(value));
        EXPECT_EQ(Get(nullptr, name).real, now) << name << " = " << value;
        IO_Update();
        EXPECT_EQ(Get(nullptr, name).real, nextFrame) << name << " after " << value;
    }

    const struct {
        const char* name;
        ScopedValue value;
        const char* expected;
    } texts[] = {
        {"keyboard_lastchar", ScopedValue::Owning(RValue::Real(5)), "b"},
        {"keyboard_lastchar", ScopedValue(""), ""},
        {"keyboard_lastchar", ScopedValue("xyz"), "x"},
        {"keyboard_lastchar", ScopedValue("é"), "é"},
        {"keyboard_string", ScopedValue("né"), "né"},
        {"keyboard_string", ScopedValue::Owning(RValue::Real(5)), ""},
    };
    for (const auto& [name, value, expected] : texts) {
        Set(nullptr, name, value);
        IO_Update();
        EXPECT_STREQ(RValue_GetText(Get(nullptr, name)), expected) << name;
    }
}

} // namespace

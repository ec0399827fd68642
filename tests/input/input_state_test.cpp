#include "input/input_state.h"

#include "input/builtin_tables.h"
#include "support/call_builtin.h"

namespace {

class Input : public testing::Test {
  protected:
    Input() {
        IO_Init();
        IO_Update();
    }
    ~Input() override { IO_Init(); }

    static void Press(int key) { IO_OnKeyDown(key, false); }
    static void Repeat(int key) { IO_OnKeyDown(key, true); }
    static void Release(int key) { IO_OnKeyUp(key); }
    static void Type(std::u32string_view text) {
        for (char32_t character : text)
            IO_OnChar(character);
    }

    // What the next frame sees of a key or a button: some of "pressed down released".
    static std::string Words(bool pressed, bool down, bool released) {
        std::string words =
            std::string(pressed ? "pressed " : "") + (down ? "down " : "") + (released ? "released " : "");
        if (!words.empty()) words.pop_back();
        return words;
    }
    static std::string FrameKey(int key) {
        IO_Update();
        return Words(IO_KeyPressed(key), IO_KeyDown(key), IO_KeyReleased(key));
    }
    static std::string FrameButton(int button, int device = 0) {
        IO_Update();
        return Words(IO_ButtonPressed(button, device), IO_ButtonDown(button, device),
                     IO_ButtonReleased(button, device));
    }

    static double Keyboard(const char* function, double argument) {
        return CallBuiltin(Keyboard_Builtins(), function, Real(argument)).real;
    }
    static double Mouse(const char* function, double argument) {
        return CallBuiltin(Mouse_Builtins(), function, Real(argument)).real;
    }
};

TEST_F(Input, EdgesOfKeysLastForOneFrame) {
    Press('A');
    EXPECT_EQ(FrameKey('A'), "pressed down");
    Repeat('A');
    EXPECT_EQ(FrameKey('A'), "down");
    Release('A');
    EXPECT_EQ(FrameKey('A'), "released");
    EXPECT_EQ(FrameKey('A'), "");
    Press('A');
    Release('A');
    EXPECT_EQ(FrameKey('A'), "pressed released") << "within one frame";
    for (int key : {-1, 256, 1 << 30}) {
        Press(key);
        Release(key);
        EXPECT_EQ(FrameKey(key), "");
    }
}

TEST_F(Input, EdgesOfButtonsLastForOneFrame) {
    IO_OnButtonDown(2, 30, 40);
    EXPECT_EQ(FrameButton(2), "pressed down");
    EXPECT_EQ(FrameButton(2), "down");
    EXPECT_EQ(Mouse("device_mouse_raw_y", 0), 40);
    EXPECT_EQ(Mouse("device_mouse_raw_y", 10), 0);
    IO_OnButtonUp(2, 30, 40);
    EXPECT_EQ(FrameButton(2), "released");
    IO_OnButtonDown(2, 30, 40);
    IO_OnButtonUp(2, 30, 40);
    EXPECT_EQ(FrameButton(2), "released") << "a click within one frame";
    IO_OnWheelUp();
    IO_Update();
    EXPECT_TRUE(IO_WheelUp(0) && !IO_WheelDown(0) && !IO_WheelUp(-1));
    IO_Update();
    EXPECT_FALSE(IO_WheelUp(0));
    for (int button : {0, 6}) {
        IO_OnButtonDown(button, 0, 0);
        EXPECT_EQ(FrameButton(button), "");
    }
    EXPECT_EQ(FrameButton(1, 10), "");
}

TEST_F(Input, WhatHappenedBeforeTheFirstFrameIsForgotten) {
    IO_Init();
    Press('A');
    IO_OnMouseMove(5, 6);
    EXPECT_EQ(FrameKey('A'), "");
    EXPECT_EQ(Mouse("device_mouse_raw_x", 0), 5);
}

TEST_F(Input, TheKeyHeldIsTheLatestThatIsStillDown) {
    const auto key = [] {
        IO_Update();
        return IO_GetKey();
    };
    Press('A');
    Press('B');
    EXPECT_EQ(key(), 'B');
    Release('B');
    EXPECT_EQ(key(), 'A');
    Release('A');
    EXPECT_EQ(key(), 0);
    EXPECT_EQ(IO_GetLastKey(), 'B');
    Press('A');
    Press('B');
    Release('A');
    Release('B');
    EXPECT_EQ(key(), 0);
}

TEST_F(Input, TypedTextGrowsAndStartsAgain) {
    const auto typed = [] {
        IO_Update();
        return IO_GetKeyString();
    };
    Type(U"\b");
    EXPECT_EQ(typed(), "");
    Type(U"aä€😀\r\x1");
    EXPECT_EQ(typed(), "aä€😀");
    EXPECT_EQ(IO_GetLastChar(), 1u);
    Type(U"\b\b");
    EXPECT_EQ(typed(), "aä");

    Type(std::u32string(1023 - 3, U'x') + U"y");
    EXPECT_EQ(typed().size(), 1023u + 1) << "the ä takes two bytes";
    Type(U"z");
    EXPECT_EQ(typed(), "yz");

    IO_SetKeyString(std::string(2000, 'x').c_str());
    EXPECT_EQ(typed().size(), 1024u);
    Type(U"z");
    EXPECT_EQ(typed(), "xz");
    IO_ClearKeyboard();
    EXPECT_EQ(typed(), "xz");
    IO_Clear();
    EXPECT_EQ(typed(), "");
}

TEST_F(Input, GameCodeAsksForNoneAnyAndEachKey) {
    EXPECT_EQ(Keyboard("keyboard_check", 0), 1);
    EXPECT_EQ(Keyboard("keyboard_check", 1), 0);
    Press(2); // below the keys that have events
    IO_Update();
    const struct {
        const char* function;
        double key, answer;
    } cases[] = {{"keyboard_check", 0, 0},          {"keyboard_check", 1, 1},
                 {"keyboard_check", 2, 1},          {"keyboard_check", 3, 0},
                 {"keyboard_check", -1, 0},         {"keyboard_check", 256, 0},
                 {"keyboard_check_pressed", 1, 1},  {"keyboard_check_pressed", 2, 1},
                 {"keyboard_check_released", 0, 1}, {"keyboard_check_released", 2, 0}};
    for (const auto& [function, key, answer] : cases)
        EXPECT_EQ(Keyboard(function, key), answer) << function << " " << key;
    IO_Update();
    EXPECT_EQ(Keyboard("keyboard_check_pressed", 1), 0);
}

TEST_F(Input, GameCodeAsksForNoneAnyAndEachButton) {
    EXPECT_EQ(Mouse("mouse_check_button", 0), 1);
    IO_OnButtonDown(5, 0, 0);
    IO_Update();
    const std::pair<double, double> cases[] = {{-1, 1}, {0, 0}, {1, 0}, {5, 1}, {6, 0}, {-2, 0}};
    for (const auto& [button, answer] : cases) {
        EXPECT_EQ(Mouse("mouse_check_button", button), answer) << button;
        for (const char* function : {"device_mouse_check_button", "Wuzu_MouseCheckButton"})
            EXPECT_EQ(CallBuiltin(Mouse_Builtins(), function, Real(0), Real(button)).real, answer) << button;
    }
    EXPECT_EQ(CallBuiltin(Mouse_Builtins(), "device_mouse_check_button", Real(1), Real(-1)).real, 0);
}

TEST_F(Input, ClearedKeysStayUpUntilTheyAreToldOfAgain) {
    Press('A');
    Press('B');
    IO_OnButtonDown(1, 0, 0);
    IO_Update();
    IO_ClearKey('A');
    IO_ClearButton(1, 0);
    EXPECT_FALSE(IO_KeyDown('A') || IO_ButtonDown(1, 0));
    EXPECT_EQ(FrameKey('A'), "");
    EXPECT_EQ(FrameButton(1), "");
    EXPECT_EQ(FrameKey('B'), "down");
    Repeat('A');
    EXPECT_EQ(FrameKey('A'), "down");
}

TEST_F(Input, MappedKeysAreSeenAsOthers) {
    const auto map = [](int key, int seenAs) {
        CallBuiltin(Keyboard_Builtins(), "keyboard_set_map", Real(key), Real(seenAs));
    };
    map('W', 38);
    map('Q', -1);
    map(300, 65);
    Press('W');
    Press('Q');
    EXPECT_EQ(FrameKey(38), "pressed down");
    EXPECT_FALSE(IO_KeyDown('W'));
    EXPECT_EQ(Keyboard("keyboard_get_map", 'W'), 38);
    EXPECT_EQ(Keyboard("keyboard_get_map", 300), 300);
    CallBuiltin(Keyboard_Builtins(), "keyboard_unset_map");
    EXPECT_EQ(Keyboard("keyboard_get_map", 'W'), 'W');
}

} // namespace

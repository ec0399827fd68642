// Pads of the window library's own making, from the plug to what game code reads.
#include <SDL.h>
#include <gmock/gmock.h>

#include "graphics/device/device.h"
#include "input/gamepads/gamepad_mappings.h"
#include "input/gamepads/gamepad_slots.h"
#include "input/gamepads/virtual_pad.h"
#include "runner/window/main_window.h"
#include "support/async_notes.h"
#include "support/function_cases.h"

namespace {

constexpr int FACE_1 = 32769, LEFT_TRIGGER = 32775, PAD_UP = 32781, LEFT_X = 32785, LEFT_Y = 32786;

packer::GameBuilder GameThatNotesPads() {
    packer::GameBuilder game;
    game.objects = {{.name = "obj", .events = {{"Other 75", NoteAsyncValues({"event_type", "pad_index"})}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    return game;
}

class Gamepads : public testing::Test {
  protected:
    void SetUp() override {
        if (SDL_NumJoysticks() > 0) GTEST_SKIP() << "a real pad takes the slots that the test expects";
        game.FrameNotes(); // of the sound system
    }
    PlayedGame game{GameThatNotesPads()};
};

TEST_F(Gamepads, AKnownPadIsFoundReadShakenAndLost) {
    Check({{"gamepad_is_supported", {}, "1"},
           {"gamepad_get_device_count", {}, "12"},
           {"gamepad_button_count", {0}, "0"}});
    {
        VirtualPad pad(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 6, 15, 0);
        EXPECT_EQ(game.FrameNotes(2), "gamepad discovered 0");
        SDL_JoystickSetVirtualButton(pad, SDL_CONTROLLER_BUTTON_A, 1);
        SDL_JoystickSetVirtualAxis(pad, SDL_CONTROLLER_AXIS_LEFTX, 20480);
        SDL_JoystickSetVirtualAxis(pad, SDL_CONTROLLER_AXIS_LEFTY, -16384);
        SDL_JoystickSetVirtualAxis(pad, SDL_CONTROLLER_AXIS_TRIGGERLEFT, 32767);
        Call("gamepad_set_vibration", {0, 2, 0.5});
        game.Frames(1);
        EXPECT_EQ(pad.motors, std::pair(65535, 32767));
        Check({{"gamepad_get_description", {0}, "'XInput STANDARD GAMEPAD'"},
               {"gamepad_get_guid", {0}, "'none'"},
               {"gamepad_get_mapping", {0}, "'no mapping'"},
               {"gamepad_button_count", {0}, "16"},
               {"gamepad_button_check_pressed", {0, FACE_1}, "1"},
               {"gamepad_button_check", {0, 12}, "1"},
               {"gamepad_button_value", {0, LEFT_TRIGGER}, "0.99609375"},
               {"gamepad_axis_value", {0, LEFT_Y}, "-0.5"},
               {"gamepad_axis_value", {0, 1}, "0.5"},
               {"gamepad_axis_value", {0, 40}, "0"},
               {"gamepad_button_value", {0, 0x1000}, "0.625"},
               {"gamepad_button_value", {0, 0x3000}, "0"},
               {"gamepad_axis_value", {0, 0x1000 + 12}, "1"},
               {"gamepad_set_axis_deadzone", {0, 1.5}, "error: Axis dead zone is outside the accepted range"},
               {"gamepad_set_axis_deadzone", {0, 0.25}, "0"},
               {"gamepad_axis_value", {0, LEFT_X}, "0.5"},
               {"gamepad_get_guid", {12}, "'device index out of range'"}});
        SDL_JoystickSetVirtualButton(pad, SDL_CONTROLLER_BUTTON_A, 0);
        game.Frames(1);
        Check({{"gamepad_button_check_released", {0, FACE_1}, "1"},
               {"gamepad_button_check", {0, FACE_1}, "0"}});
        Call("game_restart");
        EXPECT_EQ(game.FrameNotes(1), "");
        EXPECT_EQ(game.FrameNotes(2), "gamepad discovered 0");
    }
    EXPECT_EQ(game.FrameNotes(2), "gamepad lost 0");
    Check({{"gamepad_is_connected", {0}, "0"}, {"gamepad_axis_value", {0, LEFT_X}, "0"}});
}

TEST_F(Gamepads, OtherPadsAreRawOrMappedAndHandTheirSlotOn) {
    auto first = std::make_unique<VirtualPad>(SDL_JOYSTICK_TYPE_FLIGHT_STICK, 3, 4, 1, 0x0001);
    Call("gamepad_add_hardware_mapping_from_string",
         {"34127856000000000000504944564944,Mine,a:b2,lefttrigger:a2,leftx:a1,dpup:h0.1,b:b-1,x:b9"});
    VirtualPad mapped(SDL_JOYSTICK_TYPE_FLIGHT_STICK, 3, 4, 1);
    for (SDL_Joystick* pad : {static_cast<SDL_Joystick*>(*first), static_cast<SDL_Joystick*>(mapped)}) {
        SDL_JoystickSetVirtualButton(pad, 2, 1);
        SDL_JoystickSetVirtualButton(pad, 3, 1);
        SDL_JoystickSetVirtualAxis(pad, 1, -32768);
        SDL_JoystickSetVirtualHat(pad, 0, SDL_HAT_RIGHTUP);
    }
    EXPECT_EQ(game.FrameNotes(2), "gamepad discovered 4 gamepad discovered 5");
    Check({{"gamepad_get_description", {4}, "'Test stick'"},
           {"gamepad_get_guid", {4}, "'34120100000000000000504944564944'"},
           {"gamepad_button_count", {4}, "4"},
           {"gamepad_button_check", {4, FACE_1}, "0"},
           {"gamepad_axis_value", {4, LEFT_Y}, "-1"},
           {"gamepad_hat_value", {4, 0}, "3"},
           {"gamepad_get_description", {5}, "'Mine'"},
           {"gamepad_button_count", {5}, "20"},
           {"gamepad_axis_count", {5}, "6"},
           {"gamepad_hat_count", {5}, "0"},
           {"gamepad_button_check", {5, FACE_1}, "1"},
           {"gamepad_button_check", {5, PAD_UP}, "1"},
           {"gamepad_button_check", {5, 19}, "1"},
           {"gamepad_button_value", {5, LEFT_TRIGGER}, "0.5"},
           {"gamepad_axis_value", {5, LEFT_X}, "-1"}});
    first.reset();
    VirtualPad next(SDL_JOYSTICK_TYPE_FLIGHT_STICK, 2, 2, 0, 0x0002);
    EXPECT_EQ(game.FrameNotes(2), "gamepad lost 4 gamepad discovered 4");
}

TEST_F(Gamepads, AFifthKnownPadTakesTheHostsMapping) {
    std::vector<std::unique_ptr<VirtualPad>> pads;
    while (pads.size() < 5)
        pads.push_back(std::make_unique<VirtualPad>(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 6, 15, 0));
    SDL_JoystickSetVirtualButton(*pads[4], SDL_CONTROLLER_BUTTON_DPAD_UP, 1);
    game.Frames(1);
    Check({{"gamepad_button_check", {4, PAD_UP}, "1"}, {"gamepad_button_check", {3, PAD_UP}, "0"}});
}

// The lower button of this pad is its first one, and has a B on it.
TEST_F(Gamepads, ButtonsGoByTheirPlaceNotByTheirLabel) {
    const SDL_JoystickGUID switchPro = SDL_JoystickGetGUIDFromString("030000007e0500000920000011810000");
    char* mapping = SDL_GameControllerMappingForGUID(switchPro);
    ASSERT_TRUE(mapping);
    EXPECT_THAT(mapping, testing::HasSubstr(",a:b0,b:b1,"));
    SDL_free(mapping);
}

TEST_F(Gamepads, TheListOfMappingsIsFilledAnewForEveryGame) {
    const std::string builtIn = GamepadMapping_ListAsText();
    EXPECT_EQ(GamepadMapping_ParseList("# a,b,c\r\n\r\nbroken,\nAB,One,a:b1\nab,Two,platform:Linux,"), 2);
    EXPECT_EQ(GamepadMapping_Find("ab")->name, "One");
    GamepadMapping_LoadAll();
    EXPECT_EQ(GamepadMapping_ListAsText(), builtIn);
}

TEST(GamepadMappings, AreWrittenBackInTheirOwnOrder) {
    const std::pair<const char*, const char*> cases[] = {
        {"g,n,", "g,n,platform:Windows,"},
        {"g,n,B:b1,a:b0,a:b3,platform:mac os x", "g,n,platform:Mac OS X,a:b3,b:b1,"},
        {"g,n,lefttrigger:+a2,lefty:a1~,platform:iOS", "g,n,platform:Windows,lefttrigger:a2,lefty:a1,"},
        {"g,n,dpup:h0.1,dpdown:h0,dpleft:h,x:-,y:z1,what:b1",
         "g,n,platform:Windows,dpup:h0.1,dpdown:h0.0,dpleft:h0.0,"},
        {"g,n,a:b1,stop,b:b2", "g,n,platform:Windows,a:b1,"},
    };
    for (const auto& [line, written] : cases)
        EXPECT_EQ(GamepadMapping_Parse(line)->ToText(), written);
    EXPECT_EQ(GamepadMapping_Parse("g,n"), nullptr);
}

} // namespace

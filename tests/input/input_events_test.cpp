#include "input/input_events.h"

#include <SDL.h>

#include "host/os/process.h"
#include "input/input_state.h"
#include "motion/motion_world.h"

namespace {

class InputEvents : public ObjectWorld {
  protected:
    InputEvents() {
        IO_Init();
        IO_Update();
    }
    ~InputEvents() override { LayersEnabled = false; }

    // The events of one stage of the next frame, as "id:type.number".
    std::string Frame(void (*stage)()) {
        TakeLog();
        IO_Update();
        stage();
        EndStage();
        return TakeLog();
    }
};

TEST_F(InputEvents, KeysComeInAscendingOrderAndTheAnyKeyLast) {
    const int object = NewObject(), other = NewObject();
    for (int key : {0, 1, 7, 37, 38, 200}) {
        Log(object, EVENT_KEYBOARD, key);
        Log(object, EVENT_KEY_PRESS, key);
        Log(object, EVENT_KEY_RELEASE, key);
    }
    Log(other, EVENT_KEYBOARD, 38);
    Create(object);
    Create(other);
    EXPECT_EQ(Frame(HandleKeyboard), "1:5.0 1:9.0 1:10.0");
    IO_OnKeyDown(38, false);
    IO_OnKeyDown(37, false);
    EXPECT_EQ(Frame(HandleKeyboard), "1:5.37 1:9.37 1:5.38 2:5.38 1:9.38 1:5.1 1:9.1 1:10.0");
    IO_OnKeyUp(37);
    EXPECT_EQ(Frame(HandleKeyboard), "1:10.37 1:5.38 2:5.38 1:5.1 1:9.0 1:10.1");
    IO_OnKeyUp(38);
    Frame(HandleKeyboard);
    for (int key : {7, 200}) { // no events of their own; only the second one counts as any key
        IO_OnKeyDown(key, false);
        EXPECT_EQ(Frame(HandleKeyboard), key == 7 ? "1:5.0 1:9.0 1:10.0" : "1:5.1 1:9.1 1:10.0") << key;
    }
}

TEST_F(InputEvents, WhoIsMadeByAnEventWaitsForTheNext) {
    const int object = NewObject();
    On(object, EVENT_KEY_PRESS, 32, [&](CInstance* self) {
        Note(self);
        Create(object);
    });
    Create(object);
    IO_OnKeyDown(32, false);
    EXPECT_EQ(Frame(HandleKeyboard), "1:9.32");
    IO_OnKeyUp(32);
    IO_OnKeyDown(32, false);
    EXPECT_EQ(Frame(HandleKeyboard), "1:9.32 2:9.32");
}

// The mover is a square of 16 pixels in the upper left corner, instance 1; another one lies at (100, 0).
class MouseEvents : public MotionWorld {
  protected:
    MouseEvents() {
        Room_SetCurrent(nullptr); // the mouse is where it is in the window
        CurrentInstances = &room;
        IO_Init();
        IO_Update();
        for (int event = 0; event <= 61; ++event)
            Log(square, EVENT_MOUSE, event);
        Put(square, 100, 0);
    }
    ~MouseEvents() override { LayersEnabled = false; }

    std::string Frame() {
        IO_Update();
        HandleMouse();
        EndStage();
        return TakeLog();
    }
};

TEST_F(MouseEvents, TellOfButtonsUnderTheMouseAndToAll) {
    IO_OnMouseMove(50, 50);
    Frame(); // both learn that the mouse is elsewhere
    EXPECT_EQ(Frame(), "");
    IO_OnWheelDown();
    EXPECT_EQ(Frame(), "1:6.61 2:6.61");
    IO_OnMouseMove(15, 15);
    EXPECT_EQ(Frame(), "1:6.3 1:6.10");
    EXPECT_EQ(Frame(), "1:6.3");

    const std::string held = "1:6.1 1:6.51 2:6.51", pressed = "1:6.5 1:6.12 2:6.12 1:6.54 2:6.54";
    for (bool layers : {false, true}) {
        LayersEnabled = layers;
        IO_OnButtonDown(2, 15, 15);
        EXPECT_EQ(Frame(), layers ? pressed + " " + held : held + " " + pressed);
        EXPECT_EQ(Frame(), held);
        IO_OnButtonUp(2, 15, 15);
        EXPECT_EQ(Frame(), "1:6.3 1:6.8 1:6.13 2:6.13 1:6.57 2:6.57");
    }
    IO_OnButtonDown(4, 15, 15); // has no events
    EXPECT_EQ(Frame(), "1:6.3");
    IO_OnMouseMove(105, 5);
    EXPECT_EQ(Frame(), "2:6.3 2:6.10 1:6.11");
}

TEST_F(MouseEvents, TellWhatIsNewWhereTheMouseIs) {
    const int leaver = NewObject();
    Object_Get(leaver)->spriteIndex = 0;
    Log(leaver, EVENT_MOUSE, 11);
    IO_OnMouseMove(5, 5);
    EXPECT_EQ(Frame(), "1:6.3 1:6.10 2:6.11");
    Put(leaver, 0, 0);
    Put(leaver, 200, 0);
    EXPECT_EQ(Frame(), "1:6.3 4:6.11");
    mover->SetPosition(30, 0); // the mouse stays, what is under it leaves
    EXPECT_EQ(Frame(), "1:6.11");
}

TEST_F(InputEvents, TwoJoysticksPlay) {
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    Host_Start(0, nullptr, "test");
    const int object = NewObject();
    Create(object);
    HandleJoystick();
    EXPECT_FALSE(SDL_WasInit(SDL_INIT_JOYSTICK)) << "nobody wants to know";

    for (int event = 16; event <= 43; ++event)
        Log(object, EVENT_MOUSE, event);
    ASSERT_EQ(SDL_InitSubSystem(SDL_INIT_JOYSTICK), 0);
    SDL_Joystick* players[2] = {};
    for (SDL_Joystick*& player : players) {
        const int index = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 2, 10, 0);
        ASSERT_GE(index, 0) << SDL_GetError();
        player = SDL_JoystickOpen(index);
    }
    EXPECT_EQ(Frame(HandleJoystick), "");
    SDL_JoystickSetVirtualAxis(players[0], 0, -32768);
    SDL_JoystickSetVirtualAxis(players[0], 1, 32767);
    SDL_JoystickSetVirtualButton(players[0], 0, 1);
    SDL_JoystickSetVirtualButton(players[0], 7, 1);
    SDL_JoystickSetVirtualButton(players[0], 8, 1); // has no event
    SDL_JoystickSetVirtualAxis(players[1], 0, 32767);
    SDL_JoystickSetVirtualButton(players[1], 1, 1);
    SDL_JoystickUpdate();
    EXPECT_EQ(Frame(HandleJoystick), "1:6.16 1:6.19 1:6.21 1:6.28 1:6.32 1:6.37");
    JoystickEventsOff = true;
    EXPECT_EQ(Frame(HandleJoystick), "");
    JoystickEventsOff = false;

    SDL_JoystickDetachVirtual(0); // the second one takes its place
    Joystick_Detect();
    EXPECT_EQ(Frame(HandleJoystick), "1:6.17 1:6.22");
    Host_Stop();
}

} // namespace

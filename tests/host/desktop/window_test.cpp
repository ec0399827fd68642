// A real window on a real display, with a player at its keyboard and mouse.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "graphics/device/device.h"
#include "graphics/window/window_services.h"
#include "host/desktop/clipboard.h"
#include "host/desktop/dialogs.h"
#include "host/desktop/event_intake.h"
#include "host/desktop/events.h"
#include "host/desktop/window_native.h"
#include "host/os/clock.h"
#include "host/os/files.h"
#include "host/os/libraries.h"
#include "host/os/process.h"
#include "host/test_display.h"
#include "input/input_state.h"
#include "runner/window/main_window.h"
#include "support/fake_clock.h"

#include <SDL_syswm.h> // last: it brings along macros with everyday names
#include <X11/Xatom.h>

using testing::ElementsAre;
using Lines = std::vector<std::string>;

namespace {

std::string Describe(const HostEvent& event) {
    const auto at = [&event] {
        return " at " + std::to_string(event.position.x) + "," + std::to_string(event.position.y);
    };
    const auto size = [&event] {
        return " " + std::to_string(event.size.width) + "x" + std::to_string(event.size.height);
    };
    const std::string key = std::to_string(event.key) + (event.side ? "/" + std::to_string(event.side) : "") +
                            (event.system ? " system" : "") + (event.repeat ? " repeat" : "");
    switch (event.kind) {
    case HostEventKind::quit:
        return "quit";
    case HostEventKind::close:
        return "close";
    case HostEventKind::size:
        return (event.sizing ? "sizing" : "size") + size();
    case HostEventKind::sizingEnd:
        return "sized" + size();
    case HostEventKind::activated:
        return "activated";
    case HostEventKind::deactivated:
        return event.otherProgram ? "deactivated by another program" : "deactivated";
    case HostEventKind::focusGained:
        return "focus";
    case HostEventKind::focusLost:
        return "no focus";
    case HostEventKind::keyDown:
        return "down " + key;
    case HostEventKind::keyUp:
        return "up " + key;
    case HostEventKind::character:
        return "character " + std::to_string(int(event.character));
    case HostEventKind::command:
        return event.command == HostCommand::closeWindow ? "close command" : "full screen command";
    case HostEventKind::mouseMove:
        return "move" + at();
    case HostEventKind::buttonDown:
        return "press " + std::to_string(event.button) + at();
    case HostEventKind::buttonUp:
        return "release " + std::to_string(event.button) + at();
    case HostEventKind::wheel:
        return "wheel " + std::to_string(event.wheel);
    case HostEventKind::devicesChange:
        return "devices";
    }
    return "?";
}

class RealWindow : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        display = std::make_unique<TestDisplay>();
        setenv("SDL_VIDEODRIVER", "x11", 1);
        char name[] = "test", word[] = "two words";
        char* arguments[] = {name, word};
        Host_Start(2, arguments, "TestClass");
        window = Host_CreateWindow({"Caption", {100, 50}, {320, 240}, {.resizable = true}});
        ASSERT_TRUE(window);
        Host_ShowWindow(window);
        EXPECT_THAT(Events(2), ElementsAre("activated", "focus"));
    }
    static void TearDownTestSuite() {
        Host_DestroyWindow(window);
        Host_Stop();
        unsetenv("SDL_VIDEODRIVER");
        display.reset();
    }

    // What arrives: at least so many events, unless they never come, and all that follow close behind.
    static Lines Events(size_t expected) {
        Lines lines;
        const int64_t start = Host_Microseconds();
        for (int64_t quietSince = start;
             Host_Microseconds() - quietSince < 50'000 ||
             (lines.size() < expected && Host_Microseconds() - start < 60'000'000);) {
            for (HostEvent event; Host_PollEvent(event); quietSince = Host_Microseconds())
                if (std::string line = Describe(event); // a position may be told twice
                    event.kind != HostEventKind::mouseMove || lines.empty() || line != lines.back())
                    lines.push_back(line);
            Host_Sleep(1000);
        }
        return lines;
    }

    // What the window is to the display, and a function of the library that speaks with it.
    static std::pair<Display*, Window> Native() {
        SDL_SysWMinfo native;
        SDL_VERSION(&native.version);
        EXPECT_TRUE(SDL_GetWindowWMInfo(window, &native));
        return {native.info.x11.display, native.info.x11.window};
    }
    template<class Function> static Function* X11(const char* name) {
        static HostLibrary library;
        std::string problem;
        if (!library.Find("XFlush")) library.Open("libX11.so.6", problem);
        void* found = library.Find(name);
        if (!found) throw std::runtime_error(name + problem);
        return reinterpret_cast<Function*>(found);
    }

    static Lines Focus(Window on, size_t events = 2) {
        Display* connection = Native().first;
        X11<decltype(XSetInputFocus)>("XSetInputFocus")(connection, on, RevertToNone, CurrentTime);
        X11<decltype(XFlush)>("XFlush")(connection);
        return Events(events);
    }

    // The message that a window manager sends when the player closes a window.
    static void Close() {
        Host_Sleep(500'000); // or it would be a double click
        Events_Take();
        const auto [connection, nativeWindow] = Native();
        const auto atom = X11<decltype(XInternAtom)>("XInternAtom");
        XEvent message{};
        message.xclient.type = ClientMessage;
        message.xclient.window = nativeWindow;
        message.xclient.message_type = atom(connection, "WM_PROTOCOLS", False);
        message.xclient.format = 32;
        message.xclient.data.l[0] = long(atom(connection, "WM_DELETE_WINDOW", False));
        X11<decltype(XSendEvent)>("XSendEvent")(connection, nativeWindow, False, 0, &message);
        X11<decltype(XFlush)>("XFlush")(connection);
    }

    struct Dialog {
        bool inSight = false;
        bool owned = false; // it stays in front of the window, as it tells a window manager
        int width = 0;
    };
    // The window on top of all, once it is not ours. From any thread.
    static Dialog WaitForDialog() {
        const auto look = X11<decltype(XGetWindowAttributes)>("XGetWindowAttributes");
        Display* connection = X11<decltype(XOpenDisplay)>("XOpenDisplay")(nullptr);
        XWindowAttributes place{};
        Window top = None, owner = None;
        for (int tries = 0; tries < 3000 && (top == None || top == Native().second); ++tries) {
            Host_Sleep(10'000);
            Window root, parent, *windows = nullptr;
            unsigned count = 0;
            X11<decltype(XQueryTree)>("XQueryTree")(connection, DefaultRootWindow(connection), &root, &parent,
                                                    &windows, &count);
            do
                top = count > 0 ? windows[--count] : None;
            while (top != None && look(connection, top, &place) && place.map_state != IsViewable);
            X11<decltype(XFree)>("XFree")(windows);
        }
        EXPECT_NE(top, Native().second) << "no dialog has appeared";
        X11<decltype(XGetTransientForHint)>("XGetTransientForHint")(connection, top, &owner);
        X11<decltype(XCloseDisplay)>("XCloseDisplay")(connection);
        return {place.x >= 0 && place.y >= 0 && place.x + place.width <= 1024 &&
                    place.y + place.height <= 768,
                owner == Native().second, place.width};
    }

    // By which docks and task bars know it.
    static std::string Class(HostWindow* of) {
        SDL_SysWMinfo native;
        SDL_VERSION(&native.version);
        EXPECT_TRUE(SDL_GetWindowWMInfo(of, &native));
        Atom type;
        int format;
        unsigned long size = 0, rest;
        unsigned char* text = nullptr;
        X11<decltype(XGetWindowProperty)>("XGetWindowProperty")(
            native.info.x11.display, native.info.x11.window, XA_WM_CLASS, 0, 100, False, XA_STRING, &type,
            &format, &size, &rest, &text);
        const std::string found(reinterpret_cast<char*>(text), size);
        X11<decltype(XFree)>("XFree")(text);
        return found;
    }

    // Message boxes use those of the display.
    static bool HasFonts() {
        int count = 0;
        char** names = X11<decltype(XListFonts)>("XListFonts")(
            Native().first, "-*-*-medium-r-normal--*-120-*-*-*-*-*-*", 1, &count);
        X11<decltype(XFreeFontNames)>("XFreeFontNames")(names);
        return count > 0;
    }

    // As far as programs can tell.
    struct WindowManager {
        Display* connection = Native().first;
        Window windows[2] = {Native().second, DefaultRootWindow(connection)};
        Atom mark = X11<decltype(XInternAtom)>("XInternAtom")(connection, "_NET_SUPPORTING_WM_CHECK", False);
        WindowManager() {
            for (const Window window : windows)
                X11<decltype(XChangeProperty)>("XChangeProperty")(
                    connection, window, mark, XA_WINDOW, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(windows), 1);
        }
        ~WindowManager() {
            for (const Window window : windows)
                X11<decltype(XDeleteProperty)>("XDeleteProperty")(connection, window, mark);
            X11<decltype(XFlush)>("XFlush")(connection);
        }
    };

    // Stands in for the desktop's dialog program: a script, with a folder to leave notes in.
    struct DialogProgram {
        std::string folder, path = std::getenv("PATH");
        explicit DialogProgram(const std::string& script) {
            char place[] = "/tmp/host-dialogs-XXXXXX";
            folder = mkdtemp(place);
            std::ofstream(folder + "/zenity") << "#!/bin/sh\nFOLDER=" << folder << "\n" << script;
            std::filesystem::permissions(folder + "/zenity", std::filesystem::perms::owner_all);
            setenv("PATH", (folder + ":" + path).c_str(), 1);
        }
        ~DialogProgram() {
            setenv("PATH", path.c_str(), 1);
            std::filesystem::remove_all(folder);
        }
        std::string Read(const std::string& note) const {
            std::ifstream file(folder + "/" + note);
            return std::string(std::istreambuf_iterator<char>(file), {});
        }
    };

    struct GameDrawing {
        SDL_GLContext context = SDL_GL_CreateContext(window);
        ~GameDrawing() { SDL_GL_DeleteContext(context); }
    };

    static inline std::unique_ptr<TestDisplay> display;
    static inline HostWindow* window = nullptr;
};

} // namespace

TEST_F(RealWindow, DocksNameEachGameByItsFirstCaption) {
    const std::pair<const char*, std::string> cases[] = {
        {"Zo\u00eb 2", "Zo\xEB 2"},
        {"\u6771\u4eac", "TestClass"}, // docks could not read it
        {"", "TestClass"},
    };
    for (const auto& [caption, name] : cases) {
        HostWindow* game = Host_CreateWindow({caption, {0, 0}, {64, 64}, {}});
        Host_SetWindowCaption(game, "Level 1");
        // Docks show the second one. Newer libraries begin with the name of the program's file.
        const bool isProgram = WindowLibrary_IsLayer() && name == "TestClass";
        EXPECT_EQ(Class(game), (isProgram ? "test_host" : name) + '\0' + name + '\0');
        Host_DestroyWindow(game);
    }
}

TEST_F(RealWindow, KeysAndMouseArriveInOrderWithTheNumbersThatGamesKnow) {
    const struct {
        const char* actions; // numbers are places on the keyboard
        Lines events;
    } cases[] = {
        {"keydown Up keydown Down keyup Up keyup Down", {"down 38", "down 40", "up 38", "up 40"}},
        {"keydown z keyup z", {"down 90", "character 122", "up 90"}},
        {"keydown Shift_L keydown z keyup z keyup Shift_L",
         {"down 16/160", "down 90", "character 90", "up 90", "up 16/160"}},
        {"keydown 105 keydown a keyup a keyup 105", // the right Ctrl
         {"down 17/163", "down 65", "character 1", "up 65", "up 17/163"}},
        {"keydown Alt_L keydown x keyup x keydown Return keyup Return keydown 70 keyup 70 keyup Alt_L", // F4
         {"down 18/164 system", "down 88 system", "up 88 system", "down 13 system", "full screen command",
          "up 13 system", "close command", "up 115 system", "up 18/164"}},
        {"keydown BackSpace keyup BackSpace keydown Return keyup Return",
         {"down 8", "character 8", "up 8", "down 13", "character 13", "up 13"}},
        // The 8 of the keypad, without and with Num Lock, and held while Num Lock changes.
        {"keydown 80 keyup 80", {"down 38", "up 38"}},
        {"keydown Num_Lock keyup Num_Lock", {"down 144", "up 144"}},
        {"keydown 80", {"down 104", "character 56"}},
        {"keydown Num_Lock keyup Num_Lock keyup 80", {"down 144", "up 144", "up 104"}},
        {"mousemove 150 100 mousedown 1 mousemove 90 40 mouseup 1", // which then leaves by the nearest edge
         {"move at 50,50", "press 1 at 50,50", "move at -10,-10", "release 1 at -10,-10", "move at 0,0"}},
        {"mousemove 150 100", {"move at 50,50"}},
        {"click 3 click 2 click 8 click 9",
         {"press 2 at 50,50", "release 2 at 50,50", "press 3 at 50,50", "release 3 at 50,50",
          "press 4 at 50,50", "release 4 at 50,50", "press 5 at 50,50", "release 5 at 50,50"}},
        {"click 4 click 5 click 6", {"wheel 1", "wheel -1"}},
    };
    Display* connection = Native().first;
    X11<decltype(XAutoRepeatOff)>("XAutoRepeatOff")(connection); // some are held for as long as it takes
    for (const auto& [actions, events] : cases) {
        display->Play(actions);
        EXPECT_EQ(Events(events.size()), events) << actions;
    }
    X11<decltype(XAutoRepeatOn)>("XAutoRepeatOn")(connection);
}

TEST_F(RealWindow, KeysForMarksHaveNumbersOfTheirOwnInEveryLayout) {
    constexpr SDL_Scancode PLACES[] = {SDL_SCANCODE_GRAVE,
                                       SDL_SCANCODE_MINUS,
                                       SDL_SCANCODE_EQUALS,
                                       SDL_SCANCODE_LEFTBRACKET,
                                       SDL_SCANCODE_RIGHTBRACKET,
                                       SDL_SCANCODE_SEMICOLON,
                                       SDL_SCANCODE_APOSTROPHE,
                                       SDL_SCANCODE_BACKSLASH,
                                       SDL_SCANCODE_COMMA,
                                       SDL_SCANCODE_PERIOD,
                                       SDL_SCANCODE_SLASH,
                                       SDL_SCANCODE_W,
                                       SDL_SCANCODE_I};
    const struct {
        const char* layout;
        std::vector<int> keys;
    } cases[] = {
        {"no", {192, 187, 220, 219, 221, 186, 191, 222, 188, 190, 189, 'W', 'I'}},
        {"de", {192, 191, 221, 219, 187, 186, 222, 220, 188, 190, 189, 'W', 'I'}},
        {"tr", {192, 187, 189, 219, 221, 186, 'I', 188, 220, 191, 190, 'W', 'I'}}, // with and without a dot
        {"il", {186, 189, 187, 221, 219, 186, 188, 220, 188, 190, 190, 'W', 'I'}},
        {"us", {192, 189, 187, 219, 221, 186, 222, 220, 188, 190, 191, 'W', 'I'}},
    };
    for (const auto& [layout, keys] : cases) {
        // Newer libraries take one without Latin letters for the American one.
        if (WindowLibrary_IsLayer() && layout == std::string("il")) continue;
        ASSERT_EQ(std::system((std::string("setxkbmap ") + layout).c_str()), 0);
        std::vector<int> found;
        for (int tries = 0; found != keys && tries < 600; ++tries) { // it takes a moment to get here
            Events(0);
            found.clear();
            for (const SDL_Scancode place : PLACES)
                found.push_back(Host_KeyFromScancode(place));
        }
        EXPECT_EQ(found, keys) << layout;
        for (const int key : keys)
            EXPECT_EQ(Host_KeyFromScancode(Host_ScancodeFromKey(key)), key) << layout;
    }
}

TEST_F(RealWindow, TheStateOfTheKeysMovesWithTheEvents) {
    display->Play("keydown Left keydown Shift_R keyup Left");
    HostEvent event;
    const int64_t start = Host_Microseconds();
    while (!Host_PollEvent(event) && Host_Microseconds() - start < 60'000'000)
        Host_Sleep(1000);
    Host_Sleep(50'000);
    EXPECT_TRUE(Host_IsKeyDown(KEY_LEFT) && !Host_IsKeyDown(KEY_SHIFT)) << "as of the first event";
    EXPECT_TRUE(!Host_IsKeyDownNow(KEY_LEFT) && Host_IsKeyDownNow(KEY_SHIFT) &&
                Host_IsKeyDownNow(KEY_RIGHT_SHIFT));
    Events(2);
    EXPECT_TRUE(!Host_IsKeyDown(KEY_LEFT) && Host_IsKeyDown(KEY_SHIFT) && Host_IsKeyDown(KEY_RIGHT_SHIFT));
    display->Play("keyup Shift_R");
    Events(1);
    EXPECT_FALSE(Host_IsKeyDown(KEY_SHIFT) || Host_IsKeyDownNow(KEY_SHIFT) || Host_IsKeyDown(-1) ||
                 Host_IsKeyDown(256));

    // A key that is held tells so in all its further downs.
    display->Play("keydown Left sleep 0.8 keyup Left");
    const Lines held = Events(3);
    ASSERT_GE(held.size(), 3u);
    EXPECT_EQ(held[0] + ", " + held[1] + ", " + held.back(), "down 37, down 37 repeat, up 37");
}

TEST_F(RealWindow, KeysThatTheGameSendsComeBackThroughTheEvents) {
    Host_SendKey(KEY_SHIFT, true);
    Host_SendKey('A', true);
    Host_SendKey('A', true);
    EXPECT_FALSE(Host_IsKeyDown('A'));
    EXPECT_TRUE(Host_IsKeyDownNow('A'));
    Host_SendKey('A', false);
    Host_SendKey(KEY_SHIFT, false);
    Host_SendKey(300, true);
    EXPECT_THAT(Events(6), ElementsAre("down 16/160", "down 65", "character 65", "down 65 repeat",
                                       "character 65", "up 65", "up 16/160"));
    const bool numLock = Host_IsNumLockOn();
    for (int times = 0; times < 2; ++times) {
        Host_SendKey(KEY_NUM_LOCK, true);
        Host_SendKey(KEY_NUM_LOCK, false);
        EXPECT_EQ(Host_IsNumLockOn(), times == 0 ? !numLock : numLock);
    }
    Events(4);
}

TEST_F(RealWindow, SizesTellWhoChangedThem) {
    Host_SetWindowSize(window, {500, 350});
    EXPECT_THAT(Events(1), ElementsAre("size 500x350"));
    display->Play("search --class Caption windowsize 400 300"); // as a player does, at the window's edge
    EXPECT_THAT(Events(2), ElementsAre("sizing 400x300", "sized 400x300"));
    EXPECT_EQ(Host_GetWindowSize(window), (HostSize{400, 300}));

    EXPECT_EQ(Host_ScreenSize(), (HostSize{1024, 768}));
    ASSERT_EQ(Host_Outputs().size(), 1u);
    EXPECT_EQ(Host_Outputs()[0].right, 1024);
    Host_SetWindowPosition(window, {200, 100});
    EXPECT_EQ(Host_GetWindowPosition(window), (HostPoint{200, 100}));
    Host_SetMousePosition({250, 160});
    EXPECT_EQ(Events(1).back(), "move at 50,60");
    EXPECT_EQ(Host_GetMousePosition(), (HostPoint{250, 160}));
    // The window moves beneath the mouse, by itself and by the player's hand.
    Host_SetWindowPosition(window, {190, 90});
    EXPECT_THAT(Events(1), ElementsAre("move at 60,70"));
    display->Play("search --class Caption windowmove 180 80");
    EXPECT_THAT(Events(1), ElementsAre("move at 70,80"));
    display->Play("click 1");
    EXPECT_THAT(Events(2), ElementsAre("press 1 at 70,80", "release 1 at 70,80"));
    Host_SetWindowSize(window, {320, 240});
    Host_SetWindowPosition(window, {100, 50});
    Events(1);
}

// Who looks around by the mouse would begin turned away, and maps would scroll by themselves.
TEST_F(RealWindow, TheFirstStepKnowsWhereTheMouseIs) {
    const auto firstStep = [] {
        Events(0); // as while the game loads
        IO_Update();
        return std::pair(Window_MouseGetX(), Window_MouseGetY());
    };
    GameDisplay.window = window;
    GameDisplay.windowSize = {320, 240};
    display->Play("mousemove 150 90");
    IO_Init();
    EXPECT_EQ(firstStep(), std::pair(50, 40));
    display->Play("mousemove_relative -- 700 -70");
    IO_Init();
    EXPECT_EQ(firstStep(), std::pair(319, 0)) << "the mouse is elsewhere";

    IO_Init();
    Window_MouseSet(100, 60);
    Host_SetWindowPosition(window, {104, 72}); // a window manager has put its frame around the picture
    EXPECT_EQ(firstStep(), std::pair(100, 60));
    EXPECT_EQ(Host_GetMousePosition(), (HostPoint{204, 132}));

    IO_Init();
    Window_MouseSet(100, 60);
    Display_SetMouse(114, 92);
    EXPECT_EQ(firstStep(), std::pair(10, 20)) << "the last place counts";
    GameDisplay = {};
    Host_SetWindowPosition(window, {100, 50});
    Events(1);
}

// Nobody manages the windows of this display.
TEST_F(RealWindow, CoversTheScreenOfABareDisplayAndComesBack) {
    const auto [connection, nativeWindow] = Native();
    const auto nativeSize = [connection, nativeWindow] {
        Window root;
        int x, y;
        unsigned width, height, border, depth;
        X11<decltype(XGetGeometry)>("XGetGeometry")(connection, nativeWindow, &root, &x, &y, &width, &height,
                                                    &border, &depth);
        return HostSize{int(width), int(height)};
    };
    const HostWindowStyle windowed = Host_GetWindowStyle(window);
    const HostSize size = Host_GetWindowSize(window);
    Host_SetWindowStyle(window, {.fullScreen = true});
    EXPECT_EQ(Events(2).front(), "size 1024x768"); // and the mouse is elsewhere in it
    EXPECT_EQ(nativeSize(), (HostSize{1024, 768}));
    Host_SetWindowStyle(window, windowed);
    Host_SetWindowSize(window, size);
    Host_SetWindowPosition(window, {100, 50});
    Events(1);
    EXPECT_EQ(nativeSize(), size);
}

TEST_F(RealWindow, LosesTheFocusToAnotherProgramUnlessADialogOfOursIsOpen) {
    const Window nativeWindow = Native().second;
    {
        const OpenDialogMark dialog;
        EXPECT_THAT(Focus(None), ElementsAre("deactivated", "no focus"));
        EXPECT_THAT(Focus(nativeWindow), ElementsAre("activated", "focus"));
    }
    EXPECT_THAT(Focus(None), ElementsAre("deactivated by another program", "no focus"));
    display->Play("search --class Caption windowfocus mousemove 150 100 click 1"); // as one click does
    const Lines events = Events(5);
    EXPECT_THAT(events,
                testing::IsSupersetOf({"activated", "focus", "press 1 at 50,50", "release 1 at 50,50"}));
}

TEST_F(RealWindow, ClosingAsksAndQuittingComesLast) {
    Host_PostQuit();
    Close();
    display->Play("keydown Up keyup Up");
    Host_Sleep(50'000);
    EXPECT_THAT(Events(4), ElementsAre("close", "down 38", "up 38", "quit"));

    // What was under way for a window that is gone must not reach its successor.
    HostWindow* second = Host_CreateWindow({"Second", {500, 400}, {100, 100}, {}});
    ASSERT_TRUE(second);
    Host_ShowWindow(second);
    HostEvent event;
    Host_Sleep(50'000);
    EXPECT_TRUE(Host_PollEvent(event));
    Host_DestroyWindow(second);
    while (Host_PollEvent(event))
        EXPECT_NE(event.window, second);
    Host_RaiseWindow(window);
    Events(0);
}

TEST_F(RealWindow, ADoubleClickAsksOnceToClose) {
    for (int round = 0; round < 2; ++round) { // who asks again later means it
        Host_Sleep(500'000);
        Events_Take();
        SDL_Event click{};
        click.window.type = SDL_WINDOWEVENT;
        click.window.windowID = SDL_GetWindowID(window);
        click.window.event = SDL_WINDOWEVENT_CLOSE;
        SDL_PushEvent(&click);
        Events_Take();
        Host_Sleep(600'000); // the game saves something before it asks
        SDL_PushEvent(&click);
        EXPECT_THAT(Events(1), ElementsAre("close"));
    }
}

TEST_F(RealWindow, DialogsGoThroughTheDesktopsProgram) {
    const DialogProgram program("printf '[%s]' \"$@\" >$FOLDER/arguments\n"
                                "echo $WINDOWID on $GDK_BACKEND >$FOLDER/owner\n"
                                "case \"$*\" in *refused*) echo lost; exit 1;; *slow*) exec sleep 60;; esac\n"
                                "printf 'one\\ntwo\\n'\n");
    const auto arguments = [&program] { return program.Read("arguments"); };

    const GameDrawing drawing;
    unsetenv("GDK_BACKEND"); // the player's own would win
    HostAnswer answer =
        Host_Ask({HostQuestionKind::text, "--help", "your_name\\ $(touch x); \"", "'Ann'\n", {}, {}});
    EXPECT_TRUE(answer.accepted);
    EXPECT_EQ(answer.text, "one\ntwo");
    EXPECT_EQ(
        arguments(),
        "[--title=--help][--entry][--text=your__name\\\\ $(touch x); \"][--entry-text='Ann'\n][--modal]");
    EXPECT_EQ(program.Read("owner"), std::to_string(Native().second) + " on x11,*\n");
    answer = Host_Ask({HostQuestionKind::saveFile, "Save", "", "a.txt", "/games", {{"Text", "*.txt;*.md"}}});
    EXPECT_EQ(arguments(),
              "[--title=Save][--save][--confirm-overwrite][--file-selection][--filename=/games/a.txt]"
              "[--file-filter=Text | *.txt *.md][--modal]");
    answer = Host_Ask({HostQuestionKind::openFile, "", "", "", "", {}});
    EXPECT_EQ(arguments(), "[--title=][--file-selection][--filename=" + Host_CurrentFolder() + "/][--modal]");
    answer = Host_Ask({HostQuestionKind::yesNo, "", "refused", "", {}, {}});
    EXPECT_FALSE(answer.accepted);
    EXPECT_EQ(answer.text, "");
    for (const auto kind : {HostQuestionKind::message, HostQuestionKind::yesNo, HostQuestionKind::text})
        for (const char* piece :
             {"word ", "line\n"}) { // either fits the screen, or nobody reaches the buttons
            std::string text;
            for (int i = 0; i < 500; ++i)
                text += piece;
            Host_Ask({kind, "", text, "", {}, {}});
            std::istringstream shown(arguments());
            size_t lines = 0, widest = 0;
            for (std::string line; std::getline(shown, line); ++lines)
                widest = std::max(widest, line.size());
            EXPECT_THAT(lines, testing::AllOf(testing::Ge(5), testing::Le(30)));
            EXPECT_LE(widest, 200);
        }

    const int64_t start = Host_Microseconds();
    std::unique_ptr<HostDialog> slow = Host_OpenDialog({HostQuestionKind::message, "", "slow", "", {}, {}});
    EXPECT_FALSE(slow->Finished(answer));
    slow.reset(); // closes it
    // Nobody waits for an answer any more, until the events at the game's end.
    const auto ask = [] { return Host_Ask({HostQuestionKind::message, "", "slow", "", {}, {}}).accepted; };
    Host_PostQuit();
    EXPECT_FALSE(ask());
    EXPECT_THAT(Events(1), ElementsAre("quit"));
    Close();
    EXPECT_FALSE(ask());
    EXPECT_THAT(Events(1), ElementsAre("close"));
    Runner_TakeEvent({HostEventKind::close});
    EXPECT_FALSE(ask());
    Runner_BeginLastEvents();
    EXPECT_TRUE(Host_Ask({HostQuestionKind::message, "", "Goodbye", "", {}, {}}).accepted);
    EXPECT_LT(Host_Microseconds() - start, 60'000'000) << "waited for the slow one";

    setenv("PATH", "/nowhere", 1);
    EXPECT_FALSE(Host_Ask({HostQuestionKind::text, "Nobody", "can ask", "x", {}, {}}).accepted);
}

TEST_F(RealWindow, DialogsStayInFrontOfTheGame) {
    const GameDrawing drawing;
    const auto [connection, game] = Native();
    const Window root = DefaultRootWindow(connection);
    const auto set = [connection = connection](Window on, const char* name,
                                               std::vector<unsigned long> numbers) {
        const Atom property = X11<decltype(XInternAtom)>("XInternAtom")(connection, name, False);
        X11<decltype(XChangeProperty)>("XChangeProperty")(
            connection, on, property, XA_WINDOW, 32, PropModeReplace,
            reinterpret_cast<const unsigned char*>(numbers.data()), int(numbers.size()));
    };
    Display* manager = X11<decltype(XOpenDisplay)>("XOpenDisplay")(nullptr);
    X11<decltype(XSelectInput)>("XSelectInput")(manager, root, SubstructureNotifyMask);
    const auto isAsked = [manager] { // whether the game may have the keys beside it
        XEvent request;
        X11<decltype(XSync)>("XSync")(manager, False);
        return X11<decltype(XCheckTypedEvent)>("XCheckTypedEvent")(manager, ClientMessage, &request) == True;
    };
    EXPECT_FALSE(isAsked());
    const auto minimise = [connection = connection, game = game](bool minimised) {
        X11<decltype(XMapWindow)>(minimised ? "XUnmapWindow" : "XMapWindow")(connection, game);
        while (((SDL_GetWindowFlags(window) & SDL_WINDOW_MINIMIZED) != 0) != minimised)
            SDL_PumpEvents();
    };
    const struct {
        int seconds;    // until the program shows its dialog
        bool minimised; // the game, in the meantime
        Window owner, expected;
    } cases[] = {
        {3, false, None, game}, {3, false, root, root}, {60, false, None, None}, {60, true, None, game}};
    for (const auto& [seconds, minimised, owner, expected] : cases) {
        const DialogProgram program("echo $$ >$FOLDER/process\nexec sleep 60\n");
        HostFakeClock clock;
        const auto dialog = Host_OpenDialog({HostQuestionKind::message, "", "", "", {}, {}});
        HostAnswer answer;
        std::string process;
        while ((process = program.Read("process")).empty())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (minimised) minimise(true);
        for (int second = 0; second < seconds; ++second) {
            EXPECT_FALSE(dialog->Finished(answer));
            clock.Advance(1'000'000);
        }
        if (minimised) minimise(false);
        const Window shown =
            X11<decltype(XCreateSimpleWindow)>("XCreateSimpleWindow")(connection, root, 0, 0, 9, 9, 0, 0, 0);
        set(shown, "_NET_WM_PID", {std::stoul(process)});
        if (owner) set(shown, "WM_TRANSIENT_FOR", {owner});
        set(root, "_NET_CLIENT_LIST", {game, shown});
        X11<decltype(XRaiseWindow)>("XRaiseWindow")(connection, game);
        EXPECT_FALSE(dialog->Finished(answer));
        Window found = None;
        X11<decltype(XGetTransientForHint)>("XGetTransientForHint")(connection, shown, &found);
        EXPECT_EQ(found, expected);
        Window none, *windows = nullptr;
        unsigned count = 0;
        X11<decltype(XQueryTree)>("XQueryTree")(connection, root, &none, &none, &windows, &count);
        EXPECT_EQ(windows[count - 1], found == game ? shown : game) << "the one on top";
        X11<decltype(XFree)>("XFree")(windows);
        EXPECT_EQ(isAsked(), found == game);
        X11<decltype(XDestroyWindow)>("XDestroyWindow")(connection, shown);
    }
    X11<decltype(XCloseDisplay)>("XCloseDisplay")(manager);
}

TEST_F(RealWindow, AMessageBoxLiesInSightAndHasTheKeys) {
    if (!HasFonts()) GTEST_SKIP() << "message boxes need fonts on the display: the package xfonts-base";
    const GameDrawing drawing;
    Host_SetWindowPosition(window, {700, 500}); // far to the right, where the screen soon ends
    const struct {
        const char* key;
        int escape, pressed;
    } cases[] = {{"Return", 1, 0}, {"Escape", 1, 1}, {"Escape", -1, 2}};
    for (const auto& test : cases) {
        std::atomic<bool> answered = false;
        std::thread player([&] {
            const Dialog box = WaitForDialog();
            EXPECT_TRUE(box.inSight);
            EXPECT_FALSE(box.owned) << "nobody would keep it in front, and it would lie elsewhere";
            for (int tries = 0; !answered && tries < 50; ++tries)
                display->Play("sleep 0.2 key " + std::string(test.key));
            if (!answered) Host_PostQuit(); // or it stays open for ever
        });
        EXPECT_EQ(Host_ShowMessage({"Box", "text", {"Abort", "Ignore", "Copy"}, test.escape}), test.pressed);
        answered = true;
        player.join();
    }
    Events(0);
    display->Play("keydown Up keyup Up");
    EXPECT_THAT(Events(2), ElementsAre("down 38", "up 38")) << "the game has them again";
    Host_SetWindowPosition(window, {100, 50});
    Events(0);
}

TEST_F(RealWindow, UmlautsAreSeenWhateverTheLocale) {
    const auto caption = [] {
        const auto [connection, nativeWindow] = Native();
        const auto atom = X11<decltype(XInternAtom)>("XInternAtom");
        Atom type;
        int format;
        unsigned long count, rest;
        unsigned char* text = nullptr;
        X11<decltype(XGetWindowProperty)>("XGetWindowProperty")(
            connection, nativeWindow, atom(connection, "_NET_WM_NAME", False), 0, 100, False,
            atom(connection, "UTF8_STRING", False), &type, &format, &count, &rest, &text);
        const std::string result = text ? reinterpret_cast<char*>(text) : "";
        X11<decltype(XFree)>("XFree")(text);
        return result;
    };
    EXPECT_EQ(caption(), "Caption");
    Host_SetWindowCaption(window, "Größe – 漢字");
    EXPECT_EQ(caption(), "Größe – 漢字");

    if (!HasFonts()) GTEST_SKIP() << "message boxes need fonts on the display: the package xfonts-base";
    const std::string before = Host_GetEnvironment("LC_ALL").value_or("");
    setenv("LC_ALL", "C", 1);
    std::thread player([] {
        EXPECT_GT(WaitForDialog().width, 400) << "as wide as its text";
        Host_PostQuit();
    });
    Host_ShowMessage({"Box", "Zwölf Boxkämpfer jagen Viktor quer über den großen Sylter Deich"});
    player.join();
    Events(1);
    before.empty() ? unsetenv("LC_ALL") : setenv("LC_ALL", before.c_str(), 1);
}

TEST_F(RealWindow, AMessageBoxStaysInFrontWhereSomebodyManagesWindows) {
    if (!HasFonts()) GTEST_SKIP() << "message boxes need fonts on the display: the package xfonts-base";
    const GameDrawing drawing;
    const WindowManager manager;
    std::thread player([] {
        EXPECT_TRUE(WaitForDialog().owned);
        Host_PostQuit();
    });
    EXPECT_EQ(Host_ShowMessage({"Box", "text"}), -1);
    player.join();
    EXPECT_THAT(Events(1), testing::Contains("quit"));
}

TEST_F(RealWindow, AMessageBoxLiesInSightBeforeTheWindowIsShown) {
    if (!HasFonts()) GTEST_SKIP() << "message boxes need fonts on the display: the package xfonts-base";
    const WindowManager manager;
    HostWindow* hidden = Host_CreateWindow({"Loads", {700, 500}, {320, 240}, {}});
    const SDL_GLContext context = SDL_GL_CreateContext(hidden);
    std::thread player([] {
        EXPECT_TRUE(WaitForDialog().inSight);
        Host_PostQuit();
    });
    Host_ShowMessage({"Box", "text"});
    player.join();
    SDL_GL_DeleteContext(context);
    Host_DestroyWindow(hidden);
    Events(1);
}

// A slim desktop has no fonts on the X server, in which the window library writes its boxes.
TEST_F(RealWindow, AMessageBoxFindsAnotherWayWithoutFonts) {
    if (WindowLibrary_IsLayer())
        GTEST_SKIP() << "newer window libraries make do with the letters that every display has";
    const auto setFonts = X11<decltype(XSetFontPath)>("XSetFontPath");
    int count = 0;
    char** usual = X11<decltype(XGetFontPath)>("XGetFontPath")(Native().first, &count);
    char* none[] = {const_cast<char*>("built-ins")};
    setFonts(Native().first, none, 1);
    ASSERT_FALSE(HasFonts());
    const DialogProgram program("[ \"$*\" != --version ] || exec cat $FOLDER/version\n"
                                "cat >$FOLDER/text\n"
                                "printf '%s ' \"$@\" >$FOLDER/arguments\n"
                                ". $FOLDER/answer\n");
    const struct {
        const char *version, *text, *answer;
        int pressed;
    } cases[] = {
        {"3.44.0", "#<b> & \\134 \\303\\266\\012x\n", "exit 0", 0},
        {"4.1.90", "#&#60;b> &#38; \\134 \\303\\266\\012x\n", "echo Copy; exit $ZENITY_EXTRA", 2},
        {"3.44.0", "#<b> & \\134 \\303\\266\\012x\n", "echo Copy; exit $ZENITY_ESC", 2},
        {"3.44.0", "#<b> & \\134 \\303\\266\\012x\n", "exit $ZENITY_ESC", 1},
        {"3.44.0", "#<b> & \\134 \\303\\266\\012x\n", "exit 1", -1}, // it has no display, for one
    };
    for (const auto& test : cases) {
        std::ofstream(program.folder + "/version") << test.version;
        std::ofstream(program.folder + "/answer") << test.answer;
        EXPECT_EQ(Host_ShowMessage({"Box", "<b> & \\ ö\nx", {"Abort", "Ignore", "Copy"}, 1}), test.pressed)
            << test.answer;
        EXPECT_EQ(program.Read("text"), test.text);
        EXPECT_THAT(program.Read("arguments"), testing::Not(testing::HasSubstr("<b>")))
            << "the machine's other users can read them";
    }
    setFonts(Native().first, usual, count);
    X11<decltype(XFreeFontPath)>("XFreeFontPath")(usual);
}

TEST_F(RealWindow, ACopiedTextDoesNotNeedWhoeverCopiedIt) {
    const auto owner = X11<decltype(XGetSelectionOwner)>("XGetSelectionOwner");
    Display* connection = Native().first;
    const Atom clipboard = X11<decltype(XInternAtom)>("XInternAtom")(connection, "CLIPBOARD", False);
    Host_SetClipboardText("before");
    const Window before = owner(connection, clipboard);
    Host_KeepClipboardText("größer");
    for (int tries = 0; owner(connection, clipboard) == before && tries < 3000; ++tries)
        Host_Sleep(10'000);
    EXPECT_NE(owner(connection, clipboard), before);
    EXPECT_EQ(Host_GetClipboardText(), "größer");
}

TEST_F(RealWindow, TheClipboardKeepsText) {
    EXPECT_TRUE(Host_SetClipboardText("größer"));
    EXPECT_TRUE(Host_ClipboardHasText());
    EXPECT_EQ(Host_GetClipboardText(), "größer");
    EXPECT_TRUE(Host_SetClipboardText(""));
    EXPECT_FALSE(Host_ClipboardHasText());
}

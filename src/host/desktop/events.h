// What happens to the program's windows, in order. The main thread polls; on any other thread there is never
// an event. The state of the keys moves with the events: it is that of the last event polled.
#pragma once

#include <bitset>
#include <cstdint>

#include "host/desktop/key_codes.h"
#include "host/desktop/window.h"

enum class HostEventKind {
    quit,          // Host_PostQuit, Ctrl+C in the terminal, or the system ends the program
    close,         // the user wants the window closed
    size,          // a new client size: `size`, and `sizing` while the user is still at it
    sizingEnd,     // the user has let go of the window's edge
    activated,     // the program's window is the one that the user works with
    deactivated,   // it no longer is: `otherProgram` unless a dialog of this program took over
    focusGained,   // the keyboard's
    focusLost,     // all keys are released before this one
    keyDown,       // `key`, `side`, `repeat`, `system`
    keyUp,         // the same
    character,     // `character`, right after the key-down that typed it
    command,       // `command`, in place of what the keys would have done
    mouseMove,     // `position`
    buttonDown,    // `button`, `position`
    buttonUp,      // the same
    wheel,         // `wheel`
    devicesChange, // a gamepad came or went
};

enum class HostCommand {
    switchFullScreen, // Alt+Enter; the Enter key itself arrives as well
    closeWindow,      // Alt+F4; the F4 key's way down does not arrive
};

struct HostEvent {
    HostEventKind kind = HostEventKind::quit;
    HostWindow* window = nullptr; // null where it concerns the whole program

    HostSize size;
    bool sizing = false;
    bool otherProgram = false;

    int key = 0;            // Shift, Ctrl and Alt as 16 to 18 ...
    int side = 0;           // ... and here as 160 to 165; 0 for all other keys
    bool repeat = false;    // the key was down already
    bool system = false;    // pressed together with Alt
    char32_t character = 0; // also control characters: 8 for Backspace, 13 for Enter
    HostCommand command = HostCommand::switchFullScreen;

    HostPoint position; // in the window's client area; may lie outside while the mouse is captured
    int button = 0;     // 1 left, 2 right, 3 middle, 4 and 5 at the side
    int wheel = 0;      // steps away from the user
};

bool Host_PollEvent(HostEvent& event); // false when there is none
// Polls all there are, for the one handler that the engine sets at its start. Whoever keeps the main thread
// for long calls it now and then, so that the window stays alive.
void Runner_ProcessMessages();
using HostEventHandler = void (*)(const HostEvent& event);
void Host_SetEventHandler(HostEventHandler handler);
void Host_PostQuit(); // from any thread, or a signal; arrives after what is already under way

bool Host_IsKeyDown(int key);        // in step with the events
bool Host_IsKeyDownNow(int key);     // on the keyboard, whatever has been polled
std::bitset<256> Host_KeysDownNow(); // all of them
bool Host_IsNumLockOn();

// Presses or releases a key in the player's place; it comes back through the events. Only this program sees
// it.
void Host_SendKey(int key, bool down);

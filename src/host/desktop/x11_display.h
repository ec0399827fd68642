// What the window library believes of an X display, and what is true there. Other displays need none of this.
#pragma once

#include <functional>

#include "host/desktop/window_native.h"

// An error that the display answers with meanwhile ends nobody. It would end the program, unless the window
// library expects it; and whenever it opens the display, the library goes back to that.
void X11_IgnoreErrors(const std::function<void()>& work);

// Without a window manager, as on a machine that starts nothing but the game, nobody answers the library's
// request that a window covers its screen. Back from full screen, the window wants a new size anyway.
void X11_CoverBareScreen(HostWindow* window);

// After the window has left full screen, where it was as large as the screen. Newer libraries go on while the
// window manager still puts the frame back. GNOME takes the height of the title bar from a size that is asked
// for then.
void X11_AwaitFrame(HostWindow* window, HostSize screen);

// What the window has. The library goes by what it has asked for, which a window manager may have refused.
// Other displays do as they are told, and answer nothing here.
std::optional<HostSize> X11_GetWindowSize(HostWindow* window);
std::optional<HostPoint> X11_GetWindowPosition(HostWindow* window);

// After the window has moved. The library notes where the mouse is in it only when the mouse moves, and would
// give the next click its old place.
void X11_FindMouse(HostWindow* window);

// Window managers show it. By the library they would get no more than its bytes, each as a letter of its own.
// False on another kind of display.
bool X11_SetWindowCaption(HostWindow* window, const std::string& caption);

// Docks and task bars name the window by it, and read no letters beyond Latin-1. One that has others, or none
// at all, leaves the window the name that Host_Start was given.
void X11_SetWindowClass(HostWindow* window, const std::string& name);

// By which other programs know the window that the game draws into; 0 where there is none.
unsigned long X11_GetGameWindow();
// The same for a message box, which a window manager keeps in front of the game. Without one, or before the
// game's window is shown, the window library would add the place of that window twice: the box would lie
// beyond the screen, and the game seem to hang.
unsigned long X11_GetMessageBoxOwner();

// Has a window manager keep the dialog of another program in front of the game, where the program has not
// asked for it. One that is not modal leaves the game its keys. False while the dialog cannot be found:
// behind a script, it never is. Nothing while the game is minimised.
std::optional<bool> X11_KeepDialogInFront(pid_t program, bool modal);

// Without a window manager nobody gives the keys to a dialog either: they would go on to the game, and a
// prompt could not be answered. To be told while dialogs are open, again and again, and once when they are
// closed.
void X11_LetDialogHaveKeys(bool isOpen);

// A visit to the display, if it is one of these. It has to outlast the time in which the window library
// closes and opens it: a server without visitors starts anew, or ends.
class X11_Visit {
  public:
    X11_Visit();
    ~X11_Visit();
    X11_Visit(const X11_Visit&) = delete;
    X11_Visit& operator=(const X11_Visit&) = delete;

  private:
    void* display;
};

// Windows, the cursor and mouse, and the screens they live on. Main thread only. Sizes and positions are in
// pixels of the screen and mean the client area, without the frame; there is no scaling between the two.
// Windows are made ready for OpenGL, and hidden until Host_ShowWindow.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct SDL_Window;
using HostWindow = SDL_Window; // a handle: nobody above this floor looks inside

struct HostSize {
    int width = 0, height = 0;
    bool operator==(const HostSize&) const = default;
};
struct HostPoint {
    int x = 0, y = 0;
    bool operator==(const HostPoint&) const = default;
};

// --- screens ----------------------------------------------------------------------------------------------

struct HostOutput {
    int left = 0, top = 0, right = 0, bottom = 0;
    float refreshRate = 0; // 0 where nobody knows
};
std::vector<HostOutput> Host_Outputs();                      // the main screen first; empty without a display
std::optional<HostOutput> Host_OutputOf(HostWindow* window); // where its middle lies
HostSize Host_ScreenSize();                                  // of the main screen
float Host_GetDpiX(); // dots per inch of the main screen; 96 where nobody knows
float Host_GetDpiY();

// --- windows ----------------------------------------------------------------------------------------------

struct HostWindowStyle {
    bool caption = true; // without one there is no frame at all
    bool resizable = false;
    bool fullScreen = false; // covers its screen, whose resolution stays
    bool operator==(const HostWindowStyle&) const = default;
};

struct HostWindowDescription {
    std::string caption; // docks and task bars call the game by this one, whatever follows it
    HostPoint position;  // of the frame, since nobody knows its size yet
    HostSize size;       // of the client area
    HostWindowStyle style;
};

// Null without a display, or when the display cannot do OpenGL; the reason is in the log.
HostWindow* Host_CreateWindow(const HostWindowDescription& description);
void Host_DestroyWindow(HostWindow* window); // events that are still under way for it are dropped

void Host_ShowWindow(HostWindow* window);
void Host_RaiseWindow(HostWindow* window); // shows it, brings it to the front and asks for the focus
void Host_MinimiseWindow(HostWindow* window);
void Host_RestoreWindow(HostWindow* window);

void Host_SetWindowStyle(HostWindow* window, HostWindowStyle style);
HostWindowStyle Host_GetWindowStyle(HostWindow* window);
void Host_SetWindowCaption(HostWindow* window, const std::string& caption);
void Host_SetWindowIcon(HostWindow* window, const uint32_t* pixels,
                        HostSize size); // bytes red, green, blue, alpha

HostSize Host_GetWindowSize(HostWindow* window);
void Host_SetWindowSize(HostWindow* window, HostSize size);
// A window manager may refuse a size, and nobody would notice. From here on the window, and the mouse in it,
// go by the size that it has, which is the answer.
HostSize Host_SettleWindowSize(HostWindow* window);
HostPoint Host_GetWindowPosition(HostWindow* window);
void Host_SetWindowPosition(HostWindow* window, HostPoint position);

// How far the frame reaches beyond the client area; all 0 without a frame or a window manager.
struct HostFrame {
    int left = 0, top = 0, right = 0, bottom = 0;
};
HostFrame Host_GetWindowFrame(HostWindow* window);

// What the user can make of the window by its edges; a number of 0 or below sets no limit.
void Host_SetWindowLimits(HostWindow* window, HostSize smallest, HostSize largest);

bool Host_WindowHasFocus(HostWindow* window); // the keyboard's

// --- cursor and mouse -------------------------------------------------------------------------------------

enum class HostCursor {
    none,
    arrow,
    cross,
    textBeam,
    sizeAll,
    sizeNorthEastSouthWest,
    sizeNorthSouth,
    sizeNorthWestSouthEast,
    sizeWestEast,
    upArrow,
    wait,
    no,
    hand,
    appStarting,
};
void Host_SetCursor(HostCursor cursor); // over all windows of this program

HostPoint Host_GetMousePosition(); // on the desktop, now
void Host_SetMousePosition(HostPoint position);
void Host_CaptureMouse(bool capture); // moves and buttons arrive from outside the window too

// The game's window as game code sees it: caption, size, place, cursor, and the mouse in window, screen and
// room coordinates. Requests for a new size or for the full screen are only noted here; the display reset of
// device.h carries them out between frames.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "graphics/view/view.h"

// `force` sets the caption in games too whose build does not let them.
void Window_SetCaption(const char* text, bool force);
const std::string& Window_GetCaption();
void Window_SetColour(uint32_t colour);
int Window_GetColour();
// Limits for what the user makes of the window; -1 for none.
struct WindowLimits {
    int minWidth = -1, minHeight = -1, maxWidth = -1, maxHeight = -1;
};
extern WindowLimits GameWindowLimits;

void Window_SetMinWidth(int width);
void Window_SetMaxWidth(int width);
void Window_SetMinHeight(int height);
void Window_SetMaxHeight(int height);

int Window_GetWidth();
int Window_GetHeight();
int Window_GetGameWidth();
int Window_GetGameHeight();
int Window_GetX();
int Window_GetY();
void Window_SetPosition(int x, int y);
void Window_SetSize(int width, int height);
void Window_SetRectangle(int x, int y, int width, int height);
void Window_Center();
void Window_SetFullscreen(bool on);
bool Window_GetFullscreen();
void Window_SetCursor(int cursor);
int Window_GetCursor();

struct VisibleRectangle {
    double visible[4] = {}; // left, top, right, bottom of the part on this screen; all 0 when there is none
    double screen[4] = {};
};
std::vector<VisibleRectangle> Window_GetVisibleRects(double x1, double y1, double x2, double y2);

// --- the mouse ---
int Window_MouseGetX();
int Window_MouseGetY();
void Window_MouseSet(int x, int y);
int Display_GetMouseX();
int Display_GetMouseY();
void Display_SetMouse(int x, int y);
bool Window_TakeMouseWasSet(); // by either of the two, since the last call

// --- from the window into the room ---
// The ports that the frame draw filled, by view number. Mappings leave their outputs alone where a view was
// not drawn.
constexpr int VIEW_PORT_COUNT = 32;
struct ViewPortRecord {
    bool inUse = false;
    float portX = 0, portY = 0, portWidth = 0, portHeight = 0;
    ViewRectangle view;
    int surface = -1;
    int camera = -1;
};
void Window_SetViewPort(uint32_t index, const ViewPortRecord& record);
void Window_ClearViewPort(uint32_t index);

void Window_ViewMouseToRoom(uint32_t view, int x, int y, int& outX, int& outY);
int Window_ViewMouseGetX(uint32_t view);
int Window_ViewMouseGetY(uint32_t view);
void Window_ToRoomViaViews(int x, int y, int& outX, int& outY);
int Window_ViewsMouseGetX(int device);
int Window_ViewsMouseGetY(int device);
int Window_ViewPortAt(int x, int y); // -1 for none
void Window_RoomToViewPort(uint32_t view, float x, float y, int& outX, int& outY);

struct WindowRectangle {
    int left = 0, top = 0, right = 0, bottom = 0;
};
WindowRectangle AppSurface_GetPosition();

// A pause event came in through the window's events. Answers, and forgets, whether there was one.
void Window_RegisterPauseEvent();
bool Window_TakePauseEvent();

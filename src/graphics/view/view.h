// Where drawing lands: the 2D view, the viewport, the depth of what is drawn next, and the rectangle outside
// of which sprites need not be drawn. With it the record of the application surface, the off-screen picture
// that a room is drawn into, which the frame draw keeps and surfaces and window services read.
#pragma once

#include <cstdint>

#include "host/gpu/gpu_device.h"

struct ViewRectangle {
    float x = 0, y = 0, width = 0, height = 0;
    float angle = 0; // degrees
};

extern ViewRectangle CurrentView; // the last 2D view set
extern GpuRect CurrentViewport;
extern float GR_Depth; // z of all that is drawn; GR_SetDepth keeps it within what a flat view shows

extern int CurrentViewNumber;  // the view that the frame draw is at, 0 to 7; 0 otherwise
extern bool DrawEventsEnabled; // off: the frame loop neither draws the room nor shows the frame

// View, projection and cull rectangle for a rectangle of the room.
void GR_Set2DView(float x, float y, float width, float height, float angle);
// View and projection alone; sprites are drawn wherever they are from then on.
void GR_Set2DViewMatrices(float x, float y, float width, float height, float angle);
void GR_SetViewport(int x, int y, int width, int height);
// The viewport of this size shows that much of the room from its corner, in games with layers by the default
// camera.
void GR_SetPlainView(int width, int height, int viewWidth, int viewHeight);
void GR_SetDepth(float depth);

// --- what is visible ---
struct CullRectangle {
    float left = 0, top = 0, right = 0, bottom = 0;
};
extern CullRectangle ViewCull;  // in units of the room
extern CullRectangle WorldCull; // the same in the world matrix's space; right after GR_UpdateCullRect only
extern bool CullStale;
extern bool CullingDisabled;

void GR_SetCullRect(float x, float y, float width, float height, float angle);
// After game code has set the view or the projection by itself.
void GR_SetCullRectByMatrices();
void GR_InvalidateCullRect();
void GR_UpdateCullRect();
// What is drawn outside of it, in the world matrix's space, cannot be seen. Without end where nothing is
// known: a camera or game code may look at the room from an angle.
CullRectangle GR_FindVisibleArea();
bool GR_IsCullingOff(); // then it is without end
// Whether anything within `radius` of a point can be seen. Every sprite asks, so the camera comes last.
inline bool GR_IsVisible(float x, float y, float radius) {
    if (CullStale) GR_UpdateCullRect();
    const bool isInside = radius >= WorldCull.top - y && radius >= y - WorldCull.bottom &&
                          radius >= WorldCull.left - x && radius >= x - WorldCull.right;
    return isInside || GR_IsCullingOff();
}
// What copies side by side have to cover: the same, but where game code looks from an angle, it ends with
// what was seen before.
CullRectangle GR_FindAreaToTile();

// True while game code draws over the finished picture, in units of the window.
extern bool InGuiPass;

// --- the application surface ---
constexpr int NO_APPLICATION_SURFACE = int(0xFEEEDEAD);

struct ApplicationSurfaceState {
    bool enabled = true; // as game code wants it from the next frame on
    bool enabledThisFrame = true;
    bool drawEnabled = true; // the frame draw copies it to the window by itself
    int surface = NO_APPLICATION_SURFACE;
    int width = 0, height = 0;
    int restoreWidth = 0, restoreHeight = 0; // for when it is switched on again
    bool resizePending = false;
    int pendingWidth = 0, pendingHeight = 0;
};
extern ApplicationSurfaceState ApplicationSurface;

struct PortScale {
    float x = 1, y = 1;
};
// From units of the view ports, or of a room without views, to pixels of the application surface.
extern PortScale ViewPortScale;

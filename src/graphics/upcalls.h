// What the graphics folder expects of the floors above it. The folder named over each group defines its
// functions.
#pragma once

#include <cstdint>
#include <vector>

#include "core/debug_event_kinds.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"

class TextureD3D;

// --- room ------------------------------------------------------------------------------------------------

bool Room_GetCurrentSize(int& width, int& height); // false without a room
bool Room_ViewShowsRoom(int view); // of the current room: visible, and not into a surface of its own
// From the room's units to -1 to 1 across the view port, and back; false when there is no such camera. The
// view is brought up to date first.
bool Camera_GetViewProjection(int camera, Matrix& out);
bool Camera_GetInverseViewProjection(int camera, Matrix& out);

// The active camera, which surfaces put aside while something else is drawn into.
struct CameraView {
    ViewRectangle rectangle;
    Matrix view = IDENTITY_MATRIX, projection = IDENTITY_MATRIX;
};
bool Camera_GetActiveView(CameraView& out); // false when no camera is active
bool Camera_IsActiveFlat();                 // true as well when none is active
// Points the active camera at a rectangle, with matrices of its own where these are given, and applies it.
// False when no camera is active.
bool Camera_SetActiveView(const ViewRectangle& rectangle, const Matrix* view, const Matrix* projection);
// Makes the default camera the active one, with this view.
void GR_SetDefaultCamera(float x, float y, float width, float height, float angle);
void Draw_RestoreGuiView(); // viewport, view and cull rectangle for drawing over the finished picture

// --- skeleton --------------------------------------------------------------------------------------------

// The textures of a sprite's skeleton, page by page; none for any other sprite.
std::vector<int> Skeleton_GetPageTextures(int sprite);

// --- input -----------------------------------------------------------------------------------------------

void Input_GetMousePosition(int device, int& x, int& y); // in window pixels; devices 0 to 9

// --- debug -----------------------------------------------------------------------------------------------

void DebugOverlay_Init();
void DebugOverlay_StartFrame();
void DebugOverlay_Draw();
void DebugOverlay_Hook();
TextureD3D* DebugOverlay_FontTexture();
void Debug_PostEvent(DebugEventKind kind, const char* format, ...) __attribute__((format(printf, 2, 3)));

// --- runner ----------------------------------------------------------------------------------------------

// Frees what waits to be freed, for at most so many microseconds. Answers how many of them are left.
int64_t Run_DeferredFree(int64_t budget);
void Runner_ShowMessage(const char* text);
void Runner_ResendWindowIcons();

// Holds the place of rooms and cameras: there are none yet.
#include "graphics/upcalls.h"
#include "object/upcalls.h"

bool Room_GetCurrentSize(int&, int&) { return false; }
bool Room_ViewShowsRoom(int) { return false; }
bool Camera_GetViewProjection(int, Matrix&) { return false; }
bool Camera_GetInverseViewProjection(int, Matrix&) { return false; }

// Without cameras the view itself is set, which is what a plain camera does.
bool Camera_GetActiveView(CameraView&) { return false; }
bool Camera_SetActiveView(const ViewRectangle&, const Matrix*, const Matrix*) { return false; }
void GR_SetDefaultCamera(float x, float y, float width, float height, float angle) {
    GR_Set2DView(x, y, width, height, angle);
}
void Draw_RestoreGuiView() {}

RoomLayer* Room_FindLayer(int) { return nullptr; }
RoomLayer* Room_FindLayer(const char*) { return nullptr; }
float Room_GetLayerDepth(const RoomLayer*) { return 0; }
void Room_AddToLayer(CInstance*, RoomLayer*) {}

// Holds the place of rooms and cameras: there are none yet.
#include "graphics/upcalls.h"

bool Room_GetCurrentSize(int&, int&) { return false; }
bool Room_ViewShowsRoom(int) { return false; }
bool Camera_GetViewProjection(int, Matrix&) { return false; }
bool Camera_GetInverseViewProjection(int, Matrix&) { return false; }

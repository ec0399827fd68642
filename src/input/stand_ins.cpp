// Holds the place of keyboard and mouse: no device has been read yet, so the mouse stays in the corner.
#include "graphics/upcalls.h"

void Input_GetMousePosition(int, int& x, int& y) { x = y = 0; }

// Draws a frame: the room through all of its views into the application surface, that to the window, and the
// GUI and the cursor over it.
#pragma once

struct WindowRectangle;

void DrawRoom();

// With `resetStates` whatever state game code has left does not matter.
void GR_BlitApplicationSurface(int surface, const WindowRectangle& place, bool resetStates);
// When a room starts or a saved game is loaded.
void GR_SizeWindowForRoom();

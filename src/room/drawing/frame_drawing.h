// Draws a frame: the room through all of its views into the application surface, that to the window, and the
// GUI and the cursor over it.
#pragma once

void DrawRoom();

// Into a rectangle of the window; with `keepAspect` there are bars where the proportions differ. With
// `resetStates` whatever state game code has left does not matter.
void GR_BlitApplicationSurface(int surface, int x, int y, int width, int height, bool keepAspect,
                               bool resetStates);
// When a room starts or a saved game is loaded.
void GR_SizeWindowForRoom();

// Displays without a window manager, as on a machine that starts nothing but the game. Nobody there answers
// the window library's request that a window covers its screen, although the library believes so.
#pragma once

#include "host/desktop/window_native.h"

// Does nothing where somebody manages the windows. Back from full screen, the window wants a new size anyway.
void BareDisplay_CoverScreen(HostWindow* window);

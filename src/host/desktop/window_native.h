// The window library's own header, for the files of this folder that hand a window to it. A HostWindow is its
// window, made for OpenGL 4.5 core with a double buffer.
#pragma once

#include <SDL.h>

#include "host/desktop/window.h"

// Newer systems have the library's successor, behind a layer that speaks for it and counts its versions
// from 50.
inline bool WindowLibrary_IsLayer() {
    SDL_version version;
    SDL_GetVersion(&version);
    return version.patch >= 50;
}

// Before the display is opened. A desktop may have two; newer libraries would take the other one, where a
// dialog does not stay in front of the game, and the game cannot move the mouse.
inline void WindowLibrary_PreferX11() {
    if (WindowLibrary_IsLayer())
        SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,wayland,kmsdrm"); // unless the player has chosen
}

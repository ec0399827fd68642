// Contexts of OpenGL 4.5. Used only in the host.
#pragma once

struct SDL_Window;

// Makes one for the device that will draw into the window, to find out whether the driver can. False when it
// cannot; the window library knows the reason.
bool GpuContext_Prepare(SDL_Window* window);

void* GpuContext_Take(SDL_Window* window); // the prepared one, or a new one; null on failure
void GpuContext_Drop(SDL_Window* window);  // nobody has taken it, if there is one

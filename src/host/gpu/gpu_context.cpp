#include "host/gpu/gpu_context.h"

#include <SDL.h>
#include <dlfcn.h>

namespace {

constexpr char PREPARED[] = "context"; // by this name it is kept with the window

SDL_GLContext Create(SDL_Window* window) {
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 4);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 5);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    // A driver that can tell of a lost device is asked to; the others still draw.
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_FLAGS, SDL_GL_CONTEXT_ROBUST_ACCESS_FLAG);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_RESET_NOTIFICATION, SDL_GL_CONTEXT_RESET_LOSE_CONTEXT);
    SDL_GLContext context = SDL_GL_CreateContext(window);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_FLAGS, 0);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_RESET_NOTIFICATION, SDL_GL_CONTEXT_RESET_NO_NOTIFICATION);
    return context ? context : SDL_GL_CreateContext(window);
}

// Each time that it is loaded anew, the driver takes some of the little memory that the C library keeps for
// the variables of threads, and never gives it back. On ARM the tenth game found none left.
void KeepDriver() {
    constexpr int KEEP = RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE;
    dlopen("libEGL.so.1", KEEP);
    dlopen("libGLX.so.0", KEEP);
}

} // namespace

bool GpuContext_Prepare(SDL_Window* window) {
    SDL_GLContext context = Create(window);
    SDL_SetWindowData(window, PREPARED, context);
    if (context) KeepDriver();
    return context != nullptr;
}

void* GpuContext_Take(SDL_Window* window) {
    SDL_GLContext prepared = SDL_SetWindowData(window, PREPARED, nullptr);
    if (!prepared) return Create(window);
    SDL_GL_MakeCurrent(window, prepared); // another window may have come in between
    return prepared;
}

void GpuContext_Drop(SDL_Window* window) {
    if (SDL_GLContext prepared = SDL_SetWindowData(window, PREPARED, nullptr)) SDL_GL_DeleteContext(prepared);
}

// A graphics driver below OpenGL 4.5, as old machines and virtual ones have it, or one that does not load.
#include <gtest/gtest.h>

#include <SDL.h>
#include <cstdlib>
#include <dlfcn.h>

#include "host/desktop/window.h"
#include "host/gpu/gpu_device.h"
#include "host/os/process.h"
#include "host/test_display.h"

namespace {

bool DriverIsOld = false, SoftwareIsOld = false;
bool SoftwareDraws = false; // Mesa decides it when the display is opened

template<class Function> Function* Library(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

} // namespace

// These stand between the engine and the window library, in the whole test program.
extern "C" int SDL_InitSubSystem(Uint32 flags) {
    if (flags & SDL_INIT_VIDEO) SoftwareDraws = std::getenv("LIBGL_ALWAYS_SOFTWARE") != nullptr;
    return Library<decltype(SDL_InitSubSystem)>("SDL_InitSubSystem")(flags);
}
extern "C" SDL_GLContext SDL_GL_CreateContext(SDL_Window* window) {
    if (!(SoftwareDraws ? SoftwareIsOld : DriverIsOld))
        return Library<decltype(SDL_GL_CreateContext)>("SDL_GL_CreateContext")(window);
    SDL_SetError("too old");
    return nullptr;
}

namespace {

const char* Play() {
    const TestDisplay display("-terminate"); // as soon as nobody is connected
    setenv("SDL_VIDEODRIVER", "x11", 1);
    unsetenv("LIBGL_ALWAYS_SOFTWARE");
    Host_Start(0, nullptr, "TestClass");
    for (int game = 0; game < 2; ++game) { // the second was started by the first
        HostWindow* window = Host_CreateWindow({"Caption", {100, 50}, {320, 240}, {.resizable = true}});
        if (!window) return "no window";
        if (std::getenv("LIBGL_ALWAYS_SOFTWARE")) return "programs that the game starts would be slow too";
        const auto device = Gpu_CreateOpenGL();
        if (!device->Open(window, 320, 240)) return "no device";
        Host_ShowWindow(window);
        if (Gpu_Failed(device->Present(0))) return "no picture";
        if (Host_GetWindowSize(window) != HostSize{320, 240} || !Host_GetWindowStyle(window).resizable)
            return "another window";
        device->Close();
        if (!device->Open(window, 320, 240)) return "not after a loss";
        device->Close();
        Host_DestroyWindow(window);
    }
    Host_Stop();
    return "all well";
}

// Each in a process of its own, since the host remembers a driver that will do.
void PlayAndExit() {
    std::fprintf(stderr, "%s\n", Play());
    std::exit(0);
}

} // namespace

TEST(OldDriver, SoftwareDrawsInItsPlace) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto played = testing::ExitedWithCode(0);
    EXPECT_EXIT((DriverIsOld = true, PlayAndExit()), played, "all well");
    EXPECT_EXIT((DriverIsOld = SoftwareIsOld = true, PlayAndExit()), played, "no device");
    // The display is asked to draw in the driver's place, which answers with an error.
    EXPECT_EXIT((setenv("LIBGL_ALWAYS_INDIRECT", "1", 1), PlayAndExit()), played, "all well");
}

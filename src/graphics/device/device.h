// The display: opens the graphics device on the game's window, begins and ends each frame, shows it at the
// right moment, and rebuilds everything after a change of size or the loss of the device. The whole frame is
// drawn into an off-screen target; only GR_Present touches the window's back buffer. The runner's frame loop
// is the main caller; everybody else asks for sizes and clears.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "host/desktop/window.h"
#include "host/gpu/gpu_device.h"

class TextureD3D;

constexpr HostSize NO_SIZE{-1, -1};

struct DisplayState {
    HostWindow* window = nullptr; // set by whoever creates the window, before graphics starts
    uint32_t flags = 0;           // as the game's header has them
    HostSize windowSize{640, 480};
    HostSize backBufferSize{640, 480}; // also the size of the off-screen target; bounds the render size
    HostSize swapChainSize;
    HostSize renderSize;            // what the default viewport and 2D view cover
    HostSize gameSize{640, 480};    // what the runner last chose for the game
    HostSize pendingSize = NO_SIZE; // asked for, applied by the next reset
    HostSize savedSize = NO_SIZE;   // of the window, while the game fills the screen
    HostSize displaySize;           // of the first screen, taken when the device is made
    bool fullscreenWanted = false;
    bool fullscreenActive = false;
    bool vsync = false;
    int antialiasLevel = 0;       // samples per pixel of new targets; 0 for none
    uint32_t antialiasLevels = 0; // the counts that the device supports, as bits 2, 4, 8 and 16
    bool interpolate = false;     // textures are filtered unless game code says otherwise
    bool keepAspect = false;
    // 0 none, 1 a display reset is due, above 1 frames in which the window resizes first.
    int resetCountdown = 0;
    bool resizing = false; // size events come from us
    bool skipReposition = false;
    bool firstPresent = true;
    std::optional<HostPoint> placeAsked; // by game code, until the first present
    std::optional<HostPoint> mouseAsked; // the same for the mouse, in the window
    bool focused = false;                // kept by the event loop
    bool deviceLost = false;
    bool deviceReady = false;
    bool frameOpen = false;
    int whiteTexture = -1; // texture id of the default texture
};
extern DisplayState GameDisplay;

enum class FrameTiming { sleep, countVsyncs };

struct FramePacing {
    int targetRate = 60; // frames a second, stored by the frame loop
    float refreshRate = 60;
    FrameTiming method = FrameTiming::countVsyncs;
    bool sleepFallback = false;               // waiting for the screen proved unusable
    int vsyncInterval = 0;                    // blanks per frame, chosen by the frame loop; 0 for none
    int64_t lastTime = -1, previousTime = -1; // ends of the last two waits, microseconds
    int64_t timingError = 0;
};
extern FramePacing GamePacing;

// The device that graphics draws with. Null until graphics has started once; open only while GR_HasDevice.
GpuDevice* GR_Device();
bool GR_HasDevice();
// Another kind of device for the next start of graphics, such as the recorder in tests.
void GR_UseDevice(std::unique_ptr<GpuDevice> device);

// 1 x 1 opaque white, for all that is drawn without a picture; null until graphics has started.
TextureD3D* GR_GetDefaultTexture();

// --- start and end ---
bool GR_D3D_Setup(HostWindow* window, int width, int height, uint32_t flags);
bool GR_D3D_InitDisplay(HostWindow* window, int width, int height, uint32_t flags);
void GR_D3D_CreateDevice();
void GR_D3D_ResizeSwapChain(HostWindow* window, int width, int height, uint32_t flags);
void GR_D3D_RecreateDevice();
void GR_D3D_Release();
void GR_Shutdown();

// --- the frame ---
bool Start_Frame();
bool End_Frame(bool present);
bool GR_Present();
// Waits for the moment of the next frame. True when the present is to wait for the screen itself.
bool GR_WaitForVsync();

// --- changes of size ---
bool GR_CheckDisplayReset();
void GR_ApplyPendingWindowSize();
void Window_ApplyPendingSize();
bool GR_ResizeWindow();
void GR_SetRenderSize(int width, int height);
void GR_GetRenderSize(int& width, int& height);
int GR_GetBackbufferWidth();
int GR_GetBackbufferHeight();
int Display_GetWidth();
int Display_GetHeight();
void Display_SetAntialias(int level); // takes effect at the next display reset
void Display_SetVsync(bool on);

// --- drawing ---
enum ClearFlag : int { CLEAR_COLOUR = 1, CLEAR_DEPTH = 2, CLEAR_STENCIL = 4, CLEAR_ALL = 7 };
void GR_Clear(uint32_t colour, float depth, int stencil, int flags);
uint32_t GR_GetPixel(int x, int y); // of what is drawn into; 0 outside
bool GR_ShadersSupported();

#include "graphics/device/device.h"

#include <algorithm>

#include "core/consoles.h"
#include "core/game_format.h"
#include "core/start_value.h"
#include "graphics/device/device_errors.h"
#include "graphics/device/device_state.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "graphics/upcalls.h"
#include "graphics/vertex_buffers/vertex_buffers.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"

DisplayState GameDisplay;
FramePacing GamePacing;
const StartValue DisplayAtStart(GameDisplay, GamePacing);

namespace {

// Never destroyed by itself: static objects elsewhere may still give back what they hold of it.
GpuDevice* device = nullptr;

} // namespace

GpuDevice* GR_Device() { return device; }
bool GR_HasDevice() { return device && device->IsOpen(); }
void GR_UseDevice(std::unique_ptr<GpuDevice> wanted) {
    delete device;
    device = wanted.release();
}

TextureD3D* GR_GetDefaultTexture() { return GR_Texture_GetTexture(GameDisplay.whiteTexture); }

// --- start ------------------------------------------------------------------------------------------------

bool GR_D3D_Setup(HostWindow* window, int width, int height, uint32_t flags) {
    width = std::min(width, GameDisplay.backBufferSize.width);
    height = std::min(height, GameDisplay.backBufferSize.height);
    GameDisplay.renderSize = {width, height};
    bool result = GR_D3D_InitDisplay(window, width, height, flags);
    GR_SetMatrix(MATRIX_WORLD, IDENTITY_MATRIX);
    GR_Texture_ResetTable();
    GameDisplay.whiteTexture = -1; // it went with the table
    RenderStates.SetDefaults();
    GR_ResetGpuState();
    GR_Clear(0, 1, 0, CLEAR_ALL);
    HostSize size = GameDisplay.windowSize;
    GR_SetViewport(0, 0, size.width, size.height);
    GR_Set2DView(0, 0, float(size.width), float(size.height), 0);
    DebugOverlay_Init();
    const uint32_t white = 0xFFFFFFFF;
    GameDisplay.whiteTexture = GR_Texture_CreateFromMemory(1, 1, &white, sizeof white);
    return result;
}

namespace {

void ProbeMultisampling() {
    GameDisplay.antialiasLevels = 0;
    if (!GR_HasDevice()) return;
    for (int samples = 2; samples <= 16; samples *= 2)
        if (device->SupportsSamples(GpuFormat::rgba8, samples) &&
            device->SupportsSamples(GpuFormat::depth24Stencil8, samples))
            GameDisplay.antialiasLevels |= uint32_t(samples);
}

// Everything that is made anew with each device.
void CreateDeviceObjects() {
    if (!GR_HasDevice()) return;
    GR_D3D_UpdateMaxTextureSize();
    GR_D3D_ResetDefaultTextures();
    VertexBuilder_CreateInputLayout();
    ShaderM_RecreatePrograms();
    StateManager_MarkDirty(~0u);
    GameDisplay.deviceReady = true;
}

void ReleaseDeviceObjects() {
    GR_D3D_FreeDefaultTextures();
    VertexBuilder_ReleaseDeviceObjects();
    ShaderM_ReleaseAll();
    VertexBuffer_ReleaseDeviceObjects();
    GR_Texture_FlushAll(true);
    StateManager_ReleaseAll();
    GameDisplay.deviceReady = false;
}

} // namespace

bool GR_D3D_InitDisplay(HostWindow* window, int width, int height, uint32_t flags) {
    bool fullscreen = flags & HEADER_FULL_SCREEN;
    GameDisplay.fullscreenWanted = GameDisplay.fullscreenActive = fullscreen;
    if (fullscreen) {
        GameDisplay.savedSize = {width, height};
        HostSize screen = Host_GetWindowSize(window); // it covers one
        width = screen.width;
        height = screen.height;
        GameDisplay.windowSize = GameDisplay.backBufferSize = screen;
    }
    GameDisplay.antialiasLevel = 0;
    GameDisplay.vsync = flags & HEADER_VSYNC;
    GameDisplay.window = window;
    GameDisplay.swapChainSize = {width, height};
    GR_D3D_CreateDevice();
    GR_D3D_ResizeSwapChain(window, width, height, flags);
    CreateDeviceObjects();
    GameDisplay.interpolate = flags & HEADER_INTERPOLATE;
    GameDisplay.keepAspect = flags & HEADER_KEEP_ASPECT;
    ProbeMultisampling();
    return true;
}

void GR_D3D_CreateDevice() {
    GameDisplay.deviceLost = false;
    if (!device) GR_UseDevice(Gpu_CreateOpenGL());
    HostSize size = GameDisplay.swapChainSize;
    bool opened = device->Open(GameDisplay.window, size.width, size.height);
    GR_CHECK(device->LastResult(), "");
    if (!opened) return;
    // Tools look for the first of these lines; the second says what draws on this system.
    const GpuCapabilities& found = device->Capabilities();
    OutputConsole.Output(found.software ? "DirectX11: Using warp device\n"
                                        : "DirectX11: Using hardware device\n");
    OutputConsole.Output("That is OpenGL %s on %s\n", found.driver.c_str(), found.adapter.c_str());
    std::vector<HostOutput> outputs = Host_Outputs();
    if (!outputs.empty()) GameDisplay.displaySize = {outputs[0].right, outputs[0].bottom};
}

void GR_D3D_ResizeSwapChain(HostWindow* window, int width, int height, uint32_t flags) {
    bool changes = GameDisplay.deviceReady;
    GameDisplay.window = window;
    GameDisplay.flags = flags;
    GameDisplay.windowSize = GameDisplay.swapChainSize = {width, height};
    if (!GR_HasDevice()) return;
    if (changes) {
        OutputConsole.Output("Resizing swap chain...\n");
        GameDisplay.resizing = true;
        GpuResult result = device->Resize(width, height);
        GameDisplay.resizing = false;
        if (result == GpuResult::lost) return GR_D3D_RecreateDevice();
        GR_CHECK(result, "g_SwapChain->ResizeBuffers");
    }
    GameDisplay.fullscreenActive = GameDisplay.fullscreenWanted && Host_GetWindowStyle(window).fullScreen;
    if (GameDisplay.fullscreenWanted && !GameDisplay.fullscreenActive)
        OutputConsole.Output(
            "Couldn't set app to fullscreen as it's occluded by something. Will try again later...\n");
    device->SetTargets({});
    device->ClearColour(0, {0, 0, 0, 1});
    GR_D3D_ApplyRenderTargets();
    GR_SetViewport(0, 0, width, height);
    GameDisplay.pendingSize = NO_SIZE;
}

// --- loss and end -----------------------------------------------------------------------------------------

void GR_D3D_RecreateDevice() {
    GR_Surface_FreeAll();
    ReleaseDeviceObjects();
    device->Close();
    GR_D3D_CreateDevice();
    GR_D3D_ResizeSwapChain(GameDisplay.window, GameDisplay.swapChainSize.width,
                           GameDisplay.swapChainSize.height, GameDisplay.flags);
    CreateDeviceObjects();
}

void GR_D3D_Release() {
    DebugOverlay_Hook();
    GR_Surface_FreeAll();
    ReleaseDeviceObjects();
    if (device) device->Close();
}

void GR_Shutdown() {
    Shader_FreeAll();
    VertexBuffer_FreeAll();
    GR_Texture_Free(GameDisplay.whiteTexture);
    GameDisplay.whiteTexture = -1;
    GR_D3D_Release();
}

bool GR_ShadersSupported() { return true; }

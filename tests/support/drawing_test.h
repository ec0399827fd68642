// The start of a test that draws: graphics running on the recorder, which lists what the device is told, or
// on OpenGL in a window that nobody sees, which makes pictures.
#pragma once

#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "support/gpu_recorder.h"
#include "support/offscreen_window.h"
#include "support/picture_compare.h"

// One frame is open; the 2D view covers the picture pixel by pixel.
inline void Graphics_Start(std::unique_ptr<GpuDevice> device, SDL_Window* window, int width, int height,
                           uint32_t flags = 0) {
    GameDisplay = {};
    GamePacing = {};
    GameDisplay.firstPresent = false;
    GameDisplay.backBufferSize = {width, height};
    GR_UseDevice(std::move(device));
    GR_Draw_InitCircleTable();
    ASSERT_TRUE(GR_D3D_Setup(window, width, height, flags));
    ASSERT_TRUE(Start_Frame());
    GR_SetViewport(0, 0, width, height);
    GR_Set2DView(0, 0, float(width), float(height), 0);
    GR_SetDepth(0);
    GR_Draw_SetColourWord(0xFFFFFFFF);
}
inline void Graphics_End() {
    GR_Shutdown();
    GR_UseDevice(nullptr);
}
inline Picture Graphics_TakePicture(int width, int height) {
    VertexBuilder_Flush();
    TextureD3D* target = GR_D3D_GetDisplayTarget();
    TextureD3D_EnsureGPU(target, true, -1);
    Picture picture(width, height);
    EXPECT_TRUE(GR_Device()->ReadTexture(target->gpu->texture, {0, 0, width, height}, picture.pixels.data(),
                                         width * 4));
    return picture;
}

class RecordedDrawing : public testing::Test {
  protected:
    void SetUp() override {
        auto device = std::make_unique<GpuRecorder>();
        recorder = device.get();
        Graphics_Start(std::move(device), nullptr, 640, 480);
        recorder->ClearRecord();
    }
    void TearDown() override {
        VertexBuilder_Flush();
        EXPECT_EQ(recorder->mistakes, std::vector<std::string>());
        Graphics_End();
    }
    // The draws since the last call.
    std::vector<GpuRecordedDraw> TakeDraws() {
        VertexBuilder_Flush();
        return std::exchange(recorder->draws, {});
    }
    void NextFrame() {
        End_Frame(true);
        Start_Frame();
    }
    GpuRecorder* recorder = nullptr;
};

template<int Across, int Down> class PictureDrawingOfSize : public testing::Test {
  protected:
    static constexpr int WIDTH = Across, HEIGHT = Down;

    void SetUp() override {
        Graphics_Start(Gpu_CreateOpenGL(), window.window, WIDTH, HEIGHT);
        GR_Draw_Clear(0xFF000000);
    }
    void TearDown() override { Graphics_End(); }
    static Picture TakePicture() { return Graphics_TakePicture(WIDTH, HEIGHT); }
    OffscreenWindow window{WIDTH, HEIGHT};
};
class PictureDrawing : public PictureDrawingOfSize<160, 120> {};

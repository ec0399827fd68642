// The start of a test that draws: graphics running on the recorder, which lists what the device is told, or
// on OpenGL in a window that nobody sees, which makes pictures.
#pragma once

#include "graphics/device.h"
#include "graphics/matrices.h"
#include "graphics/primitives.h"
#include "graphics/render_state.h"
#include "graphics/texture_objects.h"
#include "graphics/vertex_batcher.h"
#include "graphics/view.h"
#include "host/gpu_recorder.h"
#include "support/offscreen_window.h"
#include "support/picture_compare.h"

class DrawingTest : public testing::Test {
  protected:
    // One frame is open; the 2D view covers the picture pixel by pixel.
    void StartGraphics(std::unique_ptr<GpuDevice> device, SDL_Window* window, int width, int height,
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
    void TearDown() override {
        GR_Shutdown();
        GR_UseDevice(nullptr);
    }
};

class RecordedDrawing : public DrawingTest {
  protected:
    void SetUp() override {
        auto device = std::make_unique<GpuRecorder>();
        recorder = device.get();
        StartGraphics(std::move(device), nullptr, 640, 480);
        recorder->ClearRecord();
    }
    void TearDown() override {
        VertexBuilder_Flush();
        EXPECT_EQ(recorder->mistakes, std::vector<std::string>());
        DrawingTest::TearDown();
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

class PictureDrawing : public DrawingTest {
  protected:
    static constexpr int Width = 160, Height = 120;

    void SetUp() override {
        StartGraphics(Gpu_CreateOpenGL(), window.window, Width, Height);
        GR_Draw_Clear(0xFF000000);
    }
    Picture TakePicture() {
        VertexBuilder_Flush();
        TextureD3D* target = GR_D3D_GetDisplayTarget();
        TextureD3D_EnsureGPU(target, true, -1);
        Picture picture(Width, Height);
        EXPECT_TRUE(GR_Device()->ReadTexture(target->gpu->texture, {0, 0, Width, Height},
                                             picture.pixels.data(), Width * 4));
        return picture;
    }
    OffscreenWindow window{Width, Height};
};

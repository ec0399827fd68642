// The graphics device over OpenGL 4.5. What differs between the two worlds is settled in here: rows of the
// back buffer count from below, so its viewport, scissor and pixels are turned over; clears obey masks, so
// these are lifted for them; attachments live in framebuffer objects, which are made as they are needed.
#pragma once

#include <vector>

#include "host/gpu/gpu_device.h"
#include "host/gpu/gpu_objects.h"
#include "host/gpu/gpu_opengl_functions.h"

class GpuOpenGL final : public GpuDevice {
  public:
    ~GpuOpenGL() override { Close(); }

    bool Open(SDL_Window* window, int width, int height) override;
    void Close() override;
    bool IsOpen() const override { return context != nullptr; }
    const GpuCapabilities& Capabilities() const override { return capabilities; }
    bool SupportsSamples(GpuFormat format, int samples) override;
    GpuResult LastResult() const override { return lastResult; }
    GpuResult Resize(int width, int height) override;
    GpuResult Present(int interval) override;
    bool WaitForVerticalBlank() override { return false; }

    GpuTexture CreateTexture(const GpuTextureDescription& description) override;
    void DestroyTexture(GpuTexture texture) override;
    void WriteTexture(GpuTexture texture, int level, const GpuRect& area, const void* pixels,
                      int pitch) override;
    bool ReadTexture(GpuTexture texture, const GpuRect& area, void* pixels, int pitch) override;
    void ResolveTexture(GpuTexture destination, GpuTexture multisampled) override;
    void Blit(GpuTexture destination, const GpuRect& to, GpuTexture source, const GpuRect& from,
              bool linear) override;
    void SetTargets(const GpuTargets& targets) override;
    void ClearColour(int slot, const std::array<float, 4>& colour) override;
    void ClearDepthStencil(float depth, int stencil) override;
    void SetViewport(const GpuRect& area) override;
    void SetScissor(const GpuRect& area) override;

    void SetBlendState(const GpuBlendState& state) override;
    void SetDepthStencilState(const GpuDepthStencilState& state) override;
    void SetRasterState(const GpuRasterState& state) override;
    void SetSamplerState(int stage, const GpuSamplerState& state) override;
    void SetTexture(int stage, GpuTexture texture) override;

    GpuBuffer CreateBuffer(GpuBufferKind kind, size_t size, bool dynamic) override;
    void DestroyBuffer(GpuBuffer buffer) override;
    void UpdateBuffer(GpuBuffer buffer, const void* data, size_t size) override;
    void* MapBuffer(GpuBuffer buffer, size_t offset, size_t size, GpuMap mode) override;
    void UnmapBuffer(GpuBuffer buffer) override;
    void SetConstants(GpuStage stage, int slot, GpuBuffer buffer) override;
    GpuShader CreateShader(GpuStage stage, const std::string& source, std::string* error) override;
    void DestroyShader(GpuShader shader) override;
    GpuProgram CreateProgram(GpuShader vertex, GpuShader pixel, std::string* error) override;
    void DestroyProgram(GpuProgram program) override;
    GpuInputLayout CreateInputLayout(GpuProgram program, std::span<const GpuInputElement> elements) override;
    void DestroyInputLayout(GpuInputLayout layout) override;
    void SetProgram(GpuProgram program) override;
    void SetInputLayout(GpuInputLayout layout) override;
    void SetVertexBuffer(GpuBuffer buffer, int stride, size_t offset) override;
    void Draw(GpuTopology topology, int vertexCount, int firstVertex) override;

  private:
    struct Texture {
        bool inUse = false;
        GLuint name = 0;
        GLuint framebuffer = 0; // with this texture alone, for copies
        bool untouched = false; // a depth buffer: nothing was written since it was cleared to 1 and 0
        GpuTextureDescription description;
    };
    struct Buffer {
        bool inUse = false;
        GLuint name = 0;
        size_t size = 0;
        bool dynamic = false;
    };
    struct Shader {
        bool inUse = false;
        GLuint name = 0;
        bool numbersVertices = false; // it reads gl_VertexID
    };
    struct Program {
        bool inUse = false;
        GLuint name = 0;
        bool numbersVertices = false;
    };
    struct InputLayout {
        bool inUse = false;
        GLuint name = 0;
        GpuBuffer buffer = GpuBuffer::none; // what it reads at the moment
        int stride = 0;
        size_t offset = 0;
    };
    struct TargetFramebuffer {
        GpuTargets targets;
        GLuint name = 0;
    };

    void ReadCapabilities();
    void SetFixedState();
    GpuResult TakeErrors();
    bool DrawsIntoBackBuffer() const { return framebuffer == 0; }
    GpuRect ToBackBuffer(const GpuRect& area) const;
    GpuRect ToTarget(const GpuRect& area) const;
    GLuint MakeColourTarget(const GpuTextureDescription& description);
    GLuint FramebufferOfTexture(Texture& texture);
    GLuint FramebufferOfTargets(const GpuTargets& targets);
    void ForgetFramebuffersOf(GpuTexture texture);
    void SendViewportAndScissor();

    SDL_Window* window = nullptr;
    void* context = nullptr;
    OpenGLFunctions gl;
    GpuCapabilities capabilities;
    GpuResult lastResult = GpuResult::ok;
    int backWidth = 0, backHeight = 0;
    int swapInterval = -1; // as last asked for; -1 when unknown
    float largestAnisotropy = 1;

    GpuObjects<Texture, GpuTexture> textures;
    GpuObjects<Buffer, GpuBuffer> buffers;
    GpuObjects<Shader, GpuShader> shaders;
    GpuObjects<Program, GpuProgram> programs;
    GpuObjects<InputLayout, GpuInputLayout> layouts;
    std::vector<TargetFramebuffer> framebuffers;

    GpuTargets targets;
    GLuint framebuffer = 0;
    bool targetsHaveSamples = false, multisampling = false;
    GpuRect viewport, scissor;
    GpuBlendState blend;
    GpuDepthStencilState depthStencil;
    GpuRasterState raster;
    std::array<GpuSamplerState, GPU_TEXTURE_STAGES> samplerStates;
    std::array<GLuint, GPU_TEXTURE_STAGES> samplers{};
    std::array<GpuTexture, GPU_TEXTURE_STAGES> boundTextures{};

    GpuProgram program = GpuProgram::none, boundProgram = GpuProgram::none;
    GpuInputLayout layout = GpuInputLayout::none, boundLayout = GpuInputLayout::none;
    GpuBuffer vertexBuffer = GpuBuffer::none;
    int vertexStride = 0;
    size_t vertexOffset = 0;
};

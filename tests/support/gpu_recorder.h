// A graphics device without graphics, for tests and for measuring what drawing costs the engine itself. It
// keeps a list of all that it was told, with the state and the vertices of every draw, and can play a lost
// device. What a real driver would forgive or crash on, such as a draw from a buffer that is gone, ends in
// `mistakes`.
#pragma once

#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "host/gpu/gpu_device.h"

struct GpuRecordedDraw {
    GpuTopology topology = GpuTopology::points;
    int vertexCount = 0;
    GpuProgram program = GpuProgram::none;
    GpuInputLayout layout = GpuInputLayout::none;
    GpuTargets targets;
    GpuRect viewport, scissor;
    GpuBlendState blend;
    GpuDepthStencilState depthStencil;
    GpuRasterState raster;
    std::array<GpuTexture, GPU_TEXTURE_STAGES> textures{};
    int stride = 0;
    std::vector<uint8_t> vertices;

    template<typename Vertex> std::vector<Vertex> As() const {
        std::vector<Vertex> result(vertices.size() / sizeof(Vertex));
        if (!result.empty()) std::memcpy(result.data(), vertices.data(), result.size() * sizeof(Vertex));
        return result;
    }
};

class GpuRecorder final : public GpuDevice {
  public:
    bool recording = true;          // off: calls are only counted
    std::vector<std::string> calls; // one line each, "blend on 5 6 5 6 mask 15"
    std::vector<GpuRecordedDraw> draws;
    std::vector<std::string> mistakes;
    uint64_t drawCount = 0;
    uint64_t vertexCount = 0;
    int presentCount = 0;
    int openCount = 0;

    int largestTexture = 16384;
    std::vector<int> sampleCounts = {2, 4, 8};
    bool refuseToOpen = false;
    std::function<bool()>
        onVerticalBlank; // answers in the screen's place; without it there is nothing to wait for

    // The next Present answers `lost`; until the device is opened again everything that can fail does.
    void LoseDevice() { losing = true; }
    void ClearRecord();

    // What a constant buffer slot holds now, as a record of the caller's.
    template<typename Constants> Constants ConstantsAt(GpuStage stage, int slot) {
        Constants result{};
        if (Object* buffer = Find(uint32_t(constants[size_t(stage)][size_t(slot)]), Kind::buffer))
            std::memcpy(&result, buffer->bytes.data(), std::min(sizeof result, buffer->bytes.size()));
        return result;
    }
    const GpuTextureDescription* DescriptionOf(GpuTexture texture);

    bool Open(SDL_Window* window, int width, int height) override;
    void Close() override;
    bool IsOpen() const override { return open; }
    const GpuCapabilities& Capabilities() const override { return capabilities; }
    bool SupportsSamples(GpuFormat format, int samples) override;
    GpuResult LastResult() const override { return lastResult; }
    GpuResult Resize(int width, int height) override;
    GpuResult Present(int interval) override;
    bool WaitForVerticalBlank() override { return onVerticalBlank && onVerticalBlank(); }

    GpuTexture CreateTexture(const GpuTextureDescription& description) override;
    void DestroyTexture(GpuTexture texture) override;
    void WriteTexture(GpuTexture texture, int level, const GpuRect& area, const void* pixels,
                      int pitch) override;
    // Textures keep what was written, cleared and copied into them; what was drawn is not computed.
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
    enum class Kind { dead, texture, buffer, shader, program, layout };
    struct Object {
        Kind kind = Kind::dead;
        GpuTextureDescription texture{};
        std::vector<uint8_t> bytes{}; // of a buffer, or level 0 of a texture
        std::string source{};         // of a vertex shader, and of the program made with it
        bool dynamic = false, mapped = false;
        int drawnInFrame = -1;
    };

    uint32_t Add(Object object);
    Object* Find(uint32_t handle, Kind kind);
    // Notes a mistake when there is no such object.
    Object* Need(uint32_t handle, Kind kind, const char* call);
    void Destroy(uint32_t handle, Kind kind, const char* call);
    template<typename... Parts> void Note(const Parts&... parts);
    void Mistake(const std::string& text);
    bool CheckDraw(int vertexCount, int firstVertex, const Object* buffer);

    // Handles count up for ever, so that one of a lost device is never taken for a new object.
    std::vector<Object> objects;
    bool open = false, losing = false;
    GpuResult lastResult = GpuResult::ok;
    GpuCapabilities capabilities;
    GpuRecordedDraw state;
    GpuBuffer vertexBuffer = GpuBuffer::none;
    size_t vertexOffset = 0;
    std::array<std::array<GpuBuffer, GPU_CONSTANT_SLOTS>, 2> constants{};
};

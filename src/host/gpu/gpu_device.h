// The graphics processor as the engine sees it: textures, buffers, shaders, plain state descriptions and
// draws. graphics/ is its only user; it decides what is sent and when, this class only carries it out. There
// are two devices: OpenGL for the game, and a recorder for tests (gpu_recorder.h). Main thread only.
//
// Pictures are top row first for the caller, in textures and in the back buffer alike; x and y count from the
// upper left corner. Clip space has y upwards and depth 0 to 1, clockwise triangles are front faces.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct SDL_Window;

// Every object is named by a small handle; `none` is no object. Handles die with their device: after Close,
// and after a lost device, they mean nothing.
enum class GpuTexture : uint32_t { none = 0 };
enum class GpuBuffer : uint32_t { none = 0 };
enum class GpuShader : uint32_t { none = 0 };
enum class GpuProgram : uint32_t { none = 0 };
enum class GpuInputLayout : uint32_t { none = 0 };

// Failures are negative, as the engine's reports print them.
enum class GpuResult : int32_t {
    ok = 0,
    occluded = 0x087A0001, // nobody sees the window; not a failure
    failed = int32_t(0x80004005),
    outOfMemory = int32_t(0x8007000E),
    invalid = int32_t(0x80070057),
    lost = int32_t(0x887A0005),
};
inline bool Gpu_Failed(GpuResult result) { return int32_t(result) < 0; }

struct GpuRect {
    int x = 0, y = 0, width = 0, height = 0;
    bool operator==(const GpuRect&) const = default;
};

struct GpuCapabilities {
    std::string adapter; // its name, as the driver gives it
    std::string driver;  // the driver's version text
    uint32_t vendorId = 0, deviceId = 0, subsystemId = 0, revision = 0;
    uint64_t videoMemory = 0, systemMemory = 0, sharedMemory = 0; // bytes; 0 where the driver does not tell
    int largestTexture = 0;
    bool software = false; // the picture is computed by the processor
};

// --- textures ---------------------------------------------------------------------------------------------

enum class GpuFormat : uint8_t {
    rgba8,           // bytes red, green, blue, alpha
    rgb565,          // 16 bits, red on top
    depth24Stencil8, // for targets only
};
inline int Gpu_BytesPerPixel(GpuFormat format) { return format == GpuFormat::rgb565 ? 2 : 4; }

struct GpuTextureDescription {
    int width = 0, height = 0;
    int levels = 1;
    int samples = 1; // above 1: a target that is read only through Resolve
    GpuFormat format = GpuFormat::rgba8;
    bool target = false;
};

constexpr int GPU_TEXTURE_STAGES = 8;
constexpr int GPU_COLOUR_TARGETS = 4;

struct GpuTargets {
    std::array<GpuTexture, GPU_COLOUR_TARGETS> colour{};
    GpuTexture depth = GpuTexture::none;
    bool operator==(const GpuTargets&) const = default;
};

// --- state ------------------------------------------------------------------------------------------------
// The numbers are those that games use.

enum class GpuBlendFactor : uint8_t {
    zero = 1,
    one,
    sourceColour,
    inverseSourceColour,
    sourceAlpha,
    inverseSourceAlpha,
    destinationAlpha,
    inverseDestinationAlpha,
    destinationColour,
    inverseDestinationColour,
    sourceAlphaSaturated,
    constant = 14, // the constant is always zero
    inverseConstant,
};

enum class GpuCompare : uint8_t {
    never = 1,
    less,
    equal,
    lessOrEqual,
    greater,
    notEqual,
    greaterOrEqual,
    always
};

enum class GpuStencilAction : uint8_t {
    keep = 1,
    zero,
    replace,
    incrementClamped,
    decrementClamped,
    invert,
    increment,
    decrement,
};

struct GpuBlendState {
    bool enabled = false;
    GpuBlendFactor source = GpuBlendFactor::one, destination = GpuBlendFactor::zero;
    GpuBlendFactor sourceAlpha = GpuBlendFactor::one, destinationAlpha = GpuBlendFactor::zero;
    uint8_t writeMask = 15; // bits red, green, blue, alpha
    bool operator==(const GpuBlendState&) const = default;
};

struct GpuDepthStencilState {
    bool depthTest = false, depthWrite = false;
    GpuCompare depthCompare = GpuCompare::lessOrEqual;
    bool stencilTest = false;
    GpuCompare stencilCompare = GpuCompare::always;
    GpuStencilAction stencilFail = GpuStencilAction::keep;
    GpuStencilAction depthFail = GpuStencilAction::keep;
    GpuStencilAction pass = GpuStencilAction::keep;
    uint8_t reference = 0, readMask = 0xFF, writeMask = 0xFF;
    bool operator==(const GpuDepthStencilState&) const = default;
};

enum class GpuCull : uint8_t { none, front, back };

struct GpuRasterState {
    bool wireframe = false;
    GpuCull cull = GpuCull::none;
    bool operator==(const GpuRasterState&) const = default;
};

struct GpuSamplerState {
    bool linearMin = false, linearMag = false, linearMip = false, anisotropic = false;
    bool clampU = true, clampV = true; // else the picture repeats
    float lodBias = 0, lowestLod = 0, highestLod = 1000;
    int largestAnisotropy = 1;
    bool operator==(const GpuSamplerState&) const = default;
};

// --- buffers and shaders ----------------------------------------------------------------------------------

enum class GpuBufferKind : uint8_t { vertex, constant };
enum class GpuMap : uint8_t {
    discard,     // the old contents are given up, so that nothing waits for draws that still read them
    noOverwrite, // the caller promises to leave alone what earlier draws read
};

enum class GpuStage : uint8_t { vertex, pixel };
// Constant buffers per stage. In a shader's source, slot n of the vertex stage is uniform block binding n,
// slot n of the pixel stage is binding GPU_CONSTANT_SLOTS + n (std140 layout).
constexpr int GPU_CONSTANT_SLOTS = 14;

enum class GpuElementType : uint8_t { float1, float2, float3, float4, unormByte4, byte4 };

// One input of the vertex shader: the shader names it by semantic and index, as in POSITION0 or TEXCOORD1.
struct GpuInputElement {
    std::string semantic;
    int index = 0;
    GpuElementType type = GpuElementType::float4;
    int offset = 0; // in the vertex
};

enum class GpuTopology : uint8_t { points = 1, lines, LINE_STRIP, triangles, TRIANGLE_STRIP };

// --- the device -------------------------------------------------------------------------------------------

class GpuDevice {
  public:
    virtual ~GpuDevice() = default;

    // Opens the device and its back buffer on a window. A failed Open leaves the device closed and says why
    // in the log; a device that is open already is closed first.
    virtual bool Open(SDL_Window* window, int width, int height) = 0;
    virtual void Close() = 0; // frees every object
    virtual bool IsOpen() const = 0;
    virtual const GpuCapabilities& Capabilities() const = 0;
    virtual bool SupportsSamples(GpuFormat format, int samples) = 0;
    // How the last call that can fail went: Open, Resize, the Create calls, Map, Read and Present.
    virtual GpuResult LastResult() const = 0;

    virtual GpuResult Resize(int width, int height) = 0; // the back buffer, to the window's client size
    // Shows the back buffer after `interval` vertical blanks, 0 at once. Its contents are undefined
    // afterwards.
    virtual GpuResult Present(int interval) = 0;
    // False when this system cannot wait for the blank by itself; nothing has been waited for then.
    virtual bool WaitForVerticalBlank() = 0;

    virtual GpuTexture CreateTexture(const GpuTextureDescription& description) = 0;
    virtual void DestroyTexture(GpuTexture texture) = 0;
    // `pitch` is the length of one row of `pixels` in bytes. The rectangle must lie inside the level.
    virtual void WriteTexture(GpuTexture texture, int level, const GpuRect& area, const void* pixels,
                              int pitch) = 0;
    // Reads level 0 of a texture, or the back buffer for `none`. Waits for the device.
    virtual bool ReadTexture(GpuTexture texture, const GpuRect& area, void* pixels, int pitch) = 0;
    virtual void ResolveTexture(GpuTexture destination, GpuTexture multisampled) = 0;
    // Copies pixels as they are, stretched where the sizes differ. `none` as destination is the back buffer.
    // No state but the copy's own applies to it.
    virtual void Blit(GpuTexture destination, const GpuRect& to, GpuTexture source, const GpuRect& from,
                      bool linear) = 0;

    // Without any colour or depth target the back buffer is drawn into.
    virtual void SetTargets(const GpuTargets& targets) = 0;
    // Clears take the whole target, whatever viewport, masks and tests say.
    virtual void ClearColour(int slot, const std::array<float, 4>& colour) = 0;
    virtual void ClearDepthStencil(float depth, int stencil) = 0;
    virtual void SetViewport(const GpuRect& area) = 0;
    virtual void SetScissor(const GpuRect& area) = 0;

    virtual void SetBlendState(const GpuBlendState& state) = 0;
    virtual void SetDepthStencilState(const GpuDepthStencilState& state) = 0;
    virtual void SetRasterState(const GpuRasterState& state) = 0;
    virtual void SetSamplerState(int stage, const GpuSamplerState& state) = 0;
    virtual void SetTexture(int stage, GpuTexture texture) = 0;

    virtual GpuBuffer CreateBuffer(GpuBufferKind kind, size_t size, bool dynamic) = 0;
    virtual void DestroyBuffer(GpuBuffer buffer) = 0;
    virtual void UpdateBuffer(GpuBuffer buffer, const void* data, size_t size) = 0; // from its start
    // Room for `size` bytes at `offset` of a dynamic buffer, or null. Must be unmapped before the next draw.
    virtual void* MapBuffer(GpuBuffer buffer, size_t offset, size_t size, GpuMap mode) = 0;
    virtual void UnmapBuffer(GpuBuffer buffer) = 0;
    virtual void SetConstants(GpuStage stage, int slot, GpuBuffer buffer) = 0;

    // `source` is GLSL. What the compiler complains about goes to `error` where one is given.
    virtual GpuShader CreateShader(GpuStage stage, const std::string& source,
                                   std::string* error = nullptr) = 0;
    virtual void DestroyShader(GpuShader shader) = 0;
    virtual GpuProgram CreateProgram(GpuShader vertex, GpuShader pixel, std::string* error = nullptr) = 0;
    virtual void DestroyProgram(GpuProgram program) = 0;
    // Fails when the program reads an input that the elements do not hold. Elements that it does not read are
    // skipped.
    virtual GpuInputLayout CreateInputLayout(GpuProgram program,
                                             std::span<const GpuInputElement> elements) = 0;
    virtual void DestroyInputLayout(GpuInputLayout layout) = 0;

    virtual void SetProgram(GpuProgram program) = 0;
    virtual void SetInputLayout(GpuInputLayout layout) = 0;
    virtual void SetVertexBuffer(GpuBuffer buffer, int stride, size_t offset) = 0;
    virtual void Draw(GpuTopology topology, int vertexCount, int firstVertex = 0) = 0;
};

std::unique_ptr<GpuDevice> Gpu_CreateOpenGL();

// --- the built-in shaders ---------------------------------------------------------------------------------

// The four programs that draw when a game has set no shader of its own. Their constant buffers:
// vertex 0: world, world x view, world x view x projection (row vectors, 64 bytes each);
// vertex 1: lighting on, fog on (integers), fog start, 1 / fog range;
// vertex 2 (lit only): ambient colour, 8 directional lights, 8 point lights, each vector, range, colour;
// pixel 0: fog on (integer), fog colour, alpha test on (integer), alpha reference.
enum class GpuBuiltinShader : uint8_t {
    colour,   // POSITION, COLOR
    textured, // POSITION, COLOR, TEXCOORD
    unlit,    // POSITION, NORMAL, COLOR, TEXCOORD
    lit,      // as unlit, with the lights
};
// What a draw can have switched on. Every pixel pays for it, which a software renderer feels, so each set of
// them has programs of its own.
enum GpuShaderFeature : uint8_t {
    SHADER_FOG = 1,
    SHADER_ALPHA_TEST = 2,
    SHADER_TEXEL_NUDGE = 4, // for pictures that are not smoothed
    SHADER_SHAPES = 8,      // for textured draws: vertices whose u is GPU_NO_TEXTURE have a colour alone
};
constexpr size_t SHADER_FEATURE_SETS = 16;
constexpr float GPU_NO_TEXTURE = -16777216; // so far out, texture coordinates have no fractions any more
std::string Gpu_BuiltinShaderSource(GpuBuiltinShader shader, GpuStage stage, uint8_t features);

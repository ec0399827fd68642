// What the fixed part of the graphics device does with pixels: blending, depth and stencil, culling, alpha
// test, fog, lighting, colour mask and samplers. Everybody sets numbers here; the batcher sends what changed
// right before it draws, so that setting a state and setting it back costs nothing.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

enum RenderState : int {
    rsDepthTest = 1,
    rsFillMode = 2, // 1 or 2 wireframe
    rsDepthWrite = 4,
    rsAlphaTest = 5,
    rsSourceBlend = 6,
    rsDestinationBlend = 7,
    rsCullMode = 8, // 1 front, 2 back; clockwise is front
    rsDepthCompare = 9,
    rsAlphaReference = 10,
    rsAlphaCompare = 11, // kept for game code, the test itself is always "greater"
    rsBlend = 12,
    rsFog = 13,
    rsFogColour = 15,
    rsFogStart = 17, // float bits
    rsFogEnd = 18,   // float bits
    rsLighting = 21,
    rsColourMask = 24, // bits red, green, blue, alpha
    rsStencilTest = 25,
    rsStencilFail = 26,
    rsStencilDepthFail = 27,
    rsStencilPass = 28,
    rsStencilCompare = 29,
    rsStencilReference = 30,
    rsStencilReadMask = 31,
    rsStencilWriteMask = 32,
    rsSeparateAlpha = 33, // kept for game code, alpha always has its own factors
    rsSourceBlendAlpha = 34,
    rsDestinationBlendAlpha = 35,
};
constexpr int RenderStateCount = 36;

enum SamplerState : int {
    ssMagFilter,
    ssMinFilter,
    ssAddressU, // 0 repeat, else clamp
    ssAddressV,
    ssMipFilter,  // 0 point, 1 linear, 2 anisotropic
    ssLowestMip,  // float bits
    ssHighestMip, // float bits
    ssMipBias,    // float bits
    ssMaxAnisotropy,
    ssMipEnable, // 0 off, 1 on, 2 for textures marked for it
};
constexpr int SamplerStateCount = 10;
constexpr int SamplerStages = 8;

class RenderStateManager {
  public:
    void SetRenderState(int state, int value);
    int GetRenderState(int state) const; // 0 out of range
    void SetSamplerState(int stage, int kind, int value);
    int GetSamplerState(int stage, int kind) const;
    int GetDeviceSamplerState(int stage, int kind) const; // as last sent

    bool IsDirty() const { return anyDirty != 0; }
    void Flush();    // sends what changed
    void ApplyAll(); // sends everything
    void SetDefaults();

    void PushState();
    void PopState();

    // The values of states 1 to 35, for the debugger.
    std::array<int32_t, RenderStateCount - 1> DebugState() const;

  private:
    struct Values {
        std::array<int32_t, RenderStateCount> render{};
        std::array<int32_t, SamplerStages * SamplerStateCount> sampler{};
    };
    void UpdateAnyDirty();

    Values current, sent;
    uint64_t renderDirty = 0;
    std::array<uint64_t, 2> samplerDirty{};
    uint64_t anyDirty = 0;
    std::array<Values, 32> stack{};
    int depth = 0;
};
extern RenderStateManager RenderStates;

// Back to how a game starts, textures and device included.
void GR_ResetGpuState();
// The particle systems' ways to blend: 1 additive, 2 and 3 darkening, any other normal.
void GR_SetBlendPreset(int kind);
void GR_SetTextureInterpolation(bool on);
bool GR_GetTextureInterpolation();
void GR_SetLighting(bool on);
// Plain 2D drawing in window pixels, for what lies over the game's picture; Pop puts everything back.
void GR_PushOverlayState();
void GR_PopOverlayState();

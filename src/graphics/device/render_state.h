// What the fixed part of the graphics device does with pixels: blending, depth and stencil, culling, alpha
// test, fog, lighting, colour mask and samplers. Everybody sets numbers here; the batcher sends what changed
// right before it draws, so that setting a state and setting it back costs nothing.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

enum RenderState : int {
    RS_DEPTH_TEST = 1,
    RS_FILL_MODE = 2, // 1 or 2 wireframe
    RS_DEPTH_WRITE = 4,
    RS_ALPHA_TEST = 5,
    RS_SOURCE_BLEND = 6,
    RS_DESTINATION_BLEND = 7,
    RS_CULL_MODE = 8, // 1 front, 2 back; clockwise is front
    RS_DEPTH_COMPARE = 9,
    RS_ALPHA_REFERENCE = 10,
    RS_ALPHA_COMPARE = 11, // kept for game code, the test itself is always "greater"
    RS_BLEND = 12,
    RS_FOG = 13,
    RS_FOG_COLOUR = 15,
    RS_FOG_START = 17, // float bits
    RS_FOG_END = 18,   // float bits
    RS_LIGHTING = 21,
    RS_COLOUR_MASK = 24, // bits red, green, blue, alpha
    RS_STENCIL_TEST = 25,
    RS_STENCIL_FAIL = 26,
    RS_STENCIL_DEPTH_FAIL = 27,
    RS_STENCIL_PASS = 28,
    RS_STENCIL_COMPARE = 29,
    RS_STENCIL_REFERENCE = 30,
    RS_STENCIL_READ_MASK = 31,
    RS_STENCIL_WRITE_MASK = 32,
    RS_SEPARATE_ALPHA = 33, // kept for game code, alpha always has its own factors
    RS_SOURCE_BLEND_ALPHA = 34,
    RS_DESTINATION_BLEND_ALPHA = 35,
};
constexpr int RENDER_STATE_COUNT = 36;

enum SamplerState : int {
    SS_MAG_FILTER,
    SS_MIN_FILTER,
    SS_ADDRESS_U, // 0 repeat, else clamp
    SS_ADDRESS_V,
    SS_MIP_FILTER,  // 0 point, 1 linear, 2 anisotropic
    SS_LOWEST_MIP,  // float bits
    SS_HIGHEST_MIP, // float bits
    SS_MIP_BIAS,    // float bits
    SS_MAX_ANISOTROPY,
    SS_MIP_ENABLE, // 0 off, 1 on, 2 for textures marked for it
};
constexpr int SAMPLER_STATE_COUNT = 10;
constexpr int SAMPLER_STAGES = 8;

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
    std::array<int32_t, RENDER_STATE_COUNT - 1> DebugState() const;

  private:
    struct Values {
        std::array<int32_t, RENDER_STATE_COUNT> render{};
        std::array<int32_t, SAMPLER_STAGES * SAMPLER_STATE_COUNT> sampler{};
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

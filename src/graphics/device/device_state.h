// The graphics folder's own side of the render state: the values as the device is to have them, grouped the
// way the device takes them. RenderStateManager writes them; the draw submission calls StateManager_Apply
// before each draw, which sends the groups that changed. Passes of the engine that must not disturb the
// game's states write here directly and put the saved block back.
#pragma once

#include <cstdint>

enum StateGroup : uint32_t {
    GROUP_MATRICES = 0x1,
    GROUP_BLEND = 0x2,
    GROUP_DEPTH_STENCIL = 0x4,
    GROUP_RASTER = 0x8,
    GROUP_SAMPLER0 = 0x10, // shifted by the stage
    GROUP_ALL_SAMPLERS = 0xFF0,
    GROUP_PIXEL_CONSTANTS = 0x1000,
    GROUP_FOG_AND_LIGHTING = 0x2000,
    GROUP_LIGHTS = 0x4000,
    GROUP_ALL_CONSTANTS = GROUP_MATRICES | GROUP_PIXEL_CONSTANTS | GROUP_FOG_AND_LIGHTING | GROUP_LIGHTS,
};

void StateManager_MarkDirty(uint32_t groups);
// `builtin`: one of the built-in shaders draws, which read the constants; game shaders have their own.
void StateManager_Apply(bool builtin);
// Forgets what the device was given; it gets everything again.
void StateManager_ReleaseAll();

void RenderState_Apply(int state, int value);
void SamplerState_Apply(int stage, int kind, int value);
void RenderState_SetDefaults();
void RenderState_SaveBlock();
void RenderState_RestoreBlock();
// Whether the target is laid over other pictures later. Its alpha then tells how much of them is covered.
void RenderState_SetTargetIsLayer(bool isLayer);
bool RenderState_IsLit();
uint8_t RenderState_ShaderFeatures(); // what pixels need of the built-in shaders, see GpuShaderFeature

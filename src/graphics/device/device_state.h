// The graphics folder's own side of the render state: the values as the device is to have them, grouped the
// way the device takes them. RenderStateManager writes them; the draw submission calls StateManager_Apply
// before each draw, which sends the groups that changed. Passes of the engine that must not disturb the
// game's states write here directly and put the saved block back.
#pragma once

#include <cstdint>

enum StateGroup : uint32_t {
    groupMatrices = 0x1,
    groupBlend = 0x2,
    groupDepthStencil = 0x4,
    groupRaster = 0x8,
    groupSampler0 = 0x10, // shifted by the stage
    groupAllSamplers = 0xFF0,
    groupPixelConstants = 0x1000,
    groupFogAndLighting = 0x2000,
    groupLights = 0x4000,
    groupAllConstants = groupMatrices | groupPixelConstants | groupFogAndLighting | groupLights,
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
bool RenderState_IsLit();
bool RenderState_IsFoggy();

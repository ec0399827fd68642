// The batcher's lower half: one draw with the right program, input layout and device state. Only the batcher
// calls it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/gpu/gpu_device.h"

int VertexFormat_GetStride(uint32_t format); // bytes of one vertex

// What the engine's own shaders may leave out, or have to look at.
struct VertexTraits {
    bool hasShapes = false;    // some have GPU_NO_TEXTURE
    bool needsNoNudge = false; // sharp pictures keep to their texels by their corners, see texel_nudge.h
};
void VertexBuilder_Draw(int kind, int vertexCount, size_t offset, uint32_t format, GpuBuffer buffer,
                        VertexTraits traits = {});

void BuiltinShaders_Create();
void BuiltinShaders_Release();

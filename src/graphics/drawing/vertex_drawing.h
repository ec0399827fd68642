// The batcher's lower half: one draw with the right program, input layout and device state. Only the batcher
// calls it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/gpu/gpu_device.h"

int VertexFormat_GetStride(uint32_t format); // bytes of one vertex
struct VertexTraits {
    bool hasShapes = false; // some vertices have GPU_NO_TEXTURE
    bool nudged = false;    // they have what keeps sharp pictures to their texels, see texel_nudge.h
};
void VertexBuilder_Draw(int kind, int vertexCount, size_t offset, uint32_t format, GpuBuffer buffer,
                        VertexTraits traits = {});

void BuiltinShaders_Create();
void BuiltinShaders_Release();

// The batcher's lower half: one draw with the right program, input layout and device state. Only the batcher
// calls it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/gpu/gpu_device.h"

int VertexFormat_GetStride(uint32_t format); // bytes of one vertex
// `hasShapes`: some vertices have GPU_NO_TEXTURE.
void VertexBuilder_Draw(int kind, int vertexCount, size_t offset, uint32_t format, GpuBuffer buffer,
                        bool hasShapes = false);

void BuiltinShaders_Create();
void BuiltinShaders_Release();

// Games bring their shaders compiled to DXBC, and the device takes GLSL: this is the way from one to the
// other, for vertex and pixel stages of shader models 4.0 to 5.0. The bytes may be anything; what is damaged,
// or uses something that the device does not have, is refused.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "host/gpu/gpu_device.h"

// The source that GpuDevice::CreateShader takes. Empty when the stage is refused; `problem` then says why.
std::string Dxbc_Translate(std::span<const uint8_t> container, GpuStage stage, std::string& problem);

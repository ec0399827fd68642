// The one report of failures of the graphics device.
#pragma once

#include "host/gpu/gpu_device.h"

// Say after every call that can fail: GR_CHECK(result, "GR_D3D_Device->CreateBuffer"). Tells the player once;
// after a lost device it stays silent until the device is made again.
void GR_CheckHResult(GpuResult result, const char* call, const char* file, int line);
#define GR_CHECK(result, call) GR_CheckHResult(result, call, __FILE__, __LINE__)

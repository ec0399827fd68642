// Eight lights, the ambient colour and the lighting switch. Game shaders read the script side through their
// built-in uniforms, the built-in lit shader reads the device side through its constant buffer.
#pragma once

#include <array>
#include <cstdint>

constexpr int LIGHT_COUNT = 8;

using LightVector = std::array<float, 4>;

struct ScriptLight {
    LightVector direction{};        // away from where the light shines, and 1; zero for a point light
    LightVector positionAndRange{}; // zero for a directional light
    LightVector colour{};
    float enabled = 0; // 1 or 0
    int kind = 0;      // 0 directional, 1 point
};

struct ScriptLighting {
    std::array<ScriptLight, LIGHT_COUNT> lights;
    uint32_t ambient = 0xFFFFFFFF;
    bool enabled = false;
};
extern ScriptLighting GameLighting;

struct DeviceLight {
    int kind = 0;
    std::array<float, 3> vector{}; // the direction as given, or the position
    float range = 0;
    LightVector colour{};
    bool enabled = false;
};

struct DeviceLighting {
    std::array<DeviceLight, LIGHT_COUNT> lights;
    LightVector ambient{0, 0, 0, 1};
};
const DeviceLighting& GR_Lights();

void GR_Light_SetDirectional(uint32_t index, float dx, float dy, float dz, uint32_t colour);
void GR_Light_SetPoint(uint32_t index, float x, float y, float z, float range, uint32_t colour);
void GR_Light_Enable(uint32_t index, bool on);
void GR_Light_SetAmbient(uint32_t colour);

#include "graphics/view/lights.h"

#include "core/start_value.h"
#include "graphics/colours.h"
#include "graphics/device/device_state.h"
#include "graphics/drawing/vertex_batcher.h"

ScriptLighting GameLighting;

namespace {

DeviceLighting lighting;
const StartValue LightsAtStart(GameLighting, lighting);

// What is in the open batch was lit by the lights as they were.
DeviceLight& Change(uint32_t index) {
    VertexBuilder_Flush();
    StateManager_MarkDirty(GROUP_LIGHTS);
    return lighting.lights[index];
}

LightVector OpaqueColour(uint32_t colour) { return Colour_ToFloats(colour | 0xFF000000); }

} // namespace

const DeviceLighting& GR_Lights() { return lighting; }

void GR_Light_SetDirectional(uint32_t index, float dx, float dy, float dz, uint32_t colour) {
    if (index >= LIGHT_COUNT) return;
    DeviceLight& light = Change(index);
    light.kind = 0;
    light.vector = {dx, dy, dz};
    light.colour = OpaqueColour(colour);
}

void GR_Light_SetPoint(uint32_t index, float x, float y, float z, float range, uint32_t colour) {
    if (index >= LIGHT_COUNT) return;
    DeviceLight& light = Change(index);
    light.kind = 1;
    light.vector = {x, y, z};
    light.range = range;
    light.colour = OpaqueColour(colour);
}

void GR_Light_Enable(uint32_t index, bool on) {
    if (index < LIGHT_COUNT) Change(index).enabled = on;
}

void GR_Light_SetAmbient(uint32_t colour) {
    VertexBuilder_Flush();
    lighting.ambient = OpaqueColour(colour);
    StateManager_MarkDirty(GROUP_LIGHTS);
}

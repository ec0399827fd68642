#include "graphics/device/device_state.h"

#include <algorithm>
#include <array>
#include <bit>

#include "core/game_format.h"
#include "graphics/colours.h"
#include "graphics/device/device.h"
#include "graphics/device/device_errors.h"
#include "graphics/device/render_state.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/upcalls.h"
#include "graphics/view/lights.h"
#include "graphics/view/matrices.h"

namespace {

// The values as game code numbers them. They are looked over when a group goes to the device.
struct StateBlock {
    int sourceBlend = 1, destinationBlend = 0, sourceBlendAlpha = 1, destinationBlendAlpha = 0;
    bool blend = false;
    int colourMask = 15;
    bool depthTest = false, depthWrite = false;
    int depthCompare = 4;
    bool stencilTest = false;
    int stencilFail = 1, stencilDepthFail = 1, stencilPass = 1, stencilCompare = 8;
    int stencilReference = 0, stencilReadMask = -1, stencilWriteMask = -1;
    int fillMode = 3, cullMode = 0;
    bool lighting = false, fog = false;
    uint32_t fogColour = 0;
    float fogStart = 0, fogEnd = 1;
    bool alphaTest = false;
    int alphaReference = 0;
    std::array<std::array<int32_t, SamplerStateCount - 1>, SamplerStages> samplers{};
};

StateBlock block, savedBlock;
uint32_t dirty = ~0u;

constexpr uint32_t groupAllState = groupBlend | groupDepthStencil | groupRaster | groupAllSamplers |
                                   groupPixelConstants | groupFogAndLighting;

// --- what the device is told ------------------------------------------------------------------------------

GpuBlendFactor ColourFactor(int factor) {
    bool known = (factor >= 2 && factor <= 11) || factor == 14 || factor == 15;
    return known ? GpuBlendFactor(factor) : GpuBlendFactor::zero;
}

// A colour factor on the alpha channel means the alpha of that colour.
GpuBlendFactor AlphaFactor(int factor) {
    switch (factor) {
    case 2:
        return GpuBlendFactor::one;
    case 3:
    case 5:
        return GpuBlendFactor::sourceAlpha;
    case 4:
    case 6:
        return GpuBlendFactor::inverseSourceAlpha;
    case 7:
    case 9:
        return GpuBlendFactor::destinationAlpha;
    case 8:
    case 10:
        return GpuBlendFactor::inverseDestinationAlpha;
    case 11:
    case 14:
    case 15:
        return GpuBlendFactor(factor);
    default:
        return GpuBlendFactor::zero;
    }
}

GpuCompare Compare(int number) {
    return number >= 1 && number <= 7 ? GpuCompare(number) : GpuCompare::always;
}

GpuStencilAction Action(int number) {
    return number >= 2 && number <= 8 ? GpuStencilAction(number) : GpuStencilAction::keep;
}

void SendBlend(GpuDevice& device) {
    device.SetBlendState({.enabled = block.blend,
                          .source = ColourFactor(block.sourceBlend),
                          .destination = ColourFactor(block.destinationBlend),
                          .sourceAlpha = AlphaFactor(block.sourceBlendAlpha),
                          .destinationAlpha = AlphaFactor(block.destinationBlendAlpha),
                          .writeMask = uint8_t(block.colourMask & 15)});
}

void SendDepthStencil(GpuDevice& device) {
    device.SetDepthStencilState({.depthTest = block.depthTest,
                                 .depthWrite = block.depthWrite,
                                 .depthCompare = Compare(block.depthCompare),
                                 .stencilTest = block.stencilTest,
                                 .stencilCompare = Compare(block.stencilCompare),
                                 .stencilFail = Action(block.stencilFail),
                                 .depthFail = Action(block.stencilDepthFail),
                                 .pass = Action(block.stencilPass),
                                 .reference = uint8_t(block.stencilReference),
                                 .readMask = uint8_t(block.stencilReadMask),
                                 .writeMask = uint8_t(block.stencilWriteMask)});
}

void SendRaster(GpuDevice& device) {
    GpuCull cull = block.cullMode == 1 ? GpuCull::front : block.cullMode == 2 ? GpuCull::back : GpuCull::none;
    device.SetRasterState({.wireframe = block.fillMode == 1 || block.fillMode == 2, .cull = cull});
}

void SendSampler(GpuDevice& device, int stage) {
    const auto& values = block.samplers[size_t(stage)];
    device.SetSamplerState(stage, {.linearMin = values[ssMinFilter] == 1,
                                   .linearMag = values[ssMagFilter] == 1,
                                   .linearMip = values[ssMipFilter] == 1,
                                   .anisotropic = values[ssMipFilter] == 2,
                                   .clampU = values[ssAddressU] != 0,
                                   .clampV = values[ssAddressV] != 0,
                                   .lodBias = std::bit_cast<float>(values[ssMipBias]),
                                   .lowestLod = std::bit_cast<float>(values[ssLowestMip]),
                                   .highestLod = std::bit_cast<float>(values[ssHighestMip]),
                                   .largestAnisotropy = values[ssMaxAnisotropy]});
}

// --- constants of the built-in shaders --------------------------------------------------------------------

struct FogAndLightingConstants {
    int32_t lighting, fog;
    float fogStart, fogPerUnit;
};

struct PixelConstants {
    int32_t fog;
    float fogRed, fogGreen, fogBlue;
    int32_t alphaTest;
    float alphaReference;
    float texelNudge;
    float unused;
};

struct LightConstants {
    struct Light {
        float vector[3];
        float range;
        float colour[4];
    };
    float ambient[4];
    Light directional[LightCount];
    Light point[LightCount];
};
static_assert(sizeof(FogAndLightingConstants) == 16 && sizeof(PixelConstants) == 32 &&
              sizeof(LightConstants) == 528);

struct ConstantBuffer {
    StateGroup group;
    GpuStage stage;
    int slot;
    GpuBuffer buffer = GpuBuffer::none;
};
ConstantBuffer matrixConstants{groupMatrices, GpuStage::vertex, 0};
ConstantBuffer fogAndLightingConstants{groupFogAndLighting, GpuStage::vertex, 1};
ConstantBuffer lightConstants{groupLights, GpuStage::vertex, 2};
ConstantBuffer pixelConstants{groupPixelConstants, GpuStage::pixel, 0};

template<typename Constants> void Send(GpuDevice& device, ConstantBuffer& place, const Constants& constants) {
    if (place.buffer == GpuBuffer::none) {
        place.buffer = device.CreateBuffer(GpuBufferKind::constant, sizeof constants, false);
        GR_CHECK(device.LastResult(), "GR_D3D_Device->CreateBuffer");
        if (place.buffer == GpuBuffer::none) return;
    }
    device.UpdateBuffer(place.buffer, &constants, sizeof constants);
    device.SetConstants(place.stage, place.slot, place.buffer);
}

LightConstants CollectLights() {
    constexpr LightConstants::Light Unlit = {{0, 1, 0}, 1, {0, 0, 0, 0}};
    LightConstants constants;
    const DeviceLighting& lighting = GR_Lights();
    std::copy(lighting.ambient.begin(), lighting.ambient.end(), constants.ambient);
    for (size_t i = 0; i < LightCount; i++) {
        const DeviceLight& light = lighting.lights[i];
        constants.directional[i] = constants.point[i] = Unlit;
        if (!light.enabled) continue;
        LightConstants::Light& entry = light.kind == 0 ? constants.directional[i] : constants.point[i];
        std::copy(light.vector.begin(), light.vector.end(), entry.vector);
        entry.range = light.range;
        std::copy(light.colour.begin(), light.colour.end(), entry.colour);
    }
    return constants;
}

// Corners are rounded to a 256th of a pixel, so half of that always reaches the right texel. A smooth filter
// needs none, and would mix a trace of the neighbour in.
float TexelNudge() { return block.samplers[0][ssMagFilter] == 1 ? 0 : 1.0f / 512; }

void SendConstants(GpuDevice& device) {
    if (dirty & groupMatrices) {
        const auto& all = GR_AllMatrices();
        Send(device, matrixConstants,
             std::array<Matrix, 3>{all[matrixWorld], all[matrixWorldView], all[matrixWorldViewProjection]});
    }
    if (dirty & groupFogAndLighting) {
        bool range = block.fogEnd > block.fogStart;
        Send(device, fogAndLightingConstants,
             FogAndLightingConstants{block.lighting, block.fog, block.fogStart,
                                     range ? 1 / (block.fogEnd - block.fogStart) : 1.0f});
    }
    if (dirty & groupLights) Send(device, lightConstants, CollectLights());
    if (dirty & groupPixelConstants) {
        std::array<float, 4> fog = Colour_ToFloats(block.fogColour);
        Send(device, pixelConstants,
             PixelConstants{block.fog, fog[0], fog[1], fog[2], block.alphaTest,
                            float(block.alphaReference) / 255, TexelNudge(), 0});
    }
}

} // namespace

// --- sending ----------------------------------------------------------------------------------------------

void StateManager_MarkDirty(uint32_t groups) { dirty |= groups; }

void StateManager_Apply(bool builtin) {
    if (!dirty || !GR_HasDevice()) return;
    GpuDevice& device = *GR_Device();
    if (builtin) SendConstants(device);
    if (dirty & groupBlend) SendBlend(device);
    if (dirty & groupDepthStencil) SendDepthStencil(device);
    if (dirty & groupRaster) SendRaster(device);
    if (dirty & groupAllSamplers)
        for (int stage = 0; stage < SamplerStages; stage++)
            if (dirty & uint32_t(groupSampler0) << stage) SendSampler(device, stage);
    dirty = builtin ? 0 : dirty & groupAllConstants;
}

void StateManager_ReleaseAll() {
    for (ConstantBuffer* constants :
         {&matrixConstants, &fogAndLightingConstants, &lightConstants, &pixelConstants}) {
        if (constants->buffer != GpuBuffer::none && GR_Device())
            GR_Device()->DestroyBuffer(constants->buffer);
        constants->buffer = GpuBuffer::none;
    }
    dirty = ~0u;
}

// --- the block --------------------------------------------------------------------------------------------

void RenderState_Apply(int state, int value) {
    bool on = value != 0;
    switch (state) {
    case rsDepthTest:
        block.depthTest = on;
        if (!LayersEnabled) block.depthWrite = on;
        break;
    case rsFillMode:
        block.fillMode = value;
        break;
    case rsDepthWrite:
        block.depthWrite = on;
        break;
    case rsAlphaTest:
        block.alphaTest = on;
        break;
    case rsSourceBlend:
        block.sourceBlend = value;
        break;
    case rsDestinationBlend:
        block.destinationBlend = value;
        break;
    case rsCullMode:
        block.cullMode = value;
        break;
    case rsDepthCompare:
        block.depthCompare = value;
        break;
    case rsAlphaReference:
        block.alphaReference = value;
        break;
    case rsBlend:
        block.blend = on;
        break;
    case rsFog:
        block.fog = on;
        break;
    case rsFogColour:
        block.fogColour = uint32_t(value);
        break;
    case rsFogStart:
        block.fogStart = std::bit_cast<float>(value);
        break;
    case rsFogEnd:
        block.fogEnd = std::bit_cast<float>(value);
        break;
    case rsLighting:
        block.lighting = on;
        break;
    case rsColourMask:
        block.colourMask = value;
        break;
    case rsStencilTest:
        block.stencilTest = on;
        break;
    case rsStencilFail:
        block.stencilFail = value;
        break;
    case rsStencilDepthFail:
        block.stencilDepthFail = value;
        break;
    case rsStencilPass:
        block.stencilPass = value;
        break;
    case rsStencilCompare:
        block.stencilCompare = value;
        break;
    case rsStencilReference:
        block.stencilReference = value;
        break;
    case rsStencilReadMask:
        block.stencilReadMask = value;
        break;
    case rsStencilWriteMask:
        block.stencilWriteMask = value;
        break;
    case rsSourceBlendAlpha:
        block.sourceBlendAlpha = value;
        break;
    case rsDestinationBlendAlpha:
        block.destinationBlendAlpha = value;
        break;
    default:
        return;
    }
    switch (state) {
    case rsFillMode:
    case rsCullMode:
        dirty |= groupRaster;
        break;
    case rsAlphaTest:
    case rsAlphaReference:
    case rsFogColour:
        dirty |= groupPixelConstants;
        break;
    case rsFog:
        dirty |= groupPixelConstants | groupFogAndLighting;
        break;
    case rsFogStart:
    case rsFogEnd:
    case rsLighting:
        dirty |= groupFogAndLighting;
        break;
    case rsSourceBlend:
    case rsDestinationBlend:
    case rsSourceBlendAlpha:
    case rsDestinationBlendAlpha:
    case rsBlend:
    case rsColourMask:
        dirty |= groupBlend;
        break;
    default:
        dirty |= groupDepthStencil;
        break;
    }
}

void SamplerState_Apply(int stage, int kind, int value) {
    if (stage < 0 || stage >= SamplerStages || kind < 0 || kind >= ssMipEnable) return;
    block.samplers[size_t(stage)][size_t(kind)] = value;
    if (stage == 0 && kind == ssMagFilter) dirty |= groupPixelConstants;
    // A stage without a texture gets its sampler when a texture is bound to it.
    if (GR_D3D_GetBoundTexture(stage)) dirty |= uint32_t(groupSampler0) << stage;
}

void RenderState_SetDefaults() {
    block.sourceBlend = block.sourceBlendAlpha = 2;
    block.destinationBlend = block.destinationBlendAlpha = 1;
    block.cullMode = 0;
    block.lighting = true;
    block.blend = false;
    block.depthTest = true;
    block.fillMode = 3;
    dirty |= groupAllState;
}

void RenderState_SaveBlock() { savedBlock = block; }

void RenderState_RestoreBlock() {
    block = savedBlock;
    dirty |= groupAllState;
}

bool RenderState_IsLit() { return block.lighting; }
bool RenderState_IsFoggy() { return block.fog; }

#include "graphics/device/device_state.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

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
    std::array<std::array<int32_t, SAMPLER_STATE_COUNT - 1>, SAMPLER_STAGES> samplers{};
};

StateBlock block, savedBlock;
bool targetIsLayer = false;
uint32_t dirty = ~0u;

constexpr uint32_t GROUP_ALL_STATE = GROUP_BLEND | GROUP_DEPTH_STENCIL | GROUP_RASTER | GROUP_ALL_SAMPLERS |
                                     GROUP_PIXEL_CONSTANTS | GROUP_FOG_AND_LIGHTING;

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

struct AlphaFactors {
    GpuBlendFactor source, destination;
};

// Black changes nothing then, and bright colours shine. What takes colour away cuts holes into a layer.
bool IsLight(GpuBlendFactor source, GpuBlendFactor destination) {
    using enum GpuBlendFactor;
    if (destination != inverseSourceColour) return destination == one;
    return source == one || source == sourceColour || source == sourceAlpha ||
           source == inverseDestinationColour;
}

// By the colour's factors, half transparent things in a layer would cover too little of what lies behind it,
// and light would cover it. Factors that game code has chosen for alpha stay.
AlphaFactors ChooseAlphaFactors() {
    using enum GpuBlendFactor;
    const bool areChosen =
        block.sourceBlendAlpha != block.sourceBlend || block.destinationBlendAlpha != block.destinationBlend;
    if (targetIsLayer && !areChosen) {
        const GpuBlendFactor source = ColourFactor(block.sourceBlend),
                             destination = ColourFactor(block.destinationBlend);
        if (source == sourceAlpha && destination == inverseSourceAlpha) return {inverseDestinationAlpha, one};
        if (IsLight(source, destination)) return {zero, one};
    }
    return {AlphaFactor(block.sourceBlendAlpha), AlphaFactor(block.destinationBlendAlpha)};
}

void SendBlend(GpuDevice& device) {
    const AlphaFactors alpha = ChooseAlphaFactors();
    device.SetBlendState({.enabled = block.blend,
                          .source = ColourFactor(block.sourceBlend),
                          .destination = ColourFactor(block.destinationBlend),
                          .sourceAlpha = alpha.source,
                          .destinationAlpha = alpha.destination,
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
    device.SetSamplerState(stage, {.linearMin = values[SS_MIN_FILTER] == 1,
                                   .linearMag = values[SS_MAG_FILTER] == 1,
                                   .linearMip = values[SS_MIP_FILTER] == 1,
                                   .anisotropic = values[SS_MIP_FILTER] == 2,
                                   .clampU = values[SS_ADDRESS_U] != 0,
                                   .clampV = values[SS_ADDRESS_V] != 0,
                                   .lodBias = std::bit_cast<float>(values[SS_MIP_BIAS]),
                                   .lowestLod = std::bit_cast<float>(values[SS_LOWEST_MIP]),
                                   .highestLod = std::bit_cast<float>(values[SS_HIGHEST_MIP]),
                                   .largestAnisotropy = values[SS_MAX_ANISOTROPY]});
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
    float unused[2];
};

struct LightConstants {
    struct Light {
        float vector[3];
        float range;
        float colour[4];
    };
    float ambient[4];
    Light directional[LIGHT_COUNT];
    Light point[LIGHT_COUNT];
};
static_assert(sizeof(FogAndLightingConstants) == 16 && sizeof(PixelConstants) == 32 &&
              sizeof(LightConstants) == 528);

struct ConstantBuffer {
    StateGroup group;
    GpuStage stage;
    int slot;
    GpuBuffer buffer = GpuBuffer::none;
};
ConstantBuffer matrixConstants{GROUP_MATRICES, GpuStage::vertex, 0};
ConstantBuffer fogAndLightingConstants{GROUP_FOG_AND_LIGHTING, GpuStage::vertex, 1};
ConstantBuffer lightConstants{GROUP_LIGHTS, GpuStage::vertex, 2};
ConstantBuffer pixelConstants{GROUP_PIXEL_CONSTANTS, GpuStage::pixel, 0};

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
    constexpr LightConstants::Light UNLIT = {{0, 1, 0}, 1, {0, 0, 0, 0}};
    LightConstants constants;
    const DeviceLighting& lighting = GR_Lights();
    std::copy(lighting.ambient.begin(), lighting.ambient.end(), constants.ambient);
    for (size_t i = 0; i < LIGHT_COUNT; ++i) {
        const DeviceLight& light = lighting.lights[i];
        constants.directional[i] = constants.point[i] = UNLIT;
        if (!light.enabled) continue;
        LightConstants::Light& entry = light.kind == 0 ? constants.directional[i] : constants.point[i];
        std::copy(light.vector.begin(), light.vector.end(), entry.vector);
        entry.range = light.range;
        std::copy(light.colour.begin(), light.colour.end(), entry.colour);
    }
    return constants;
}

void SendConstants(GpuDevice& device) {
    if (dirty & GROUP_MATRICES) {
        const auto& all = GR_AllMatrices();
        Send(device, matrixConstants,
             std::array<Matrix, 3>{all[MATRIX_WORLD], all[MATRIX_WORLD_VIEW],
                                   all[MATRIX_WORLD_VIEW_PROJECTION]});
    }
    if (dirty & GROUP_FOG_AND_LIGHTING) {
        bool range = block.fogEnd > block.fogStart;
        Send(device, fogAndLightingConstants,
             FogAndLightingConstants{block.lighting, block.fog, block.fogStart,
                                     range ? 1 / (block.fogEnd - block.fogStart) : 1.0f});
    }
    if (dirty & GROUP_LIGHTS) Send(device, lightConstants, CollectLights());
    if (dirty & GROUP_PIXEL_CONSTANTS) {
        std::array<float, 4> fog = Colour_ToFloats(block.fogColour);
        Send(device, pixelConstants,
             PixelConstants{block.fog, fog[0], fog[1], fog[2], block.alphaTest,
                            float(block.alphaReference) / 255});
    }
}

} // namespace

// --- sending ----------------------------------------------------------------------------------------------

void StateManager_MarkDirty(uint32_t groups) { dirty |= groups; }

void StateManager_Apply(bool builtin) {
    if (!dirty || !GR_HasDevice()) return;
    GpuDevice& device = *GR_Device();
    if (builtin) SendConstants(device);
    if (dirty & GROUP_BLEND) SendBlend(device);
    if (dirty & GROUP_DEPTH_STENCIL) SendDepthStencil(device);
    if (dirty & GROUP_RASTER) SendRaster(device);
    if (dirty & GROUP_ALL_SAMPLERS)
        for (int stage = 0; stage < SAMPLER_STAGES; ++stage)
            if (dirty & uint32_t(GROUP_SAMPLER0) << stage) SendSampler(device, stage);
    dirty = builtin ? 0 : dirty & GROUP_ALL_CONSTANTS;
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
    case RS_DEPTH_TEST:
        block.depthTest = on;
        if (!LayersEnabled) block.depthWrite = on;
        break;
    case RS_FILL_MODE:
        block.fillMode = value;
        break;
    case RS_DEPTH_WRITE:
        block.depthWrite = on;
        break;
    case RS_ALPHA_TEST:
        block.alphaTest = on;
        break;
    case RS_SOURCE_BLEND:
        block.sourceBlend = value;
        break;
    case RS_DESTINATION_BLEND:
        block.destinationBlend = value;
        break;
    case RS_CULL_MODE:
        block.cullMode = value;
        break;
    case RS_DEPTH_COMPARE:
        block.depthCompare = value;
        break;
    case RS_ALPHA_REFERENCE:
        block.alphaReference = value;
        break;
    case RS_BLEND:
        block.blend = on;
        break;
    case RS_FOG:
        block.fog = on;
        break;
    case RS_FOG_COLOUR:
        block.fogColour = uint32_t(value);
        break;
    case RS_FOG_START:
        block.fogStart = std::bit_cast<float>(value);
        break;
    case RS_FOG_END:
        block.fogEnd = std::bit_cast<float>(value);
        break;
    case RS_LIGHTING:
        block.lighting = on;
        break;
    case RS_COLOUR_MASK:
        block.colourMask = value;
        break;
    case RS_STENCIL_TEST:
        block.stencilTest = on;
        break;
    case RS_STENCIL_FAIL:
        block.stencilFail = value;
        break;
    case RS_STENCIL_DEPTH_FAIL:
        block.stencilDepthFail = value;
        break;
    case RS_STENCIL_PASS:
        block.stencilPass = value;
        break;
    case RS_STENCIL_COMPARE:
        block.stencilCompare = value;
        break;
    case RS_STENCIL_REFERENCE:
        block.stencilReference = value;
        break;
    case RS_STENCIL_READ_MASK:
        block.stencilReadMask = value;
        break;
    case RS_STENCIL_WRITE_MASK:
        block.stencilWriteMask = value;
        break;
    case RS_SOURCE_BLEND_ALPHA:
        block.sourceBlendAlpha = value;
        break;
    case RS_DESTINATION_BLEND_ALPHA:
        block.destinationBlendAlpha = value;
        break;
    default:
        return;
    }
    switch (state) {
    case RS_FILL_MODE:
    case RS_CULL_MODE:
        dirty |= GROUP_RASTER;
        break;
    case RS_ALPHA_TEST:
    case RS_ALPHA_REFERENCE:
    case RS_FOG_COLOUR:
        dirty |= GROUP_PIXEL_CONSTANTS;
        break;
    case RS_FOG:
        dirty |= GROUP_PIXEL_CONSTANTS | GROUP_FOG_AND_LIGHTING;
        break;
    case RS_FOG_START:
    case RS_FOG_END:
    case RS_LIGHTING:
        dirty |= GROUP_FOG_AND_LIGHTING;
        break;
    case RS_SOURCE_BLEND:
    case RS_DESTINATION_BLEND:
    case RS_SOURCE_BLEND_ALPHA:
    case RS_DESTINATION_BLEND_ALPHA:
    case RS_BLEND:
    case RS_COLOUR_MASK:
        dirty |= GROUP_BLEND;
        break;
    default:
        dirty |= GROUP_DEPTH_STENCIL;
        break;
    }
}

void SamplerState_Apply(int stage, int kind, int value) {
    if (stage < 0 || stage >= SAMPLER_STAGES || kind < 0 || kind >= SS_MIP_ENABLE) return;
    block.samplers[size_t(stage)][size_t(kind)] = value;
    // A stage without a texture gets its sampler when a texture is bound to it.
    if (GR_D3D_GetBoundTexture(stage)) dirty |= uint32_t(GROUP_SAMPLER0) << stage;
}

void RenderState_SetDefaults() {
    block.sourceBlend = block.sourceBlendAlpha = 2;
    block.destinationBlend = block.destinationBlendAlpha = 1;
    block.cullMode = 0;
    block.lighting = true;
    block.blend = false;
    block.depthTest = true;
    block.fillMode = 3;
    dirty |= GROUP_ALL_STATE;
}

void RenderState_SaveBlock() { savedBlock = block; }

void RenderState_RestoreBlock() {
    block = savedBlock;
    dirty |= GROUP_ALL_STATE;
}

void RenderState_SetTargetIsLayer(bool isLayer) {
    if (std::exchange(targetIsLayer, isLayer) != isLayer) dirty |= GROUP_BLEND;
}

bool RenderState_IsLit() { return block.lighting; }

uint8_t RenderState_ShaderFeatures() {
    // A smooth filter would mix a trace of the neighbour in.
    const bool isSharp = block.samplers[0][SS_MAG_FILTER] != 1;
    return (block.fog ? SHADER_FOG : 0) | (block.alphaTest ? SHADER_ALPHA_TEST : 0) |
           (isSharp ? SHADER_TEXEL_NUDGE : 0);
}

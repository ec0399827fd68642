#include "graphics/device/render_state.h"

#include <algorithm>
#include <bit>

#include "core/consoles.h"
#include "core/start_value.h"
#include "graphics/device/device.h"
#include "graphics/device/device_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/upcalls.h"
#include "graphics/view/matrices.h"

RenderStateManager RenderStates;
const StartValue StatesAtStart(RenderStates);

namespace {

constexpr int32_t Bits(float number) { return std::bit_cast<int32_t>(number); }

// clang-format off
constexpr std::array<int32_t, RENDER_STATE_COUNT> RENDER_DEFAULTS = {
    0, 0, 3, 2, 1, 0, 5, 6, 0, 4,                   // 0 to 9
    0, 5, 1, 0, 0, 0, 1, Bits(0.0f), Bits(1.0f), 0, // 10 to 19
    0, 0, 0, 3, 15, 0, 1, 1, 1, 8,                  // 20 to 29
    0, -1, -1, 0, 5, 6};                            // 30 to 35
// clang-format on

constexpr std::array<int32_t, SAMPLER_STATE_COUNT> SAMPLER_DEFAULTS = {
    1, 1, 1, 1, 1, Bits(0.0f), Bits(16.0f), Bits(0.0f), 16, 2};

bool IsSampler(int stage, int kind) {
    return stage >= 0 && stage < SAMPLER_STAGES && kind >= 0 && kind < SAMPLER_STATE_COUNT;
}

} // namespace

// --- setting and reading ----------------------------------------------------------------------------------

void RenderStateManager::UpdateAnyDirty() {
    anyDirty = renderDirty ? renderDirty : uint64_t((samplerDirty[0] | samplerDirty[1]) != 0);
}

void RenderStateManager::SetRenderState(int state, int value) {
    if (state < 0 || state >= RENDER_STATE_COUNT || current.render[size_t(state)] == value) return;
    uint64_t bit = uint64_t(1) << state;
    current.render[size_t(state)] = value;
    renderDirty = value != sent.render[size_t(state)] ? renderDirty | bit : renderDirty & ~bit;
    UpdateAnyDirty();
}

int RenderStateManager::GetRenderState(int state) const {
    return state >= 0 && state < RENDER_STATE_COUNT ? current.render[size_t(state)] : 0;
}

void RenderStateManager::SetSamplerState(int stage, int kind, int value) {
    if (!IsSampler(stage, kind)) return;
    size_t place = size_t(stage * SAMPLER_STATE_COUNT + kind);
    if (current.sampler[place] == value) return;
    uint64_t bit = uint64_t(1) << place % 64;
    uint64_t& mask = samplerDirty[place / 64];
    current.sampler[place] = value;
    mask = value != sent.sampler[place] ? mask | bit : mask & ~bit;
    UpdateAnyDirty();
}

int RenderStateManager::GetSamplerState(int stage, int kind) const {
    return IsSampler(stage, kind) ? current.sampler[size_t(stage * SAMPLER_STATE_COUNT + kind)] : 0;
}

int RenderStateManager::GetDeviceSamplerState(int stage, int kind) const {
    return IsSampler(stage, kind) ? sent.sampler[size_t(stage * SAMPLER_STATE_COUNT + kind)] : 0;
}

std::array<int32_t, RENDER_STATE_COUNT - 1> RenderStateManager::DebugState() const {
    std::array<int32_t, RENDER_STATE_COUNT - 1> values;
    std::copy(current.render.begin() + 1, current.render.end(), values.begin());
    return values;
}

void RenderStateManager::SetDefaults() {
    current.render = RENDER_DEFAULTS;
    for (size_t i = 0; i < current.sampler.size(); ++i)
        current.sampler[i] = SAMPLER_DEFAULTS[i % SAMPLER_STATE_COUNT];
    sent = current;
    renderDirty = ~uint64_t(0);
    samplerDirty.fill(~uint64_t(0));
    UpdateAnyDirty();
}

// --- sending ----------------------------------------------------------------------------------------------

void RenderStateManager::Flush() {
    if (!anyDirty) return;
    for (int state = 0; state < RENDER_STATE_COUNT; ++state)
        if (renderDirty >> state & 1) {
            RenderState_Apply(state, current.render[size_t(state)]);
            sent.render[size_t(state)] = current.render[size_t(state)];
        }
    renderDirty = 0;
    if (samplerDirty[0] | samplerDirty[1])
        for (size_t place = 0; place < current.sampler.size(); ++place)
            if (samplerDirty[place / 64] >> place % 64 & 1) {
                sent.sampler[place] = current.sampler[place];
                SamplerState_Apply(int(place) / SAMPLER_STATE_COUNT, int(place) % SAMPLER_STATE_COUNT,
                                   current.sampler[place]);
            }
    samplerDirty = {};
    anyDirty = 0;
}

void RenderStateManager::ApplyAll() {
    renderDirty = ~uint64_t(0);
    samplerDirty.fill(~uint64_t(0));
    UpdateAnyDirty();
    Flush();
}

// --- the stack --------------------------------------------------------------------------------------------

// The last slot only takes what did not fit: the pop that goes with such a push restores the entry below.
void RenderStateManager::PushState() {
    stack[size_t(depth)] = current;
    if (depth > 30)
        OutputConsole.Output("GPU state stack has run out of space\n");
    else
        ++depth;
}

void RenderStateManager::PopState() {
    if (depth < 1)
        OutputConsole.Output("Attempting to drop below bottom of GPU state stack\n");
    else
        --depth;
    const Values& saved = stack[size_t(depth)];
    for (int state = 0; state < RENDER_STATE_COUNT; ++state)
        SetRenderState(state, saved.render[size_t(state)]);
    for (int place = 0; place < int(saved.sampler.size()); ++place)
        SetSamplerState(place / SAMPLER_STATE_COUNT, place % SAMPLER_STATE_COUNT,
                        saved.sampler[size_t(place)]);
}

// --- whole settings ---------------------------------------------------------------------------------------

void GR_ResetGpuState() {
    RenderState_SetDefaults();
    RenderStates.SetRenderState(RS_BLEND, 1);
    GR_SetTexture(0, nullptr);
    GR_SetTextureInterpolation(GameDisplay.interpolate);
    VertexBuilder_Flush();
    RenderStates.ApplyAll();
}

void GR_SetBlendPreset(int kind) {
    int source = kind == 3 ? 1 : 5;
    int destination = kind == 1 ? 2 : kind == 2 || kind == 3 ? 4 : 6;
    RenderStates.SetRenderState(RS_SOURCE_BLEND, source);
    RenderStates.SetRenderState(RS_SOURCE_BLEND_ALPHA, source);
    RenderStates.SetRenderState(RS_DESTINATION_BLEND, destination);
    RenderStates.SetRenderState(RS_DESTINATION_BLEND_ALPHA, destination);
}

void GR_SetTextureInterpolation(bool on) {
    for (int stage = 0; stage < SAMPLER_STAGES; ++stage) {
        RenderStates.SetSamplerState(stage, SS_MAG_FILTER, on);
        RenderStates.SetSamplerState(stage, SS_MIN_FILTER, on);
    }
}

bool GR_GetTextureInterpolation() { return RenderStates.GetSamplerState(0, SS_MAG_FILTER) == 1; }

void GR_SetLighting(bool on) { RenderStates.SetRenderState(RS_LIGHTING, on); }

// --- overlays ---------------------------------------------------------------------------------------------

namespace {

struct OverlayBackup {
    bool depthTest = false, lighting = false, fog = false;
    int cullMode = 0;
    Matrix world = IDENTITY_MATRIX, view = IDENTITY_MATRIX, projection = IDENTITY_MATRIX;
};
OverlayBackup overlayBackup;

} // namespace

void GR_PushOverlayState() {
    RenderStates.PushState();
    overlayBackup = {.depthTest = RenderStates.GetRenderState(RS_DEPTH_TEST) != 0,
                     .lighting = RenderStates.GetRenderState(RS_LIGHTING) != 0,
                     .fog = RenderStates.GetRenderState(RS_FOG) != 0,
                     .cullMode = RenderStates.GetRenderState(RS_CULL_MODE),
                     .world = GR_GetMatrix(MATRIX_WORLD),
                     .view = GR_GetMatrix(MATRIX_VIEW),
                     .projection = GR_GetMatrix(MATRIX_PROJECTION)};
    HostSize window = GameDisplay.windowSize;
    Matrix view = IDENTITY_MATRIX, projection;
    view[12] = -float(window.width / 2) - 1 / float(window.width);
    view[13] = -float(window.height / 2) + 1 / float(window.height);
    view[14] = 16000;
    Matrix_BuildOrtho(projection, float(window.width), -float(window.height), 1, 32000);
    GR_SetMatrices(&IDENTITY_MATRIX, &view, &projection);

    for (RenderState state : {RS_CULL_MODE, RS_DEPTH_TEST, RS_LIGHTING, RS_FOG})
        RenderStates.SetRenderState(state, 0);
    RenderStates.SetRenderState(RS_BLEND, 1);
    GR_SetTexture(0, DebugOverlay_FontTexture());
}

void GR_PopOverlayState() {
    GR_SetTexture(0, nullptr);
    RenderStates.SetRenderState(RS_CULL_MODE, overlayBackup.cullMode);
    RenderStates.SetRenderState(RS_DEPTH_TEST, overlayBackup.depthTest);
    RenderStates.SetRenderState(RS_LIGHTING, overlayBackup.lighting);
    RenderStates.SetRenderState(RS_FOG, overlayBackup.fog);
    RenderStates.SetRenderState(RS_BLEND, 1);
    GR_SetMatrices(&overlayBackup.world, &overlayBackup.view, &overlayBackup.projection);
    RenderStates.PopState();
}

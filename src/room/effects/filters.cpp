#include "room/effects/filters.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "core/time/timing.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/window/window_services.h"
#include "object/events.h"
#include "room/cameras/cameras.h"
#include "room/effects/effect_objects.h"
#include "room/effects/temporary_surfaces.h"
#include "script/builtin_row.h"
#include "sprite/sprites.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"

namespace {

constexpr int NO_SURFACE = -1;

// --- uniforms ---------------------------------------------------------------------------------------------

void SetFloats(int handle, std::initializer_list<float> values) { Shader_SetUniformF(handle, values); }

// The two uniforms that tell the size of a picture.
struct SizeHandles {
    int dimensions = -1, texelSize = -1;

    static SizeHandles Of(const CShader* shader, const std::string& name) {
        return {Shader_GetUniform(shader, (name + "Dimensions").c_str()),
                Shader_GetUniform(shader, (name + "TexelSize").c_str())};
    }
    void Set(int width, int height) const {
        auto inverse = [](int side) { return side < 1 ? 0 : 1 / float(side); };
        SetFloats(dimensions, {float(width), float(height)});
        SetFloats(texelSize, {inverse(width), inverse(height)});
    }
};

struct ParameterHandles {
    int main = -1; // of a sampler, its stage
    SizeHandles size;
};

float ToFloat(const RValue& value) { return float(RValue_ToReal(value)); }

template<class Number>
std::vector<Number> NumbersOf(const RefDynamicArrayOfRValue* array, Number (*convert)(const RValue&)) {
    std::vector<Number> numbers;
    for (int i = 0; array && i < array->length; ++i)
        numbers.push_back(convert(array->items[i]));
    return numbers;
}

void SetSampler(const EffectParameter& parameter, const ParameterHandles& handles, int spriteIndex) {
    const CSprite* sprite = Sprite_Get(spriteIndex);
    if (!sprite || sprite->type != SPRITE_BITMAP) return;
    handles.size.Set(sprite->width, sprite->height);
    if (handles.main < 0 || handles.main >= SAMPLER_STAGES) return;
    Shader_SetTextureStage(handles.main, sprite->GetFrameTexture(0));
    for (SamplerState address : {SS_ADDRESS_U, SS_ADDRESS_V})
        RenderStates.SetSamplerState(handles.main, address, !parameter.repeats);
    for (SamplerState filter : {SS_MAG_FILTER, SS_MIN_FILTER})
        RenderStates.SetSamplerState(handles.main, filter, parameter.interpolates);
}

void SetParameter(const EffectParameter& parameter, const ParameterHandles& handles, const RValue& value) {
    const bool isArray = RValue_GetKind(value) == VALUE_ARRAY;
    switch (parameter.type) {
    case EffectParameterType::real:
        if (isArray)
            Shader_SetUniformFloatArray(handles.main, NumbersOf(value.array, ToFloat));
        else
            SetFloats(handles.main, {ToFloat(value)});
        break;
    case EffectParameterType::integer:
    case EffectParameterType::truth:
        if (isArray)
            Shader_SetUniformIArray(handles.main, NumbersOf(value.array, RValue_ToInt32));
        else
            Shader_SetUniformI(handles.main, std::array{RValue_ToInt32(value)});
        break;
    case EffectParameterType::sampler:
        if (!isArray) SetSampler(parameter, handles, RValue_ToInt32(value));
        break;
    case EffectParameterType::unknown:
        break;
    }
}

// --- drawing ----------------------------------------------------------------------------------------------

// What a filter changes for its own drawing comes back when it ends, also by an error in the shader or in a
// parameter.
class FilterPass {
  public:
    FilterPass() {
        VertexBuilder_Flush();
        RenderStates.PushState();
        for (RenderState state :
             {RS_DEPTH_TEST, RS_DEPTH_WRITE, RS_BLEND, RS_CULL_MODE, RS_ALPHA_TEST, RS_FOG})
            RenderStates.SetRenderState(state, 0);
        RenderStates.SetRenderState(RS_COLOUR_MASK, 15);
        GR_SetDepth(0);
    }
    ~FilterPass() {
        RenderStates.PopState();
        if (shader && !Shader_IsCompiled(*shader)) shader = nullptr; // it has raised its error once
        Shader_Set(Shader_GetIndex(shader));
        GR_SetDepth(depth);
        GR_SetMatrices(&matrices[MATRIX_WORLD], &matrices[MATRIX_VIEW], &matrices[MATRIX_PROJECTION]);
        GR_SetCullRectByMatrices(); // they may be the game's own
    }
    FilterPass(const FilterPass&) = delete;
    FilterPass& operator=(const FilterPass&) = delete;

    // A rectangle of the surface fills the viewport.
    void Draw(int surface, const GpuRect& part) const {
        const float scaleX = 2 / float(part.width), scaleY = -2 / float(part.height);
        GR_SetMatrices(&IDENTITY_MATRIX, &IDENTITY_MATRIX, &IDENTITY_MATRIX);
        GR_Surface_DrawExt(surface, -1 - float(part.x) * scaleX, 1 - float(part.y) * scaleY, scaleX, scaleY,
                           0, 0xFFFFFF, 1);
        VertexBuilder_Flush();
    }

  private:
    const CShader* shader = Shader_GetCurrent();
    const float depth = GR_Depth;
    const std::array<Matrix, MATRIX_COUNT> matrices = GR_AllMatrices();
};

// Makes a surface the target that looks through the camera of the one before.
void DrawThrough(int surface) {
    std::optional<CameraPose> pose;
    if (const CCamera* active = Cameras.GetActiveCamera()) pose = active->GetPose();
    GR_Surface_SetTarget(0, surface);
    GR_Draw_ClearAlpha(0, 0);
    if (!pose) return;
    Camera_SetViewForRect(pose->rectangle, Cameras.GetActiveCamera());
    CCamera copy;
    copy.SetPose(*pose);
    copy.Apply();
}

void SetBlendFactors(RenderState source, GpuBlendFactor sourceFactor, RenderState destination,
                     GpuBlendFactor destinationFactor) {
    RenderStates.SetRenderState(source, int(sourceFactor));
    RenderStates.SetRenderState(destination, int(destinationFactor));
}

// The device always takes the factors for alpha from their own states.
void BlendPremultiplied() {
    RenderStates.SetRenderState(RS_BLEND, 1);
    RenderStates.SetRenderState(RS_SEPARATE_ALPHA, 0);
    SetBlendFactors(RS_SOURCE_BLEND, GpuBlendFactor::one, RS_DESTINATION_BLEND,
                    GpuBlendFactor::inverseSourceAlpha);
    SetBlendFactors(RS_SOURCE_BLEND_ALPHA, GpuBlendFactor::one, RS_DESTINATION_BLEND_ALPHA,
                    GpuBlendFactor::inverseSourceAlpha);
}

bool IsPlainDrawEvent() { return EventTypeCurrent == EVENT_DRAW && EventNumber == DRAW_NORMAL; }

GpuRect WholeSurface(int surface) {
    const SurfaceEntry* entry = GR_Surface_Get(surface);
    return entry ? GpuRect{0, 0, entry->width, entry->height}
                 : GpuRect{0, 0, Window_GetWidth(), Window_GetHeight()};
}

GpuRect Overlap(const GpuRect& first, const GpuRect& second) {
    const int left = std::max(first.x, second.x), top = std::max(first.y, second.y);
    const auto right = [](const GpuRect& rectangle) { return int64_t(rectangle.x) + rectangle.width; };
    const auto bottom = [](const GpuRect& rectangle) { return int64_t(rectangle.y) + rectangle.height; };
    return {left, top, int(std::min(right(first), right(second)) - left),
            int(std::min(bottom(first), bottom(second)) - top)};
}

// --- the host ---------------------------------------------------------------------------------------------

class FilterHost final : public WZObjectBase {
  public:
    FilterHost(int shader, std::shared_ptr<const EffectInfo> info);

    void Step();
    void BeginLayer();
    void EndLayer();
    void StartRoom() {}
    void EndRoom();
    void CleanUp() { layerSurface = NO_SURFACE; }

  private:
    void UseShader(const GpuRect& picture, bool premultiplied);
    void FilterLayer();
    void FilterTarget();

    const int shader;
    const std::shared_ptr<const EffectInfo> info;
    int layerSurface = NO_SURFACE; // while its own layer is drawn
    int64_t startTime = -1, elapsedTime = 0;
    int vertexTime, pixelTime, cameraOffset, premultiplyAlpha;
    SizeHandles surfaceSize;
    std::vector<ParameterHandles> handles; // one for each parameter
};

template<void (FilterHost::*Action)()> void Method(RValue&, CInstance* self, CInstance*, int, RValue*) {
    WZObjectBase* host = Caller_Object(self);
    if (host && host->objectKind == OBJECT_FILTER_HOST) (static_cast<FilterHost*>(host)->*Action)();
}

constexpr BuiltinRow METHODS[] = {
    {"cleanup", Method<&FilterHost::CleanUp>, 0},        {"step", Method<&FilterHost::Step>, 0},
    {"layer_begin", Method<&FilterHost::BeginLayer>, 1}, {"layer_end", Method<&FilterHost::EndLayer>, 1},
    {"room_start", Method<&FilterHost::StartRoom>, 0},   {"room_end", Method<&FilterHost::EndRoom>, 0},
    {"@@Dispose@@", Method<&FilterHost::CleanUp>, 0},
};

WZObjectBase* hostPrototype = nullptr;

FilterHost::FilterHost(int shader, std::shared_ptr<const EffectInfo> effectInfo)
    : WZObjectBase(OBJECT_FILTER_HOST), shader(shader), info(std::move(effectInfo)) {
    InitClass(hostPrototype, "FilterHost", "FilterHostPrototype");
    for (const BuiltinRow& method : METHODS)
        AddObject(method.name, JS_NewFunctionObject(method.routine, method.argumentCount, false),
                  PROPERTY_HIDDEN);
    const CShader* resource = Shader_Get(shader);
    vertexTime = Shader_GetUniform(resource, "zv_vTime");
    pixelTime = Shader_GetUniform(resource, "zv_pTime");
    cameraOffset = Shader_GetUniform(resource, "zv_pCamOffset");
    premultiplyAlpha = Shader_GetUniform(resource, "zv_pPreMultiplyAlpha");
    surfaceSize = SizeHandles::Of(resource, "zv_pSurface");
    for (const EffectParameter& parameter : info->parameters) {
        const char* name = parameter.name.c_str();
        if (parameter.type == EffectParameterType::sampler)
            handles.push_back({Shader_GetSamplerIndex(resource, name), SizeHandles::Of(resource, name)});
        else
            handles.push_back({Shader_GetUniform(resource, name)});
    }
}

void FilterHost::Step() {
    if (startTime < 0) startTime = Timing_Time();
    elapsedTime = Timing_Time() - startTime;
}

void FilterHost::EndRoom() {
    if (layerSurface != NO_SURFACE) FX_ReleaseTempSurface(std::exchange(layerSurface, NO_SURFACE));
}

void FilterHost::BeginLayer() {
    if (!IsPlainDrawEvent() || !FX_AffectsSingleLayer(*this)) return;
    // As large as the view is there, so that pixels stay pixels. A view can be folded up to nothing.
    layerSurface =
        FX_AcquireTempSurface(std::max(CurrentViewport.width, 1), std::max(CurrentViewport.height, 1));
    if (layerSurface == NO_SURFACE) return;
    DrawThrough(layerSurface);
    RenderStates.PushState();
}

void FilterHost::EndLayer() {
    if (!IsPlainDrawEvent()) return;
    if (layerSurface != NO_SURFACE)
        FilterLayer();
    else if (GR_Surface_Exists(GR_Surface_GetTarget()))
        FilterTarget();
}

void FilterHost::UseShader(const GpuRect& picture, bool premultiplied) {
    Shader_SetCurrent(Shader_Get(shader));
    Shader_ApplyPending();
    const auto seconds = float(double(elapsedTime) / 1e6);
    SetFloats(vertexTime, {seconds});
    SetFloats(pixelTime, {seconds});
    surfaceSize.Set(picture.width, picture.height);
    const CCamera* camera = Cameras.GetActiveCamera();
    const ViewRectangle view = camera ? camera->GetRectangle() : ViewRectangle();
    SetFloats(cameraOffset, {view.x, view.y});
    SetFloats(premultiplyAlpha, {float(premultiplied)});
    for (size_t i = 0; i < handles.size(); ++i)
        if (const RValue* value = FX_FindMember(this, info->parameters[i].name.c_str()))
            SetParameter(info->parameters[i], handles[i], *value);
}

// Both release their surface before they draw with it, so that an error cannot keep it; nothing asks the pool
// in between.
void FilterHost::FilterLayer() {
    const int picture = std::exchange(layerSurface, NO_SURFACE);
    FX_ReleaseTempSurface(picture);
    VertexBuilder_Flush();
    RenderStates.PopState();
    if (!GR_Surface_IsOnStack(picture)) return; // the layer's own code has ended it, or all surfaces are gone
    GR_Surface_ResetTarget();
    const FilterPass pass;
    UseShader(WholeSurface(picture), true);
    BlendPremultiplied();
    pass.Draw(picture, WholeSurface(picture));
}

// Other views of the same surface have filters of their own, and this one's neither reads nor changes them.
void FilterHost::FilterTarget() {
    const int target = GR_Surface_GetTarget();
    const GpuRect view = CurrentViewport, seen = Overlap(view, WholeSurface(target));
    if (seen.width < 1 || seen.height < 1) return;
    const int picture = FX_AcquireTempSurface(seen.width, seen.height);
    if (picture == NO_SURFACE) return;
    FX_ReleaseTempSurface(picture);
    const FilterPass pass;
    GR_Surface_TakePart(picture, target, seen);
    UseShader(seen, false);
    pass.Draw(picture, {view.x - seen.x, view.y - seen.y, view.width, view.height});
}

} // namespace

WZObjectBase* Filter_CreateHost(int shader, std::shared_ptr<const EffectInfo> info) {
    return new FilterHost(shader, std::move(info));
}

// The render state as game code reads and sets it. Most functions read or set one state each; the table at
// the end says which, in what form, and what a call with a wrong number of arguments is told.
#include <algorithm>
#include <bit>

#include "core/consoles.h"
#include "graphics/builtin_tables.h"
#include "graphics/colours.h"
#include "graphics/device/gpu_state_maps.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/textures.h"
#include "graphics/upcalls.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// A text that can stand in the table as an argument of the routine beside it.
template<size_t Length> struct Message {
    char text[Length];
    constexpr Message(const char (&source)[Length]) { std::copy_n(source, Length, text); }
};

// The result and the runtime error of a call that is not right.
void Refuse(RValue& result, double answer, const char* message) {
    result = RValue::Real(answer);
    Error_Raise("%s", message);
}

// --- how a state looks to game code -----------------------------------------------------------------------

enum Form {
    number,
    truth,    // 0 or 1
    decimal,  // float bits
    smooth,   // true for 1, a linear filter
    repeating // true for 0, a texture that repeats
};

double Read(int32_t state, Form form) {
    switch (form) {
    case truth:
        return state != 0;
    case decimal:
        return double(std::bit_cast<float>(state));
    case smooth:
        return state == 1;
    case repeating:
        return state == 0;
    default:
        return state;
    }
}

int32_t Write(const RValue* args, int index, Form form) {
    switch (form) {
    case truth:
    case smooth:
        return Arg_GetBool(args, index);
    case repeating:
        return !Arg_GetBool(args, index);
    case decimal:
        return std::bit_cast<int32_t>(Arg_GetFloat(args, index));
    default:
        return Arg_GetInt32(args, index);
    }
}

// --- one state --------------------------------------------------------------------------------------------

template<RenderState state, Form form, Message message>
void Get(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0) return Refuse(result, 0, message.text);
    result = RValue::Real(Read(RenderStates.GetRenderState(state), form));
}

template<RenderState state, Form form, Message message>
void Set(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1) return Refuse(result, -1, message.text);
    RenderStates.SetRenderState(state, Write(args, 0, form));
}

// --- one state of a texture stage, or of all --------------------------------------------------------------

// Two states that always change together, or the same twice.
struct SamplerPair {
    SamplerState first, second;
};
constexpr SamplerPair Filters = {ssMagFilter, ssMinFilter}, Addresses = {ssAddressU, ssAddressV};
constexpr SamplerPair Only(SamplerState state) { return {state, state}; }

void SetSampler(int stage, SamplerPair states, int32_t value) {
    RenderStates.SetSamplerState(stage, states.first, value);
    RenderStates.SetSamplerState(stage, states.second, value);
}

template<SamplerPair states, Form form, int refused, Message message>
void GetTex(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0) return Refuse(result, refused, message.text);
    result = RValue::Real(Read(RenderStates.GetSamplerState(0, states.first), form));
}

template<SamplerPair states, Form form, int refused, Message message>
void GetTexExt(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1) return Refuse(result, refused, message.text);
    int stage = Arg_GetInt32(args, 0);
    bool known = stage >= 0 && stage < SamplerStages;
    result = RValue::Real(known ? Read(RenderStates.GetSamplerState(stage, states.first), form) : refused);
}

bool IsAllowed(SamplerPair states, int32_t value) {
    if (states.first != ssMaxAnisotropy || (value >= 1 && value <= 16)) return true;
    OutputConsole.Output("gpu_set_tex_max_aniso() - value must be between 1 and 16\n");
    return false;
}

template<SamplerPair states, Form form, Message message>
void SetTex(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1) return Refuse(result, -1, message.text);
    int32_t value = Write(args, 0, form);
    for (int stage = 0; stage < SamplerStages && IsAllowed(states, value); stage++)
        SetSampler(stage, states, value);
}

template<SamplerPair states, Form form, Message message>
void SetTexExt(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 2) return Refuse(result, -1, message.text);
    int32_t value = Write(args, 1, form);
    if (IsAllowed(states, value)) SetSampler(Arg_GetInt32(args, 0), states, value);
}

// --- several values at once -------------------------------------------------------------------------------

// The values stand in the arguments themselves or in one array. Null, after a runtime error, when they do
// neither.
const RValue* FindValues(RValue& result, int argc, RValue* args, int count, bool mayBeLonger,
                         const char* wrongCount, const char* wrongArray) {
    if (argc == count) return args;
    if (argc != 1) {
        Refuse(result, -1, wrongCount);
        return nullptr;
    }
    RefDynamicArrayOfRValue* array = RValue_GetKind(args[0]) == VALUE_ARRAY ? args[0].array : nullptr;
    if (array && (array->length == count || (mayBeLonger && array->length > count))) return array->items;
    Refuse(result, -1, wrongArray);
    return nullptr;
}

void SetBlendFactors(int source, int destination, int sourceAlpha, int destinationAlpha, bool separate) {
    RenderStates.SetRenderState(rsSourceBlend, source);
    RenderStates.SetRenderState(rsDestinationBlend, destination);
    RenderStates.SetRenderState(rsSourceBlendAlpha, sourceAlpha);
    RenderStates.SetRenderState(rsDestinationBlendAlpha, destinationAlpha);
    RenderStates.SetRenderState(rsSeparateAlpha, separate);
}

void gpu_set_blendmode(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1) return Refuse(result, -1, "gpu_set_blendmode() - should be passed a single parameter");
    GR_SetBlendPreset(Arg_GetInt32(args, 0));
    RenderStates.SetRenderState(rsSeparateAlpha, 0);
}

void gpu_set_blendmode_ext(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RValue* values =
        FindValues(result, argc, args, 2, true, "gpu_set_blendmode_ext() - should be passed two parameters",
                   "gpu_set_blendmode_ext() - invalid array (must be 2 values)");
    if (!values) return;
    int source = Arg_GetInt32(values, 0), destination = Arg_GetInt32(values, 1);
    SetBlendFactors(source, destination, source, destination, false);
}

void gpu_set_blendmode_ext_sepalpha(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RValue* values = FindValues(result, argc, args, 4, false,
                                      "gpu_set_blendmode_ext_sepalpha() - should be passed four parameters",
                                      "gpu_set_blendmode_ext_sepalpha() - invalid array (must be 4 values)");
    if (!values) return;
    int factors[4];
    for (int i = 0; i < 4; i++)
        factors[i] = Arg_GetInt32(values, i);
    SetBlendFactors(factors[0], factors[1], factors[2], factors[3], true);
}

void gpu_get_blendmode(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0) return Refuse(result, -1, "gpu_get_blendmode() - shouldn't take any arguments");
    int source = RenderStates.GetRenderState(rsSourceBlend),
        destination = RenderStates.GetRenderState(rsDestinationBlend);
    int mode = source == 1 && destination == 4   ? 3
               : source == 5 && destination == 2 ? 1
               : source == 5 && destination == 4 ? 2
               : source == 5 && destination == 6 ? 0
                                                 : -1;
    bool same = source == RenderStates.GetRenderState(rsSourceBlendAlpha) &&
                destination == RenderStates.GetRenderState(rsDestinationBlendAlpha);
    result = RValue::Real(same ? mode : -1);
}

void gpu_get_blendmode_ext(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0) return Refuse(result, -1, "gpu_get_blendmode_ext() - shouldn't take any arguments");
    Array_CreateReals(result, 2, double(RenderStates.GetRenderState(rsSourceBlend)),
                      double(RenderStates.GetRenderState(rsDestinationBlend)));
}

void gpu_get_blendmode_ext_sepalpha(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0)
        return Refuse(result, -1, "gpu_get_blendmode_ext_sepalpha() - shouldn't take any arguments");
    Array_CreateReals(result, 4, double(RenderStates.GetRenderState(rsSourceBlend)),
                      double(RenderStates.GetRenderState(rsDestinationBlend)),
                      double(RenderStates.GetRenderState(rsSourceBlendAlpha)),
                      double(RenderStates.GetRenderState(rsDestinationBlendAlpha)));
}

void gpu_get_colourwriteenable(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0) return Refuse(result, 0, "gpu_get_colorwriteenable_r() - shouldn't take any arguments");
    int mask = RenderStates.GetRenderState(rsColourMask);
    Array_CreateReals(result, 4, double(mask & 1), double(mask >> 1 & 1), double(mask >> 2 & 1),
                      double(mask >> 3 & 1));
}

void gpu_set_colourwriteenable(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RValue* values = FindValues(result, argc, args, 4, false,
                                      "gpu_set_colourwriteenable() - should be passed four parameters",
                                      "gpu_set_colourwriteenable() - invalid array (must be 4 values)");
    if (!values) return;
    int mask = 0;
    for (int channel = 0; channel < 4; channel++)
        mask |= int(Arg_GetInt32(values, channel) != 0) << channel;
    RenderStates.SetRenderState(rsColourMask, mask);
}

void gpu_get_fog(RValue& result, CInstance*, CInstance*, int, RValue*) {
    Array_CreateReals(result, 4, Read(RenderStates.GetRenderState(rsFog), truth),
                      Read(RenderStates.GetRenderState(rsFogColour), number),
                      Read(RenderStates.GetRenderState(rsFogStart), decimal),
                      Read(RenderStates.GetRenderState(rsFogEnd), decimal));
}

void gpu_set_fog(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RValue* values =
        FindValues(result, argc, args, 4, false,
                   "gpu_set_fog() - wrong number of parameters (parameters are (enable, color, start, end))",
                   "gpu_set_fog() - invalid array (must be 4 values)");
    if (!values) return;
    int enable = Arg_GetInt32(values, 0);
    if (enable) {
        auto colour = uint32_t(Arg_GetInt32(values, 1));
        int32_t start = Write(values, 2, decimal), end = Write(values, 3, decimal);
        RenderStates.SetRenderState(rsFogColour, int32_t(Colour_PackAlpha(colour, 255)));
        RenderStates.SetRenderState(rsFogStart, start);
        RenderStates.SetRenderState(rsFogEnd, end);
    }
    RenderStates.SetRenderState(rsFog, enable);
}

// --- the whole state --------------------------------------------------------------------------------------

void gpu_get_state(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(GpuState_ToMap());
}

void gpu_set_state(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1)
        return Refuse(result, -1, "gpu_set_state() - wrong number of arguments - should take ds_map");
    if (!GpuState_FromMap(Arg_GetInt32(args, 0))) Error_Raise("gpu_set_state() - ds_map index is invalid");
}

void gpu_push_state(RValue&, CInstance*, CInstance*, int, RValue*) { RenderStates.PushState(); }

void gpu_pop_state(RValue&, CInstance*, CInstance*, int, RValue*) { RenderStates.PopState(); }

void draw_flush(RValue& result, CInstance*, CInstance*, int, RValue*) {
    VertexBuilder_Flush();
    result = RValue::Real(0);
}

void draw_texture_flush(RValue& result, CInstance*, CInstance*, int, RValue*) {
    VertexBuilder_Flush();
    GR_Texture_FlushAll(false);
    Debug_PostEvent(DEBUG_EVENT_GRAPHICS, "Flushed all textures");
    result = RValue::Real(0);
}

// clang-format off
constexpr BuiltinRow Rows[] = {
    {"gpu_get_alphatestenable", Get<rsAlphaTest, truth, "gpu_get_alphatestenable() - shouldn't take any arguments">, 0},
    {"gpu_get_alphatestref", Get<rsAlphaReference, number, "gpu_get_alphatestref() - shouldn't take any arguments">, 0},
    {"gpu_get_blendenable", Get<rsBlend, truth, "gpu_get_blendenable() - shouldn't take any arguments">, 0},
    {"gpu_get_blendmode", gpu_get_blendmode, 0},
    {"gpu_get_blendmode_dest", Get<rsDestinationBlend, number, "gpu_get_blendmode_dest() - shouldn't take any arguments">, 0},
    {"gpu_get_blendmode_destalpha", Get<rsDestinationBlendAlpha, number, "gpu_get_blendmode_destalpha() - shouldn't take any arguments">, 0},
    {"gpu_get_blendmode_ext", gpu_get_blendmode_ext, 0},
    {"gpu_get_blendmode_ext_sepalpha", gpu_get_blendmode_ext_sepalpha, 0},
    {"gpu_get_blendmode_src", Get<rsSourceBlend, number, "gpu_get_blendmode_src() - shouldn't take any arguments">, 0},
    {"gpu_get_blendmode_srcalpha", Get<rsSourceBlendAlpha, number, "gpu_get_blendmode_srcalpha() - shouldn't take any arguments">, 0},
    {"gpu_get_colorwriteenable", gpu_get_colourwriteenable, 0},
    {"gpu_get_colourwriteenable", gpu_get_colourwriteenable, 0},
    {"gpu_get_cullmode", Get<rsCullMode, number, "gpu_get_cullmode() - shouldn't take any arguments">, 0},
    {"gpu_get_fog", gpu_get_fog, 0},
    {"gpu_get_state", gpu_get_state, 0},
    {"gpu_get_zfunc", Get<rsDepthCompare, number, "gpu_get_zfunc() - shouldn't take any arguments">, 0},
    {"gpu_get_ztestenable", Get<rsDepthTest, truth, "gpu_get_ztestenable() - shouldn't take any arguments">, 0},
    {"gpu_get_zwriteenable", Get<rsDepthWrite, truth, "gpu_get_zwriteenable() - shouldn't take any arguments">, 0},

    {"gpu_get_texfilter", GetTex<Filters, smooth, 0, "gpu_get_texfilter() - shouldn't take any arguments">, 0},
    {"gpu_get_tex_filter", GetTex<Filters, smooth, 0, "gpu_get_texfilter() - shouldn't take any arguments">, 0},
    {"gpu_get_texfilter_ext", GetTexExt<Filters, smooth, 0, "gpu_get_texfilter_ext() - wrong number of arguments - should take stage index">, 1},
    {"gpu_get_tex_filter_ext", GetTexExt<Filters, smooth, 0, "gpu_get_texfilter_ext() - wrong number of arguments - should take stage index">, 1},
    {"gpu_get_tex_max_aniso", GetTex<Only(ssMaxAnisotropy), number, -1, "gpu_get_texmaxaniso() - shouldn't take any parameters">, 1},
    {"gpu_get_tex_max_aniso_ext", GetTexExt<Only(ssMaxAnisotropy), number, -1, "gpu_get_texmaxaniso_ext() - should take stage index">, 2},
    {"gpu_get_tex_max_mip", GetTex<Only(ssHighestMip), decimal, -1, "gpu_get_texmaxmip() - shouldn't take any parameters">, 0},
    {"gpu_get_tex_max_mip_ext", GetTexExt<Only(ssHighestMip), decimal, -1, "gpu_get_texmaxmip_ext() - should take stage index">, 1},
    {"gpu_get_tex_min_mip", GetTex<Only(ssLowestMip), decimal, -1, "gpu_get_texminmip() - shouldn't take any parameters">, 0},
    {"gpu_get_tex_min_mip_ext", GetTexExt<Only(ssLowestMip), decimal, -1, "gpu_get_texminmip_ext() - incorrect number of parameters, should take stage index">, 1},
    {"gpu_get_tex_mip_bias", GetTex<Only(ssMipBias), decimal, -1, "gpu_get_texmipbias() - shouldn't take any parameters">, 0},
    {"gpu_get_tex_mip_bias_ext", GetTexExt<Only(ssMipBias), decimal, -1, "gpu_get_texmipbias_ext() - incorrect number of parameters, should take stage index">, 1},
    {"gpu_get_tex_mip_enable", GetTex<Only(ssMipEnable), number, -1, "gpu_get_texmipenable() - shouldn't take any parameters">, 0},
    {"gpu_get_tex_mip_enable_ext", GetTexExt<Only(ssMipEnable), number, -1, "gpu_get_texmipenable_ext() - should take stage index">, 1},
    {"gpu_get_tex_mip_filter", GetTex<Only(ssMipFilter), number, -1, "gpu_get_texmipfilter() - shouldn't take any arguments">, 0},
    {"gpu_get_tex_mip_filter_ext", GetTexExt<Only(ssMipFilter), number, -1, "gpu_get_texmipfilter_ext() - incorrect number of parameters, should take stage index">, 1},
    {"gpu_get_texrepeat", GetTex<Addresses, repeating, 0, "gpu_get_texrepeat() - shouldn't take any arguments">, 0},
    {"gpu_get_tex_repeat", GetTex<Addresses, repeating, 0, "gpu_get_texrepeat() - shouldn't take any arguments">, 0},
    {"gpu_get_texrepeat_ext", GetTexExt<Addresses, repeating, 0, "gpu_get_texrepeat_ext() - wrong number of arguments - should take stage index">, 1},
    {"gpu_get_tex_repeat_ext", GetTexExt<Addresses, repeating, 0, "gpu_get_texrepeat_ext() - wrong number of arguments - should take stage index">, 1},

    {"gpu_set_alphatestenable", Set<rsAlphaTest, truth, "gpu_set_alphatestenable() - wrong number of parameters (takes a single true\false parameter)">, 1},
    {"gpu_set_alphatestref", Set<rsAlphaReference, number, "gpu_set_alphatestref() - wrong number of parameters (takes a single alpha value (0-255) parameter)">, 1},
    {"gpu_set_blendenable", Set<rsBlend, number, "gpu_set_blendenable() - wrong number of parameters (takes a single true\false parameter)">, 1},
    {"gpu_set_blendmode", gpu_set_blendmode, 1},
    {"gpu_set_blendmode_ext", gpu_set_blendmode_ext, -1},
    {"gpu_set_blendmode_ext_sepalpha", gpu_set_blendmode_ext_sepalpha, -1},
    {"gpu_set_colorwriteenable", gpu_set_colourwriteenable, -1},
    {"gpu_set_colourwriteenable", gpu_set_colourwriteenable, -1},
    {"gpu_set_cullmode", Set<rsCullMode, number, "gpu_set_cullmode() - should be passed a single parameter">, 1},
    {"gpu_set_fog", gpu_set_fog, -1},
    {"gpu_set_state", gpu_set_state, 1},
    {"gpu_set_zfunc", Set<rsDepthCompare, number, "gpu_set_zfunc() - should be passed a single parameter">, 1},
    {"gpu_set_ztestenable", Set<rsDepthTest, number, "gpu_set_ztestenable() - wrong number of parameters (takes a single true\false parameter)">, 1},
    {"gpu_set_zwriteenable", Set<rsDepthWrite, truth, "gpu_set_zwriteenable() - wrong number of parameters (takes a single true\false parameter)">, 1},

    {"gpu_set_texfilter", SetTex<Filters, smooth, "gpu_set_texfilter() - should be passed a single parameter">, 1},
    {"gpu_set_tex_filter", SetTex<Filters, smooth, "gpu_set_texfilter() - should be passed a single parameter">, 1},
    {"gpu_set_texfilter_ext", SetTexExt<Filters, smooth, "gpu_set_texfilter_ext() - incorrect number of parameters, should be (stage,linear)">, 2},
    {"gpu_set_tex_filter_ext", SetTexExt<Filters, smooth, "gpu_set_texfilter_ext() - incorrect number of parameters, should be (stage,linear)">, 2},
    {"gpu_set_tex_max_aniso", SetTex<Only(ssMaxAnisotropy), number, "gpu_set_texmaxaniso() - should be passed a single parameter">, 1},
    {"gpu_set_tex_max_aniso_ext", SetTexExt<Only(ssMaxAnisotropy), number, "gpu_set_texmaxaniso_ext() - incorrect number of parameters, should be (stage,maxaniso)">, 2},
    {"gpu_set_tex_max_mip", SetTex<Only(ssHighestMip), decimal, "gpu_set_texmaxmip() - should be passed a single parameter">, 1},
    {"gpu_set_tex_max_mip_ext", SetTexExt<Only(ssHighestMip), decimal, "gpu_set_texmaxmip_ext() - incorrect number of parameters, should be (stage,maxmip)">, 2},
    {"gpu_set_tex_min_mip", SetTex<Only(ssLowestMip), decimal, "gpu_set_texminmip() - should be passed a single parameter">, 1},
    {"gpu_set_tex_min_mip_ext", SetTexExt<Only(ssLowestMip), decimal, "gpu_set_texminmip_ext() - incorrect number of parameters, should be (stage,minmip)">, 2},
    {"gpu_set_tex_mip_bias", SetTex<Only(ssMipBias), decimal, "gpu_set_texmipbias() - should be passed a single parameter">, 1},
    {"gpu_set_tex_mip_bias_ext", SetTexExt<Only(ssMipBias), decimal, "gpu_set_texmipbias_ext() - incorrect number of parameters, should be (stage,bias)">, 2},
    {"gpu_set_tex_mip_enable", SetTex<Only(ssMipEnable), number, "gpu_set_texmipenable() - should be passed a single parameter">, 1},
    {"gpu_set_tex_mip_enable_ext", SetTexExt<Only(ssMipEnable), number, "gpu_set_texmipenable_ext() - incorrect number of parameters, should be (stage,mipenable)">, 2},
    {"gpu_set_tex_mip_filter", SetTex<Only(ssMipFilter), number, "gpu_set_texmipfilter() - should be passed a single parameter">, 1},
    {"gpu_set_tex_mip_filter_ext", SetTexExt<Only(ssMipFilter), number, "gpu_set_texmipfilter_ext() - incorrect number of parameters, should be (stage,filter)">, 2},
    {"gpu_set_texrepeat", SetTex<Addresses, repeating, "gpu_set_texrepeat() - should be passed a single parameter">, 1},
    {"gpu_set_tex_repeat", SetTex<Addresses, repeating, "gpu_set_texrepeat() - should be passed a single parameter">, 1},
    {"gpu_set_texrepeat_ext", SetTexExt<Addresses, repeating, "gpu_set_texrepeat_ext() - incorrect number of parameters, should be (stage,repeat)">, 2},
    {"gpu_set_tex_repeat_ext", SetTexExt<Addresses, repeating, "gpu_set_texrepeat_ext() - incorrect number of parameters, should be (stage,repeat)">, 2},

    {"gpu_push_state", gpu_push_state, 0},
    {"gpu_pop_state", gpu_pop_state, 0},
    {"draw_flush", draw_flush, 0},
    {"draw_texture_flush", draw_texture_flush, 0},
};
// clang-format on

} // namespace

BuiltinTable GpuState_Builtins() { return Rows; }

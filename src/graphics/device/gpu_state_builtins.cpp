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
#include "script/argument_block.h"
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
    NUMBER,
    TRUTH,    // 0 or 1
    DECIMAL,  // float bits
    SMOOTH,   // true for 1, a linear filter
    REPEATING // true for 0, a texture that repeats
};

double Read(int32_t state, Form form) {
    switch (form) {
    case TRUTH:
        return state != 0;
    case DECIMAL:
        return double(std::bit_cast<float>(state));
    case SMOOTH:
        return state == 1;
    case REPEATING:
        return state == 0;
    default:
        return state;
    }
}

int32_t Write(const RValue* args, int index, Form form) {
    switch (form) {
    case TRUTH:
    case SMOOTH:
        return Arg_GetBool(args, index);
    case REPEATING:
        return !Arg_GetBool(args, index);
    case DECIMAL:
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
constexpr SamplerPair FILTERS = {SS_MAG_FILTER, SS_MIN_FILTER}, ADDRESSES = {SS_ADDRESS_U, SS_ADDRESS_V};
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
    bool known = stage >= 0 && stage < SAMPLER_STAGES;
    result = RValue::Real(known ? Read(RenderStates.GetSamplerState(stage, states.first), form) : refused);
}

bool IsAllowed(SamplerPair states, int32_t value) {
    if (states.first != SS_MAX_ANISOTROPY || (value >= 1 && value <= 16)) return true;
    OutputConsole.Output("gpu_set_tex_max_aniso() - value must be between 1 and 16\n");
    return false;
}

template<SamplerPair states, Form form, Message message>
void SetTex(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1) return Refuse(result, -1, message.text);
    int32_t value = Write(args, 0, form);
    for (int stage = 0; stage < SAMPLER_STAGES && IsAllowed(states, value); ++stage)
        SetSampler(stage, states, value);
}

template<SamplerPair states, Form form, Message message>
void SetTexExt(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 2) return Refuse(result, -1, message.text);
    int32_t value = Write(args, 1, form);
    if (IsAllowed(states, value)) SetSampler(Arg_GetInt32(args, 0), states, value);
}

// --- several values at once -------------------------------------------------------------------------------

// The values stand in the arguments themselves or in one array. They are copied, as the number of one can
// come from code that changes the array. False, after a runtime error, when they stand in neither.
bool GetValues(ArgumentCopies& values, RValue& result, int argc, const RValue* args, bool mayBeLonger,
               const char* wrongCount, const char* wrongArray) {
    const int count = values.Count();
    const RValue* given = args;
    if (argc != count) {
        if (argc != 1) {
            Refuse(result, -1, wrongCount);
            return false;
        }
        const RefDynamicArrayOfRValue* array =
            RValue_GetKind(args[0]) == VALUE_ARRAY ? args[0].array : nullptr;
        if (!array || array->length < count || (array->length > count && !mayBeLonger)) {
            Refuse(result, -1, wrongArray);
            return false;
        }
        given = array->items;
    }
    for (int index = 0; index < count; ++index)
        RValue_CopyConstruct(values[index], given[index]);
    return true;
}

void SetBlendFactors(int source, int destination, int sourceAlpha, int destinationAlpha, bool separate) {
    RenderStates.SetRenderState(RS_SOURCE_BLEND, source);
    RenderStates.SetRenderState(RS_DESTINATION_BLEND, destination);
    RenderStates.SetRenderState(RS_SOURCE_BLEND_ALPHA, sourceAlpha);
    RenderStates.SetRenderState(RS_DESTINATION_BLEND_ALPHA, destinationAlpha);
    RenderStates.SetRenderState(RS_SEPARATE_ALPHA, separate);
}

void gpu_set_blendmode(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1) return Refuse(result, -1, "gpu_set_blendmode() - should be passed a single parameter");
    GR_SetBlendPreset(Arg_GetInt32(args, 0));
    RenderStates.SetRenderState(RS_SEPARATE_ALPHA, 0);
}

void gpu_set_blendmode_ext(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    ArgumentCopies values(2);
    if (!GetValues(values, result, argc, args, true,
                   "gpu_set_blendmode_ext() - should be passed two parameters",
                   "gpu_set_blendmode_ext() - invalid array (must be 2 values)"))
        return;
    int source = Arg_GetInt32(values.Values(), 0), destination = Arg_GetInt32(values.Values(), 1);
    SetBlendFactors(source, destination, source, destination, false);
}

void gpu_set_blendmode_ext_sepalpha(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    ArgumentCopies values(4);
    if (!GetValues(values, result, argc, args, false,
                   "gpu_set_blendmode_ext_sepalpha() - should be passed four parameters",
                   "gpu_set_blendmode_ext_sepalpha() - invalid array (must be 4 values)"))
        return;
    int factors[4];
    for (int i = 0; i < 4; ++i)
        factors[i] = Arg_GetInt32(values.Values(), i);
    SetBlendFactors(factors[0], factors[1], factors[2], factors[3], true);
}

void gpu_get_blendmode(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0) return Refuse(result, -1, "gpu_get_blendmode() - shouldn't take any arguments");
    int source = RenderStates.GetRenderState(RS_SOURCE_BLEND),
        destination = RenderStates.GetRenderState(RS_DESTINATION_BLEND);
    int mode = source == 1 && destination == 4   ? 3
               : source == 5 && destination == 2 ? 1
               : source == 5 && destination == 4 ? 2
               : source == 5 && destination == 6 ? 0
                                                 : -1;
    bool same = source == RenderStates.GetRenderState(RS_SOURCE_BLEND_ALPHA) &&
                destination == RenderStates.GetRenderState(RS_DESTINATION_BLEND_ALPHA);
    result = RValue::Real(same ? mode : -1);
}

void gpu_get_blendmode_ext(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0) return Refuse(result, -1, "gpu_get_blendmode_ext() - shouldn't take any arguments");
    Array_CreateReals(result, 2, double(RenderStates.GetRenderState(RS_SOURCE_BLEND)),
                      double(RenderStates.GetRenderState(RS_DESTINATION_BLEND)));
}

void gpu_get_blendmode_ext_sepalpha(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0)
        return Refuse(result, -1, "gpu_get_blendmode_ext_sepalpha() - shouldn't take any arguments");
    Array_CreateReals(result, 4, double(RenderStates.GetRenderState(RS_SOURCE_BLEND)),
                      double(RenderStates.GetRenderState(RS_DESTINATION_BLEND)),
                      double(RenderStates.GetRenderState(RS_SOURCE_BLEND_ALPHA)),
                      double(RenderStates.GetRenderState(RS_DESTINATION_BLEND_ALPHA)));
}

void gpu_get_colourwriteenable(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    if (argc != 0) return Refuse(result, 0, "gpu_get_colorwriteenable_r() - shouldn't take any arguments");
    int mask = RenderStates.GetRenderState(RS_COLOUR_MASK);
    Array_CreateReals(result, 4, double(mask & 1), double(mask >> 1 & 1), double(mask >> 2 & 1),
                      double(mask >> 3 & 1));
}

void gpu_set_colourwriteenable(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    ArgumentCopies values(4);
    if (!GetValues(values, result, argc, args, false,
                   "gpu_set_colourwriteenable() - should be passed four parameters",
                   "gpu_set_colourwriteenable() - invalid array (must be 4 values)"))
        return;
    int mask = 0;
    for (int channel = 0; channel < 4; ++channel)
        mask |= int(Arg_GetInt32(values.Values(), channel) != 0) << channel;
    RenderStates.SetRenderState(RS_COLOUR_MASK, mask);
}

void gpu_get_fog(RValue& result, CInstance*, CInstance*, int, RValue*) {
    Array_CreateReals(result, 4, Read(RenderStates.GetRenderState(RS_FOG), TRUTH),
                      Read(RenderStates.GetRenderState(RS_FOG_COLOUR), NUMBER),
                      Read(RenderStates.GetRenderState(RS_FOG_START), DECIMAL),
                      Read(RenderStates.GetRenderState(RS_FOG_END), DECIMAL));
}

void gpu_set_fog(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    ArgumentCopies values(4);
    if (!GetValues(values, result, argc, args, false,
                   "gpu_set_fog() - wrong number of parameters (parameters are (enable, color, start, end))",
                   "gpu_set_fog() - invalid array (must be 4 values)"))
        return;
    int enable = Arg_GetInt32(values.Values(), 0);
    if (enable) {
        auto colour = uint32_t(Arg_GetInt32(values.Values(), 1));
        int32_t start = Write(values.Values(), 2, DECIMAL), end = Write(values.Values(), 3, DECIMAL);
        RenderStates.SetRenderState(RS_FOG_COLOUR, int32_t(Colour_PackAlpha(colour, 255)));
        RenderStates.SetRenderState(RS_FOG_START, start);
        RenderStates.SetRenderState(RS_FOG_END, end);
    }
    RenderStates.SetRenderState(RS_FOG, enable);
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
constexpr BuiltinRow TABLE[] = {
    {"gpu_get_alphatestenable", Get<RS_ALPHA_TEST, TRUTH, "gpu_get_alphatestenable() - shouldn't take any arguments">, 0},
    {"gpu_get_alphatestref", Get<RS_ALPHA_REFERENCE, NUMBER, "gpu_get_alphatestref() - shouldn't take any arguments">, 0},
    {"gpu_get_blendenable", Get<RS_BLEND, TRUTH, "gpu_get_blendenable() - shouldn't take any arguments">, 0},
    {"gpu_get_blendmode", gpu_get_blendmode, 0},
    {"gpu_get_blendmode_dest", Get<RS_DESTINATION_BLEND, NUMBER, "gpu_get_blendmode_dest() - shouldn't take any arguments">, 0},
    {"gpu_get_blendmode_destalpha", Get<RS_DESTINATION_BLEND_ALPHA, NUMBER, "gpu_get_blendmode_destalpha() - shouldn't take any arguments">, 0},
    {"gpu_get_blendmode_ext", gpu_get_blendmode_ext, 0},
    {"gpu_get_blendmode_ext_sepalpha", gpu_get_blendmode_ext_sepalpha, 0},
    {"gpu_get_blendmode_src", Get<RS_SOURCE_BLEND, NUMBER, "gpu_get_blendmode_src() - shouldn't take any arguments">, 0},
    {"gpu_get_blendmode_srcalpha", Get<RS_SOURCE_BLEND_ALPHA, NUMBER, "gpu_get_blendmode_srcalpha() - shouldn't take any arguments">, 0},
    {"gpu_get_colorwriteenable", gpu_get_colourwriteenable, 0},
    {"gpu_get_colourwriteenable", gpu_get_colourwriteenable, 0},
    {"gpu_get_cullmode", Get<RS_CULL_MODE, NUMBER, "gpu_get_cullmode() - shouldn't take any arguments">, 0},
    {"gpu_get_fog", gpu_get_fog, 0},
    {"gpu_get_state", gpu_get_state, 0},
    {"gpu_get_zfunc", Get<RS_DEPTH_COMPARE, NUMBER, "gpu_get_zfunc() - shouldn't take any arguments">, 0},
    {"gpu_get_ztestenable", Get<RS_DEPTH_TEST, TRUTH, "gpu_get_ztestenable() - shouldn't take any arguments">, 0},
    {"gpu_get_zwriteenable", Get<RS_DEPTH_WRITE, TRUTH, "gpu_get_zwriteenable() - shouldn't take any arguments">, 0},

    {"gpu_get_texfilter", GetTex<FILTERS, SMOOTH, 0, "gpu_get_texfilter() - shouldn't take any arguments">, 0},
    {"gpu_get_tex_filter", GetTex<FILTERS, SMOOTH, 0, "gpu_get_texfilter() - shouldn't take any arguments">, 0},
    {"gpu_get_texfilter_ext", GetTexExt<FILTERS, SMOOTH, 0, "gpu_get_texfilter_ext() - wrong number of arguments - should take stage index">, 1},
    {"gpu_get_tex_filter_ext", GetTexExt<FILTERS, SMOOTH, 0, "gpu_get_texfilter_ext() - wrong number of arguments - should take stage index">, 1},
    {"gpu_get_tex_max_aniso", GetTex<Only(SS_MAX_ANISOTROPY), NUMBER, -1, "gpu_get_texmaxaniso() - shouldn't take any parameters">, 1},
    {"gpu_get_tex_max_aniso_ext", GetTexExt<Only(SS_MAX_ANISOTROPY), NUMBER, -1, "gpu_get_texmaxaniso_ext() - should take stage index">, 2},
    {"gpu_get_tex_max_mip", GetTex<Only(SS_HIGHEST_MIP), DECIMAL, -1, "gpu_get_texmaxmip() - shouldn't take any parameters">, 0},
    {"gpu_get_tex_max_mip_ext", GetTexExt<Only(SS_HIGHEST_MIP), DECIMAL, -1, "gpu_get_texmaxmip_ext() - should take stage index">, 1},
    {"gpu_get_tex_min_mip", GetTex<Only(SS_LOWEST_MIP), DECIMAL, -1, "gpu_get_texminmip() - shouldn't take any parameters">, 0},
    {"gpu_get_tex_min_mip_ext", GetTexExt<Only(SS_LOWEST_MIP), DECIMAL, -1, "gpu_get_texminmip_ext() - incorrect number of parameters, should take stage index">, 1},
    {"gpu_get_tex_mip_bias", GetTex<Only(SS_MIP_BIAS), DECIMAL, -1, "gpu_get_texmipbias() - shouldn't take any parameters">, 0},
    {"gpu_get_tex_mip_bias_ext", GetTexExt<Only(SS_MIP_BIAS), DECIMAL, -1, "gpu_get_texmipbias_ext() - incorrect number of parameters, should take stage index">, 1},
    {"gpu_get_tex_mip_enable", GetTex<Only(SS_MIP_ENABLE), NUMBER, -1, "gpu_get_texmipenable() - shouldn't take any parameters">, 0},
    {"gpu_get_tex_mip_enable_ext", GetTexExt<Only(SS_MIP_ENABLE), NUMBER, -1, "gpu_get_texmipenable_ext() - should take stage index">, 1},
    {"gpu_get_tex_mip_filter", GetTex<Only(SS_MIP_FILTER), NUMBER, -1, "gpu_get_texmipfilter() - shouldn't take any arguments">, 0},
    {"gpu_get_tex_mip_filter_ext", GetTexExt<Only(SS_MIP_FILTER), NUMBER, -1, "gpu_get_texmipfilter_ext() - incorrect number of parameters, should take stage index">, 1},
    {"gpu_get_texrepeat", GetTex<ADDRESSES, REPEATING, 0, "gpu_get_texrepeat() - shouldn't take any arguments">, 0},
    {"gpu_get_tex_repeat", GetTex<ADDRESSES, REPEATING, 0, "gpu_get_texrepeat() - shouldn't take any arguments">, 0},
    {"gpu_get_texrepeat_ext", GetTexExt<ADDRESSES, REPEATING, 0, "gpu_get_texrepeat_ext() - wrong number of arguments - should take stage index">, 1},
    {"gpu_get_tex_repeat_ext", GetTexExt<ADDRESSES, REPEATING, 0, "gpu_get_texrepeat_ext() - wrong number of arguments - should take stage index">, 1},

    {"gpu_set_alphatestenable", Set<RS_ALPHA_TEST, TRUTH, "gpu_set_alphatestenable() - wrong number of parameters (takes a single true\false parameter)">, 1},
    {"gpu_set_alphatestref", Set<RS_ALPHA_REFERENCE, NUMBER, "gpu_set_alphatestref() - wrong number of parameters (takes a single alpha value (0-255) parameter)">, 1},
    {"gpu_set_blendenable", Set<RS_BLEND, NUMBER, "gpu_set_blendenable() - wrong number of parameters (takes a single true\false parameter)">, 1},
    {"gpu_set_blendmode", gpu_set_blendmode, 1},
    {"gpu_set_blendmode_ext", gpu_set_blendmode_ext, -1},
    {"gpu_set_blendmode_ext_sepalpha", gpu_set_blendmode_ext_sepalpha, -1},
    {"gpu_set_colorwriteenable", gpu_set_colourwriteenable, -1},
    {"gpu_set_colourwriteenable", gpu_set_colourwriteenable, -1},
    {"gpu_set_cullmode", Set<RS_CULL_MODE, NUMBER, "gpu_set_cullmode() - should be passed a single parameter">, 1},
    {"gpu_set_fog", gpu_set_fog, -1},
    {"gpu_set_state", gpu_set_state, 1},
    {"gpu_set_zfunc", Set<RS_DEPTH_COMPARE, NUMBER, "gpu_set_zfunc() - should be passed a single parameter">, 1},
    {"gpu_set_ztestenable", Set<RS_DEPTH_TEST, NUMBER, "gpu_set_ztestenable() - wrong number of parameters (takes a single true\false parameter)">, 1},
    {"gpu_set_zwriteenable", Set<RS_DEPTH_WRITE, TRUTH, "gpu_set_zwriteenable() - wrong number of parameters (takes a single true\false parameter)">, 1},

    {"gpu_set_texfilter", SetTex<FILTERS, SMOOTH, "gpu_set_texfilter() - should be passed a single parameter">, 1},
    {"gpu_set_tex_filter", SetTex<FILTERS, SMOOTH, "gpu_set_texfilter() - should be passed a single parameter">, 1},
    {"gpu_set_texfilter_ext", SetTexExt<FILTERS, SMOOTH, "gpu_set_texfilter_ext() - incorrect number of parameters, should be (stage,linear)">, 2},
    {"gpu_set_tex_filter_ext", SetTexExt<FILTERS, SMOOTH, "gpu_set_texfilter_ext() - incorrect number of parameters, should be (stage,linear)">, 2},
    {"gpu_set_tex_max_aniso", SetTex<Only(SS_MAX_ANISOTROPY), NUMBER, "gpu_set_texmaxaniso() - should be passed a single parameter">, 1},
    {"gpu_set_tex_max_aniso_ext", SetTexExt<Only(SS_MAX_ANISOTROPY), NUMBER, "gpu_set_texmaxaniso_ext() - incorrect number of parameters, should be (stage,maxaniso)">, 2},
    {"gpu_set_tex_max_mip", SetTex<Only(SS_HIGHEST_MIP), DECIMAL, "gpu_set_texmaxmip() - should be passed a single parameter">, 1},
    {"gpu_set_tex_max_mip_ext", SetTexExt<Only(SS_HIGHEST_MIP), DECIMAL, "gpu_set_texmaxmip_ext() - incorrect number of parameters, should be (stage,maxmip)">, 2},
    {"gpu_set_tex_min_mip", SetTex<Only(SS_LOWEST_MIP), DECIMAL, "gpu_set_texminmip() - should be passed a single parameter">, 1},
    {"gpu_set_tex_min_mip_ext", SetTexExt<Only(SS_LOWEST_MIP), DECIMAL, "gpu_set_texminmip_ext() - incorrect number of parameters, should be (stage,minmip)">, 2},
    {"gpu_set_tex_mip_bias", SetTex<Only(SS_MIP_BIAS), DECIMAL, "gpu_set_texmipbias() - should be passed a single parameter">, 1},
    {"gpu_set_tex_mip_bias_ext", SetTexExt<Only(SS_MIP_BIAS), DECIMAL, "gpu_set_texmipbias_ext() - incorrect number of parameters, should be (stage,bias)">, 2},
    {"gpu_set_tex_mip_enable", SetTex<Only(SS_MIP_ENABLE), NUMBER, "gpu_set_texmipenable() - should be passed a single parameter">, 1},
    {"gpu_set_tex_mip_enable_ext", SetTexExt<Only(SS_MIP_ENABLE), NUMBER, "gpu_set_texmipenable_ext() - incorrect number of parameters, should be (stage,mipenable)">, 2},
    {"gpu_set_tex_mip_filter", SetTex<Only(SS_MIP_FILTER), NUMBER, "gpu_set_texmipfilter() - should be passed a single parameter">, 1},
    {"gpu_set_tex_mip_filter_ext", SetTexExt<Only(SS_MIP_FILTER), NUMBER, "gpu_set_texmipfilter_ext() - incorrect number of parameters, should be (stage,filter)">, 2},
    {"gpu_set_texrepeat", SetTex<ADDRESSES, REPEATING, "gpu_set_texrepeat() - should be passed a single parameter">, 1},
    {"gpu_set_tex_repeat", SetTex<ADDRESSES, REPEATING, "gpu_set_texrepeat() - should be passed a single parameter">, 1},
    {"gpu_set_texrepeat_ext", SetTexExt<ADDRESSES, REPEATING, "gpu_set_texrepeat_ext() - incorrect number of parameters, should be (stage,repeat)">, 2},
    {"gpu_set_tex_repeat_ext", SetTexExt<ADDRESSES, REPEATING, "gpu_set_texrepeat_ext() - incorrect number of parameters, should be (stage,repeat)">, 2},

    {"gpu_push_state", gpu_push_state, 0},
    {"gpu_pop_state", gpu_pop_state, 0},
    {"draw_flush", draw_flush, 0},
    {"draw_texture_flush", draw_texture_flush, 0},
};
// clang-format on

} // namespace

BuiltinTable GpuState_Builtins() { return TABLE; }

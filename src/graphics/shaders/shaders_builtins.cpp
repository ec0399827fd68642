#include <algorithm>
#include <array>
#include <vector>

#include "graphics/builtin_tables.h"
#include "graphics/device/device.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "graphics/view/matrices.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// --- shaders ----------------------------------------------------------------------------------------------

// Null after a runtime error.
const CShader* ShaderArgument(const RValue* args) {
    const CShader* shader = Shader_Get(Arg_GetInt32(args, 0));
    if (!shader) Error_Raise("Illegal shader handle");
    return shader;
}

void shader_set(RValue&, CInstance*, CInstance*, int, RValue* args) { Shader_Set(Arg_GetInt32(args, 0)); }
void shader_reset(RValue&, CInstance*, CInstance*, int, RValue*) { Shader_Reset(); }

void shader_current(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(Shader_GetIndex(Shader_GetCurrent()));
}

void shader_get_name(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Undefined();
    const int index = Arg_GetInt32(args, 0);
    if (!Shader_Exists(index)) return Error_Raise("Illegal shader index %d", index);
    result = RValue::String(Shader_GetName(index));
}

template<int (*Find)(const CShader*, const char*)>
void FindByName(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    if (const CShader* shader = ShaderArgument(args))
        result = RValue::Real(Find(shader, Arg_GetString(args, 1)));
}

void shader_is_compiled(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CShader* shader = ShaderArgument(args);
    result = RValue::Bool(shader && Shader_IsCompiled(*shader));
}

void shaders_are_supported(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Bool(GR_ShadersSupported());
}

// --- uniforms; what has been drawn so far must keep the old value -----------------------------------------

template<class Number, Number (*Get)(const RValue*, int), bool (*Set)(int, std::span<const Number>)>
void SetValues(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    VertexBuilder_Flush();
    std::array<Number, 4> values;
    const int count = std::clamp(argc - 1, 0, 4);
    for (int i = 0; i < count; ++i)
        values[size_t(i)] = Get(args, i + 1);
    Set(Arg_GetInt32(args, 0), std::span(values).first(size_t(count)));
}

template<class Number, Number (*Get)(const RValue*, int), bool (*Set)(int, std::span<const Number>),
         int Group = 1>
void SetArray(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (RValue_GetKind(args[1]) != VALUE_ARRAY || !args[1].array) return Error_Raise("Illegal argument type");
    VertexBuilder_Flush();
    const RefDynamicArrayOfRValue& array = *args[1].array;
    if (array.length < Group) return Error_Raise("Illegal array count");
    std::vector<Number> values(size_t(array.length / Group * Group));
    for (size_t i = 0; i < values.size(); ++i) {
        if (size_t(array.length) < values.size()) // each time: the conversion of an entry may shorten it
            return Error_Raise("Illegal array count");
        values[i] = Get(array.items, int(i));
    }
    Set(Arg_GetInt32(args, 0), values);
}

void shader_set_uniform_matrix(RValue&, CInstance*, CInstance*, int, RValue* args) {
    VertexBuilder_Flush();
    Shader_SetUniformMatrix(Arg_GetInt32(args, 0), GR_GetMatrix(MATRIX_WORLD));
}

// --- textures ---------------------------------------------------------------------------------------------

void texture_set_stage(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Shader_SetTextureStage(Arg_GetInt32(args, 0), Arg_GetPtrOrInt(args, 1));
}

constexpr BuiltinRow TABLE[] = {
    {"shader_set", shader_set, 1},
    {"shader_get_name", shader_get_name, 1},
    {"shader_reset", shader_reset, 1},
    {"shader_current", shader_current, 0},
    {"shader_get_uniform", FindByName<Shader_GetUniform>, 2},
    {"shader_get_sampler_index", FindByName<Shader_GetSamplerIndex>, 2},
    {"shader_set_uniform_i", SetValues<int32_t, Arg_GetInt32, Shader_SetUniformI>, -1},
    {"shader_set_uniform_i_array", SetArray<int32_t, Arg_GetInt32, Shader_SetUniformIArray>, 2},
    {"shader_set_uniform_f", SetValues<float, Arg_GetFloat, Shader_SetUniformF>, -1},
    {"shader_set_uniform_f_array", SetArray<float, Arg_GetFloat, Shader_SetUniformFloatArray>, 2},
    {"shader_set_uniform_matrix", shader_set_uniform_matrix, 1},
    {"shader_set_uniform_matrix_array", SetArray<float, Arg_GetFloat, Shader_SetUniformMatrix, 16>, 2},
    {"shader_is_compiled", shader_is_compiled, 1},
    {"shaders_are_supported", shaders_are_supported, 0},
    {"texture_set_stage", texture_set_stage, 2},
};

} // namespace

BuiltinTable Shader_Builtins() { return TABLE; }

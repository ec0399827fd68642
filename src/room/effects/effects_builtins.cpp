#include <algorithm>

#include "room/builtin_tables.h"
#include "room/effects/effect_objects.h"
#include "room/effects/layer_effects.h"
#include "room/layers/layer_arguments.h"
#include "script/errors.h"
#include "script/methods.h"
#include "value/arguments.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

// Both raise a runtime error where they answer null.
EffectInstance* EffectArgument(const RValue& value, const char* which) {
    EffectInstance* effect = FX_GetInstance(value);
    if (!effect) Error_Raise("%s() - %sparameter should be an FX object", Function_CurrentName(), which);
    return effect;
}

EffectInstance* Effect_BeginCall(RValue& result, double initial, int argc, int wanted, const RValue* args) {
    if (!Layer_BeginCall(result, initial, argc, wanted)) return nullptr;
    return EffectArgument(args[0], wanted > 1 ? "first " : "");
}

// --- effects ----------------------------------------------------------------------------------------------

void fx_create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1)) return;
    if (EffectInstance* effect = FX_CreateStruct(Arg_GetString(args, 0))) result = RValue::Object(effect);
}

void fx_get_name(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const EffectInstance* effect = Effect_BeginCall(result, -1, argc, 1, args))
        result = RValue::String(effect->info->name.c_str());
}

void fx_get_parameter(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const EffectInstance* effect = Effect_BeginCall(result, -1, argc, 2, args);
    if (!effect) return;
    const char* name = Arg_GetString(args, 1);
    if (!effect->info->HasParameter(name)) return;
    if (const RValue* value = FX_FindMember(effect->host, name)) RValue_CopyConstruct(result, *value);
}

void fx_get_parameter_names(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const EffectInstance* effect = Effect_BeginCall(result, -1, argc, 1, args);
    if (!effect || effect->info->parameters.empty()) return;
    result = RValue::Array(RefDynamicArrayOfRValue_Create());
    for (const EffectParameter& parameter : effect->info->parameters)
        result.array->Push(ScopedValue(parameter.name.c_str()));
}

void CopyParameters(const EffectInfo& info, WZObjectBase* from, WZObjectBase& to) {
    for (const EffectParameter& parameter : info.parameters)
        if (const RValue* value = FX_FindMember(from, parameter.name.c_str()))
            to.Add(parameter.name.c_str(), *value, PROPERTY_NORMAL);
}

WZObjectBase* parametersPrototype = nullptr;

void fx_get_parameters(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const EffectInstance* effect = Effect_BeginCall(result, -1, argc, 1, args);
    if (!effect || effect->info->parameters.empty()) return;
    Struct_NewValue(result);
    result.object->InitClass(parametersPrototype, "EffectParameterObject", "[[EffectParameterObject]]");
    CopyParameters(*effect->info, effect->host, *result.object);
}

void fx_get_single_layer(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const EffectInstance* effect = Effect_BeginCall(result, 0, argc, 1, args);
    result = RValue::Bool(effect && FX_AffectsSingleLayer(*effect->host));
}

void fx_set_parameter(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const EffectInstance* effect = Effect_BeginCall(result, -1, std::min(argc, 3), 3, args);
    if (!effect) return;
    const char* name = Arg_GetString(args, 1);
    if (!effect->info->HasParameter(name)) return;
    if (argc == 3) return effect->host->Add(name, args[2], PROPERTY_NORMAL);
    const ScopedValue values = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    for (int i = 2; i < argc; ++i)
        values.array->Push(args[i]);
    effect->host->Add(name, values, PROPERTY_NORMAL);
}

void fx_set_parameters(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const EffectInstance* effect = Effect_BeginCall(result, -1, argc, 2, args);
    if (!effect) return;
    if (RValue_GetKind(args[1]) != VALUE_OBJECT || !args[1].object)
        return Error_Raise("fx_set_parameters() - second parameter should be a parameter struct");
    CopyParameters(*effect->info, args[1].object, *effect->host);
}

void fx_set_single_layer(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const EffectInstance* effect = Effect_BeginCall(result, -1, argc, 2, args))
        FX_SetSingleLayer(*effect->host, Arg_GetBool(args, 1));
}

// --- layers -----------------------------------------------------------------------------------------------

void layer_get_fx(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1)) return;
    if (const RoomLayer* layer = Arg_GetLayer(args, 0); layer && FX_GetInstance(layer->effect.Get()))
        RValue_CopyConstruct(result, layer->effect.Get());
}

void layer_set_fx(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 2) || !EffectArgument(args[1], "second ")) return;
    RoomLayer* layer = Arg_GetLayer(args, 0);
    if (!layer) return;
    Layer_SetFX(*layer, args[1]);
    Layer_GetTargetRoom()->AddFXLayer(layer->id);
}

void layer_clear_fx(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    RoomLayer* layer = Layer_BeginCall(result, -1, argc, 1) ? Arg_GetLayer(args, 0) : nullptr;
    if (!layer) return;
    Layer_SetFX(*layer, RValue::Undefined());
    Layer_GetTargetRoom()->RemoveFXLayer(layer->id);
}

void layer_enable_fx(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (RoomLayer* layer = Layer_BeginCall(result, -1, argc, 2) ? Arg_GetLayer(args, 0) : nullptr)
        layer->fxEnableRequest = Arg_GetBool(args, 1);
}

void layer_fx_is_enabled(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RoomLayer* layer = Layer_BeginCall(result, 1, argc, 1) ? Arg_GetLayer(args, 0) : nullptr;
    result = RValue::Bool(!layer || layer->fxEnableRequest);
}

constexpr BuiltinRow TABLE[] = {
    {"fx_create", fx_create, 1},
    {"fx_get_name", fx_get_name, 1},
    {"fx_get_parameter", fx_get_parameter, 2},
    {"fx_get_parameter_names", fx_get_parameter_names, 1},
    {"fx_get_parameters", fx_get_parameters, 1},
    {"fx_get_single_layer", fx_get_single_layer, 1},
    {"fx_set_parameter", fx_set_parameter, -1},
    {"fx_set_parameters", fx_set_parameters, 2},
    {"fx_set_single_layer", fx_set_single_layer, 2},
    {"layer_get_fx", layer_get_fx, 1},
    {"layer_set_fx", layer_set_fx, 2},
    {"layer_clear_fx", layer_clear_fx, 1},
    {"layer_enable_fx", layer_enable_fx, 2},
    {"layer_fx_is_enabled", layer_fx_is_enabled, 1},
};

} // namespace

BuiltinTable LayerEffect_Builtins() { return TABLE; }

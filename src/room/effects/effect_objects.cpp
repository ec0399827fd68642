#include "room/effects/effect_objects.h"

#include <array>

#include "graphics/shaders/shaders.h"
#include "object/instances/engine_instances.h"
#include "room/effects/filters.h"
#include "script/builtin_functions.h"
#include "script/scripts.h"
#include "sprite/sprites.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

constexpr const char* SINGLE_LAYER_VARIABLE = "zvAffectsSingleLayerOnly";

CInstance* constructorSelf = nullptr;

CInstance* ConstructorSelf() {
    if (!constructorSelf) constructorSelf = EngineInstance_Create();
    return constructorSelf;
}

void CallCleanup(RValue&, CInstance* self, CInstance*, int, RValue*) {
    FX_CallStructMethod(Caller_Object(self), "cleanup", 0, nullptr);
}

WZObjectBase* Construct(const std::string& constructor) {
    const int script = Script_FindByName(constructor.c_str());
    const BuiltinFunction* construct = Function_FindBuiltin("@@NewZVLObject@@");
    if (script < 0 || !construct) return nullptr;
    std::array<RValue, 16> args;
    args.fill(RValue::Undefined());
    args[0] = RValue::Real(script);
    ScopedValue host;
    Function_Run(*construct, host, ConstructorSelf(), nullptr, 1, args.data());
    if (RValue_GetKind(host) != VALUE_OBJECT) return nullptr;
    host.object->AddObject("@@Dispose@@", JS_NewFunctionObject(CallCleanup, 0, false), PROPERTY_HIDDEN);
    return host.object;
}

WZObjectBase* CreateHost(const std::shared_ptr<const EffectInfo>& info) {
    if (info->kind == EffectKind::script) return Construct(info->Target());
    const int shader = info->kind == EffectKind::filter ? Shader_Find(info->Target().c_str()) : -1;
    return shader >= 0 ? Filter_CreateHost(shader, info) : nullptr;
}

RValue ValueOf(float number) { return RValue::Real(number); }
RValue ValueOf(int32_t number) { return RValue::Int32(number); }
RValue ValueOf(const std::string& sprite) { return RValue::Int32(Sprite_Find(sprite.c_str())); }

template<class Value>
void SetVariable(WZObjectBase& host, const char* name, const std::vector<Value>& values) {
    if (values.empty()) return;
    if (values.size() == 1) return host.Add(name, ValueOf(values[0]), PROPERTY_NORMAL);
    const ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    for (const Value& value : values)
        array.array->Push(ValueOf(value));
    host.Add(name, array, PROPERTY_NORMAL);
}

} // namespace

// --- effects ----------------------------------------------------------------------------------------------

EffectInstance::EffectInstance(WZObjectBase* host, std::shared_ptr<const EffectInfo> info)
    : WZObjectBase(OBJECT_EFFECT_INSTANCE), host(host), info(std::move(info)) {
    Struct_InitAsObject(this);
    GC_WriteBarrier(this, host);
}

bool EffectInstance::GCMark(uint32_t* bitmap, int bitCount) {
    if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
    GC_QueueMark(host);
    return true;
}

void EffectInstance::DetachWeakRefs() {
    host = nullptr;
    WZObjectBase::DetachWeakRefs();
}

EffectInstance* FX_CreateStruct(const std::string& name) {
    const std::shared_ptr<const EffectInfo> info = EffectsManager_FindInfo(name);
    WZObjectBase* host = CreateHost(info);
    if (!host) return nullptr;
    for (const EffectParameter& parameter : info->parameters)
        if (!parameter.name.empty()) FX_SetParameterValues(*host, parameter.name.c_str(), parameter.defaults);
    FX_SetSingleLayer(*host, false);
    return new EffectInstance(host, info);
}

EffectInstance* FX_GetInstance(const RValue& value) {
    const bool isEffect = RValue_GetKind(value) == VALUE_OBJECT && value.object &&
                          value.object->objectKind == OBJECT_EFFECT_INSTANCE;
    return isEffect ? static_cast<EffectInstance*>(value.object) : nullptr;
}

WZObjectBase* FX_GetHostOfStruct(const RValue& effect) {
    const EffectInstance* instance = FX_GetInstance(effect);
    return instance ? instance->host : nullptr;
}

void FX_EndConstructorSelf() { EngineInstance_End(constructorSelf); }

// --- hosts ------------------------------------------------------------------------------------------------

RValue* FX_FindMember(WZObjectBase* host, const char* name) {
    return host && host->HasVar(name) ? &host->GetVarByName(name) : nullptr;
}

// Constructors mostly declare their methods static, which puts them into the prototype.
void FX_CallStructMethod(WZObjectBase* host, const char* method, int argc, RValue* args) {
    for (WZObjectBase* holder = host; holder; holder = holder->prototype) {
        const RValue* member = FX_FindMember(holder, method);
        if (!member) continue;
        const ScopedValue callee = ScopedValue::CopyOf(*member); // it may replace itself
        ScopedValue result;
        Call_ScriptFunctionValue(host, result, callee, argc, args);
        return;
    }
}

void FX_SetParameterValues(WZObjectBase& host, const char* name, const EffectValues& values) {
    std::visit([&](const auto& list) { SetVariable(host, name, list); }, values);
}

bool FX_AffectsSingleLayer(WZObjectBase& host) {
    const RValue* single = FX_FindMember(&host, SINGLE_LAYER_VARIABLE);
    return single && RValue_ToBool(*single);
}

void FX_SetSingleLayer(WZObjectBase& host, bool single) {
    host.Add(SINGLE_LAYER_VARIABLE, RValue::Int32(single), PROPERTY_NORMAL);
}

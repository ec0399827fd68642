#include "room/layers/layer_scripts.h"

#include "object/events.h"
#include "object/instances/engine_instances.h"
#include "room/cameras/cameras.h"
#include "room/layers/layers.h"
#include "script/builtin_functions.h"
#include "script/scripts.h"
#include "value/arguments.h"
#include "value/scoped_value.h"

CInstance* LayerScriptInstance = nullptr;

void Layer_MakeScriptInstance() {
    if (!LayerScriptInstance) LayerScriptInstance = EngineInstance_Create();
}
void Layer_EndScriptInstance() { EngineInstance_End(LayerScriptInstance); }

void RoomLayer::SetBeginScript(const RValue& value) {
    CheckScriptReference(value, "layer_script_begin");
    beginScript.Set(value);
}
void RoomLayer::SetEndScript(const RValue& value) {
    CheckScriptReference(value, "layer_script_end");
    endScript.Set(value);
}
bool RoomLayer::HasScript() const {
    return ScriptReference_IsSet(beginScript.Get()) || ScriptReference_IsSet(endScript.Get());
}

namespace {

// While a script runs, its instance is on the layer.
class LayerScriptScope {
  public:
    explicit LayerScriptScope(int32_t layerID) {
        Layer_MakeScriptInstance();
        instance = LayerScriptInstance;
        instance->Set(INSTANCE_ON_LAYER);
        instance->layer = layerID;
    }
    ~LayerScriptScope() {
        instance->Set(INSTANCE_ON_LAYER, false);
        instance->layer = -1;
    }
    LayerScriptScope(const LayerScriptScope&) = delete;
    LayerScriptScope& operator=(const LayerScriptScope&) = delete;

    CInstance* instance;
};

} // namespace

void Layer_RunScript(int32_t layerID, const RValue& reference, int32_t eventType, int32_t eventNumber) {
    const ScopedValue script = ScopedValue::CopyOf(reference); // it may give the layer another one
    ScopedValue result;
    const PartScope event("a layer's script", layerID, eventType, eventNumber);
    if (RValue_GetKind(script) == VALUE_OBJECT) {
        Call_ScriptFunctionValue(Cameras.scriptInstance, result, script, 0, nullptr);
        return;
    }
    const int32_t number = Arg_GetInt32(&script, 0);
    if (number == -1) return;
    const LayerScriptScope scope(layerID);
    ArgumentList none{0, nullptr};
    Script_Perform(number, scope.instance, scope.instance, 0, result, none);
}

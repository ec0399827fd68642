#include "room/effects/layer_effects.h"

#include <utility>

#include "object/events.h"
#include "room/effects/effect_objects.h"
#include "room/effects/temporary_surfaces.h"
#include "room/layers/layers.h"
#include "room/live_room.h"

void Layer_SetFX(RoomLayer& layer, const RValue& effect) { layer.effect.Set(effect); }

WZObjectBase* Layer_GetEffectHost(const RoomLayer& layer) {
    return layer.fxEnabled ? FX_GetHostOfStruct(layer.effect.Get()) : nullptr;
}

void Layer_CallEffectMethod(WZObjectBase* host, int32_t layerID, const char* method, int32_t eventType,
                            int32_t eventNumber) {
    if (!host) return;
    const PartScope event("a layer's effect", layerID, eventType, eventNumber);
    RValue id = RValue::Int32(layerID);
    FX_CallStructMethod(host, method, 1, &id);
}

namespace {

// Effects are game code, which may change the set and the layers.
template<class Visit> void ForEachEffectLayer(Visit visit) {
    const CRoom* room = Room_Current();
    if (!room) return;
    for (int32_t id : std::vector<int32_t>(room->effectLayerIds))
        if (RoomLayer* layer = Layer_FindByID(room, id)) visit(*layer);
}

int64_t frameCounter = 0;

} // namespace

void FX_StepAll() {
    ForEachEffectLayer([](RoomLayer& layer) {
        layer.fxEnabled = layer.fxEnableRequest;
        EffectInstance* effect = FX_GetInstance(layer.effect.Get());
        if (layer.visible && layer.fxEnabled && effect &&
            std::exchange(effect->lastStep, frameCounter) != frameCounter)
            FX_CallStructMethod(effect->host, "step", 0, nullptr);
    });
    FX_AgeTempSurfaces();
    ++frameCounter;
}

void FX_CallRoomEvent(const char* method) {
    ForEachEffectLayer([=](const RoomLayer& layer) {
        FX_CallStructMethod(FX_GetHostOfStruct(layer.effect.Get()), method, 0, nullptr);
    });
}

// --- through the game's life ------------------------------------------------------------------------------

namespace {

bool roomEffectsBuilt = false;

EffectInstance*
CreateStoredEffect(const LayerEffectInfo stored) { // a copy: a constructor may destroy the layer
    EffectInstance* effect = FX_CreateStruct(stored.effectType);
    if (!effect) return nullptr;
    for (const LayerEffectParam& parameter : stored.params)
        std::visit(
            [&](const auto& values) { FX_SetParameterValues(*effect->host, parameter.name.c_str(), values); },
            parameter.values);
    FX_SetSingleLayer(*effect->host, stored.singleLayerOnly);
    return effect;
}

// Older games ask for an effect by the name of the layer alone.
EffectInstance* CreateEffect(const RoomLayer& layer) {
    if (layer.effectInfo) return CreateStoredEffect(*layer.effectInfo);
    const bool named = layer.name.starts_with("effect_") || layer.name.starts_with("filter_");
    return named && RValue_GetKind(layer.effect.Get()) == VALUE_UNDEFINED ? FX_CreateStruct("_" + layer.name)
                                                                          : nullptr;
}

void FX_CreateLayerEffect(CRoom& room, int32_t layerID) {
    const RoomLayer* asking = Layer_FindByID(&room, layerID);
    EffectInstance* effect = asking ? CreateEffect(*asking) : nullptr;
    RoomLayer* layer = Layer_FindByID(&room, layerID);
    if (!effect || !layer) return;
    Layer_SetFX(*layer, RValue::Object(effect));
    room.AddFXLayer(layerID);
}

} // namespace

// Constructors are game code, which may add rooms and change their layers.
void FX_RebuildRoomEffects() {
    if (std::exchange(roomEffectsBuilt, true)) return;
    for (size_t index = 0, count = RoomTemplates.size(); index < count; ++index) {
        if (!RoomTemplates[index]) continue;
        std::vector<int32_t> layerIDs;
        for (const RoomLayer* layer : RoomTemplates[index]->layers)
            layerIDs.push_back(layer->id);
        for (int32_t id : layerIDs)
            FX_CreateLayerEffect(*RoomTemplates[index], id);
    }
}

void FX_FreeAll() {
    for (const auto& room : RoomTemplates) {
        if (!room) continue;
        for (RoomLayer* layer : room->layers)
            Layer_SetFX(*layer, RValue::Undefined());
        room->ClearFXLayers();
    }
    FX_EndConstructorSelf();
    FX_FreeTempSurfaces();
    roomEffectsBuilt = false;
}

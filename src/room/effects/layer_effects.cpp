#include "room/effects/layer_effects.h"

#include <algorithm>

#include "core/consoles.h"
#include "graphics/layer_effects.h"
#include "object/events.h"
#include "room/layers/layers.h"
#include "room/live_room.h"

void Layer_SetFX(RoomLayer& layer, const RValue& effect) { layer.effect.Set(effect); }

WZObjectBase* Layer_GetEffectHost(const RoomLayer& layer) {
    return layer.fxEnabled ? FX_GetHostOfStruct(layer.effect.Get()) : nullptr;
}

void Layer_CallEffectMethod(WZObjectBase* host, int32_t layerID, const char* method, int32_t eventType,
                            int32_t eventNumber) {
    if (!host) return;
    const EventScope event(layerID, eventType, eventNumber);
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

void CallEffect(const RoomLayer& layer, const char* method) {
    if (WZObjectBase* host = FX_GetHostOfStruct(layer.effect.Get()))
        FX_CallStructMethod(host, method, 0, nullptr);
}

} // namespace

void FX_StepAll() {
    ForEachEffectLayer([](RoomLayer& layer) {
        layer.fxEnabled = layer.fxEnableRequest;
        if (layer.visible && layer.fxEnabled) CallEffect(layer, "step");
    });
}

void FX_CallRoomEvent(const char* method) {
    ForEachEffectLayer([=](const RoomLayer& layer) { CallEffect(layer, method); });
}

namespace {

bool HasEffects(const CRoom* room) {
    if (room)
        for (const RoomLayer* layer : room->layers)
            if (layer->effectInfo) return true;
    return false;
}

} // namespace

// Effects cannot be made yet. The descriptions stay with the layers, which are drawn without.
void FX_RebuildRoomEffects() {
    if (std::ranges::any_of(RoomTemplates, [](const auto& room) { return HasEffects(room.get()); }))
        DebugConsole.Output("This game has layers with effects, which are not available yet\n");
}

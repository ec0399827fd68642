#include "particle/particle_layers.h"

#include <utility>
#include <vector>

#include "core/game_format.h"
#include "particle/particle_systems.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "value/conversions.h"

namespace {

std::vector<int32_t> PendingDepthChanges;

// Null: on the managed layer of its depth.
void Place(int32_t id, CParticleSystem& system, RoomLayer* layer) {
    CRoom* room = Room_Current();
    if (!LayersEnabled || !room) return;
    auto element = std::make_unique<LayerParticleElement>();
    element->systemID = id;
    // The old element goes last, or it could take the very layer with it that the new one is meant for.
    const int32_t added =
        layer ? Layer_AddElement(*room, *layer, std::move(element), true)
              : Layer_AddElementAtDepth(*room, Real_ToInt32(system.depth), std::move(element), true, true);
    ParticleSystem_LeaveLayer(system);
    system.element = added;
}

} // namespace

void ParticleSystem_SetLayer(int32_t id, int32_t layerId) {
    CParticleSystem* system = ParticleSystem_Get(id);
    if (!system) return;
    RoomLayer* layer =
        Layer_GetTargetRoom() == Room_Current() ? Layer_FindByID(Room_Current(), layerId) : nullptr;
    if (layer) system->depth = float(layer->depth);
    Place(id, *system, layer);
}

const RoomLayer* ParticleSystem_FindLayer(const CParticleSystem& system) {
    const LayerElement* element = Layer_FindElement(Room_Current(), system.element);
    return element ? element->layer : nullptr;
}

int32_t ParticleSystem_GetLayer(int32_t id) {
    const CParticleSystem* system = ParticleSystem_Get(id);
    const RoomLayer* layer = system ? ParticleSystem_FindLayer(*system) : nullptr;
    return layer ? layer->id : -1;
}

void ParticleSystem_LeaveLayer(CParticleSystem& system) {
    Layer_DestroyElement(Room_Current(), std::exchange(system.element, -1), true, false);
}

void ParticleSystem_SetDepth(int32_t id, float depth) {
    CParticleSystem* system = ParticleSystem_Get(id);
    if (!system) return;
    system->depth = depth;
    if (!std::exchange(system->depthPending, true)) PendingDepthChanges.push_back(id);
}

void ParticleSystem_ApplyDepth(int32_t id) {
    if (CParticleSystem* system = ParticleSystem_Get(id)) Place(id, *system, nullptr);
}

void ParticleSystem_ApplyDepthChanges() {
    for (int32_t id : PendingDepthChanges) {
        CParticleSystem* system = ParticleSystem_Get(id); // may be another one by now
        if (system && std::exchange(system->depthPending, false)) Place(id, *system, nullptr);
    }
    PendingDepthChanges.clear();
}

void ParticleSystem_LeaveLayers() {
    ParticleSystem_ForEach([](int32_t, CParticleSystem& system) {
        const RoomLayer* layer = ParticleSystem_FindLayer(system);
        system.carriedLayer = layer && !layer->managed ? layer->name : "";
        ParticleSystem_LeaveLayer(system);
    });
}

// A room that is kept loses its own systems, too: games make them anew whenever it is entered, and would have
// them twice.
void ParticleSystem_DetachFromRoom() {
    ParticleSystem_LeaveLayers();
    ParticleSystem_ForEach([](int32_t id, const CParticleSystem& system) {
        if (system.roomBound) ParticleSystem_Destroy(id);
    });
}

void ParticleSystem_AttachToRoom() {
    CRoom* room = Room_Current();
    if (!room) return;
    ParticleSystem_ForEach([room](int32_t id, CParticleSystem& system) {
        const std::string name = std::exchange(system.carriedLayer, {});
        if (ParticleSystem_FindLayer(system)) return;
        RoomLayer* layer = name.empty() ? nullptr : Layer_FindByName(room, name.c_str());
        if (!layer && !name.empty()) layer = Layer_Create(*room, Real_ToInt32(system.depth), name);
        Place(id, system, layer);
    });
}

#include "particle/particle_systems.h"

#include "core/game_format.h"
#include "data/handle_table.h"
#include "particle/particle_drawing.h"
#include "particle/particle_layers.h"
#include "particle/particle_types.h"
#include "room/layers/layers.h"

namespace {

HandleTable<CParticleSystem> ParticleSystemTable;

} // namespace

int32_t ParticleSystem_Create(int32_t layerId, bool persistent) {
    if (LayersEnabled && layerId != -1 && !Layer_FindByID(Layer_GetTargetRoom(), layerId)) return -1;
    const int32_t id = ParticleSystemTable.Add(std::make_unique<CParticleSystem>());
    ParticleSystem_Get(id)->roomBound = LayersEnabled && !persistent;
    ParticleSystem_SetLayer(id, layerId);
    return id;
}

CParticleSystem* ParticleSystem_Get(int32_t id) { return ParticleSystemTable.Get(id); }
int32_t ParticleSystem_SlotCount() { return ParticleSystemTable.SlotCount(); }
int ParticleSystem_CountLive() { return ParticleSystemTable.CountLive(); }

void ParticleSystem_Clear(int32_t id) {
    CParticleSystem* system = ParticleSystem_Get(id);
    if (!system) return;
    static_cast<ParticleSystemContents&>(*system) = {};
    const RoomLayer* layer = ParticleSystem_FindLayer(*system);
    if (!layer || layer->depth != 0) ParticleSystem_ApplyDepth(id);
}

void ParticleSystem_Destroy(int32_t id) {
    if (const auto system = ParticleSystemTable.Take(id)) ParticleSystem_LeaveLayer(*system);
}

void Particle_ClearAll(int32_t id) {
    if (CParticleSystem* system = ParticleSystem_Get(id)) system->particles = std::vector<Particle>();
}

void Particle_Shutdown() {
    ParticleSystem_ForEach([](int32_t id, CParticleSystem&) { ParticleSystem_Destroy(id); });
    ParticleSystemTable = {};
    ParticleType_FreeAll();
    Particle_FreeShapes();
}

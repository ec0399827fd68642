#include "particle/particle_types.h"

#include "data/handle_table.h"
#include "particle/effects.h"

namespace {

HandleTable<CParticleType> ParticleTypeTable;

} // namespace

int32_t ParticleType_Create() { return ParticleTypeTable.Add(std::make_unique<CParticleType>()); }
CParticleType* ParticleType_Get(int32_t type) { return ParticleTypeTable.Get(type); }
bool ParticleType_Exists(int32_t type) { return ParticleType_Get(type) != nullptr; }

void ParticleType_Clear(int32_t type) {
    CParticleType* record = ParticleType_Get(type);
    if (!record) return;
    CParticleType cleared;
    cleared.additive = record->additive;
    std::copy(record->colours.begin() + 3, record->colours.end(), cleared.colours.begin() + 3);
    *record = cleared;
}

void ParticleType_Destroy(int32_t type) { ParticleTypeTable.Take(type); }

void ParticleType_FreeAll() {
    ParticleTypeTable = {};
    Effect_Forget();
}

int ParticleType_CountLive() { return ParticleTypeTable.CountLive(); }

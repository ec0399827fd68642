#include "particle/emitters.h"

#include <algorithm>
#include <cmath>

#include "core/consoles.h"
#include "particle/particle_life.h"
#include "particle/particle_systems.h"
#include "particle/particle_types.h"
#include "value/random.h"

namespace {

// Free places too.
CParticleEmitter* FindPlace(int32_t id, int32_t emitter) {
    CParticleSystem* system = ParticleSystem_Get(id);
    if (!system || emitter < 0 || size_t(emitter) >= system->emitters.size()) return nullptr;
    return &system->emitters[emitter];
}

CParticleEmitter* Find(int32_t system, int32_t emitter) {
    CParticleEmitter* place = FindPlace(system, emitter);
    return place && place->exists ? place : nullptr;
}

// The bell curve is cut off at three times its deviation. The inverse one has its halves exchanged.
float Particle_RandomInRange(float min, float max, int32_t distribution) {
    if (max - min <= 0) return min;
    if (distribution != EMITTER_GAUSSIAN && distribution != EMITTER_INVERSE_GAUSSIAN)
        return float(min + Random_Real(1) * (max - min));
    float x;
    do
        x = float((Random_Real(1) - 0.5) * 6);
    while (Random_Real(1) >= std::exp(-x * x / 2));
    if (distribution == EMITTER_GAUSSIAN)
        x += 3;
    else if (x < 0)
        x += 6;
    return min + x * 0.16666667f * (max - min);
}

// From 0 to 1 across and down the region's rectangle.
struct Share {
    float across, down;
};

bool LiesIn(int32_t shape, Share share) {
    const float x = share.across - 0.5f, y = share.down - 0.5f;
    if (shape == EMITTER_ELLIPSE) return x * x + y * y <= 0.25f;
    return shape != EMITTER_DIAMOND || std::abs(x) + std::abs(y) <= 0.5f;
}

Share DrawPlace(const EmitterRegion& region) {
    Share share;
    do {
        share.across = Particle_RandomInRange(0, 1, region.distribution);
        share.down = Particle_RandomInRange(0, 1, region.distribution);
        if (region.shape == EMITTER_LINE) return {share.across, share.across};
        if (region.distribution == EMITTER_INVERSE_GAUSSIAN) { // along the edges, not only in the corners
            float& evenly = Random_Real(1) < 0.5 ? share.across : share.down;
            evenly = float(Random_Real(1));
        }
    } while (!LiesIn(region.shape, share));
    return share;
}

} // namespace

int32_t ParticleEmitter_Create(int32_t id) {
    CParticleSystem* system = ParticleSystem_Get(id);
    if (!system) return -1;
    std::vector<CParticleEmitter>& emitters = system->emitters;
    const size_t place = std::ranges::find(emitters, false, &CParticleEmitter::exists) - emitters.begin();
    emitters.resize(std::max(emitters.size(), place + 1));
    emitters[place] = {};
    return int32_t(place);
}

bool ParticleEmitter_Exists(int32_t system, int32_t emitter) { return Find(system, emitter) != nullptr; }

void ParticleEmitter_Destroy(int32_t system, int32_t emitter) {
    if (CParticleEmitter* found = Find(system, emitter)) found->exists = false;
}

void ParticleEmitter_DestroyAll(int32_t id) {
    if (CParticleSystem* system = ParticleSystem_Get(id)) system->emitters.clear();
}

void ParticleEmitter_Clear(int32_t system, int32_t emitter) {
    if (CParticleEmitter* found = Find(system, emitter)) *found = {};
}

void ParticleEmitter_Region(int32_t system, int32_t emitter, const EmitterRegion& region) {
    if (CParticleEmitter* found = Find(system, emitter)) found->region = region;
}

void ParticleEmitter_Stream(int32_t system, int32_t emitter, int32_t type, int32_t number) {
    if (CParticleEmitter* place = FindPlace(system, emitter))
        place->stream = {number, type};
    else if (ParticleSystem_Get(system))
        DebugConsole.Output("part_emitter_stream :: specified emitter does not exist\n");
    else
        DebugConsole.Output("part_emitter_stream :: particle system does not exist!\n");
}

void ParticleEmitter_Burst(int32_t system, int32_t emitter, int32_t type, int32_t number) {
    const CParticleEmitter* found = Find(system, emitter);
    if (!found) return;
    if (number < 0) number = Random_Int(number) == 0 ? 1 : 0;
    if (!ParticleType_Get(type)) number = std::min(number, 1); // each would be a line in the log
    const EmitterRegion& region = found->region;
    for (number = Particle_LimitBirths(*ParticleSystem_Get(system), number); number > 0; --number) {
        const Share share = DrawPlace(region);
        Particle_Create(system, region.xMin + (region.xMax - region.xMin) * share.across,
                        region.yMin + (region.yMax - region.yMin) * share.down, type, 1);
    }
}

int ParticleEmitter_LiveCount() {
    int count = 0;
    ParticleSystem_ForEach([&](int32_t, const CParticleSystem& system) {
        count += int(std::ranges::count(system.emitters, true, &CParticleEmitter::exists));
    });
    return count;
}

// Emitters: regions of a particle system in which particles are born, once in a burst or as a stream with
// every update. An emitter is known by its system's id and its own place in that system.
#pragma once

#include <cstdint>

#include "particle/particle_types.h"

enum EmitterShape : int32_t { EMITTER_RECTANGLE, EMITTER_ELLIPSE, EMITTER_DIAMOND, EMITTER_LINE };
enum EmitterDistribution : int32_t { EMITTER_LINEAR, EMITTER_GAUSSIAN, EMITTER_INVERSE_GAUSSIAN };

struct EmitterRegion {
    float xMin = 0, xMax = 0, yMin = 0, yMax = 0;
    int32_t shape = EMITTER_RECTANGLE;     // any other number as well
    int32_t distribution = EMITTER_LINEAR; // the same
};

struct CParticleEmitter {
    bool exists = true; // else its place is free
    ParticleSpawn stream;
    EmitterRegion region;
};

int32_t ParticleEmitter_Create(int32_t system); // -1 when there is no such system
bool ParticleEmitter_Exists(int32_t system, int32_t emitter);
void ParticleEmitter_Destroy(int32_t system, int32_t emitter);
void ParticleEmitter_DestroyAll(int32_t system);
void ParticleEmitter_Clear(int32_t system, int32_t emitter);
void ParticleEmitter_Region(int32_t system, int32_t emitter, const EmitterRegion& region);
// A number -n stands for one particle with a chance of 1 in n.
void ParticleEmitter_Stream(int32_t system, int32_t emitter, int32_t type, int32_t number);
void ParticleEmitter_Burst(int32_t system, int32_t emitter, int32_t type, int32_t number);
int ParticleEmitter_LiveCount();

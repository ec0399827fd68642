// The life of particles: their birth, and the update that ages, moves and changes them. All chance comes from
// the engine's generator in a fixed order, so the same seed gives the same picture; a range whose end is not
// above its start draws nothing.
#pragma once

#include <cstdint>

struct CParticleSystem;

void Particle_Create(int32_t id, float x, float y, int32_t type, int32_t number);
void Particle_CreateColour(int32_t id, float x, float y, int32_t type, uint32_t colour, int32_t number);

// How many of the wanted particles the system can still take. The first refusal is said in the log.
int32_t Particle_LimitBirths(CParticleSystem& system, int32_t wanted);

void ParticleSystem_Update(int32_t id);
void ParticleSystem_UpdateAll(); // those that are updated automatically

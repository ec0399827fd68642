// In games with layers a particle system is drawn as an element of a layer of the current room. Here it gets
// that element, moves it, and takes it along from room to room. In other games only its depth counts.
#pragma once

#include <cstdint>

struct CParticleSystem;
class RoomLayer;

// Takes the layer's depth. For a layer that the current room does not have, it goes to its own depth.
void ParticleSystem_SetLayer(int32_t id, int32_t layerId);
int32_t ParticleSystem_GetLayer(int32_t id); // -1 for none
const RoomLayer* ParticleSystem_FindLayer(const CParticleSystem& system);
void ParticleSystem_LeaveLayer(CParticleSystem& system);

// The element follows at the end of the stage, because the layers may be being drawn.
void ParticleSystem_SetDepth(int32_t id, float depth);
void ParticleSystem_ApplyDepth(int32_t id); // at once
void ParticleSystem_ApplyDepthChanges();

void ParticleSystem_LeaveLayers();    // all systems, which remember the names of their layers
void ParticleSystem_DetachFromRoom(); // at its end: they leave, and those that are bound to it end too
void ParticleSystem_AttachToRoom();   // when its layers are there, also those of a saved game

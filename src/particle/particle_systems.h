// Particle systems: each owns its particles, oldest first, and the emitters that make more of them. Game code
// knows a system by its place in the table here. An id that names nothing is harmless everywhere.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/memory_manager.h"
#include "particle/emitters.h"
#include "particle/particle_heading.h"

struct Particle {
    bool alive = true;
    int32_t type = 0;
    int32_t age = 0, life = 0; // in updates
    float x = 0, y = 0;
    float speed = 0;
    ParticleHeading heading;
    float orientation = 0; // degrees
    uint32_t colour = 0;
    float alpha = 1;
    float size = 1;
    int32_t startFrame = 0;
    int32_t wigglePhase = 0;

    // Swings between -1 and 1 once in a period. Another shift for each quantity keeps them out of step.
    template<uint32_t Period> float Wiggle(uint32_t shift) const {
        const float quarters = float((uint32_t(age) + shift * uint32_t(wigglePhase)) % Period) / (Period / 4);
        return (quarters > 2 ? 4 - quarters : quarters) - 1;
    }
};

// What part_system_clear takes back.
struct ParticleSystemContents {
    std::vector<Particle> particles;
    std::vector<CParticleEmitter> emitters;
    bool oldToNew = true; // the order of drawing
    float depth = 0;
    float x = 0, y = 0; // added to every particle's place when it is drawn
    bool automaticUpdate = true, automaticDraw = true;
    bool toldFull = false;
};

struct CParticleSystem : ParticleSystemContents, EngineObject {
    int32_t element = -1;      // on a layer of the current room
    bool roomBound = false;    // ends with the room
    bool depthPending = false; // the element has not followed the depth yet
    std::string carriedLayer;  // between two rooms: the name of the layer that it was on
};

// `layerId` -1: at depth 0. Answers -1 when the target room has no such layer.
int32_t ParticleSystem_Create(int32_t layerId, bool persistent);
CParticleSystem* ParticleSystem_Get(int32_t id); // null when there is none
int32_t ParticleSystem_SlotCount();              // ids lie below it
void ParticleSystem_Clear(int32_t id);
void ParticleSystem_Destroy(int32_t id);
int ParticleSystem_CountLive();

void Particle_ClearAll(int32_t id); // the system's particles
void Particle_Shutdown();           // all systems, types and shapes

// `visit` takes an id and its system, and may destroy that.
template<class Visit> void ParticleSystem_ForEach(Visit visit) {
    for (int32_t id = 0; id < ParticleSystem_SlotCount(); ++id)
        if (CParticleSystem* system = ParticleSystem_Get(id)) visit(id, *system);
}

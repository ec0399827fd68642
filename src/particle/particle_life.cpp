#include "particle/particle_life.h"

#include <algorithm>
#include <span>
#include <utility>

#include "core/consoles.h"
#include "core/profiler_marks.h"
#include "graphics/colours.h"
#include "particle/particle_systems.h"
#include "particle/particle_types.h"
#include "script/errors.h"
#include "value/conversions.h"
#include "value/random.h"

// --- birth -------------------------------------------------------------------------------------------------

namespace {

// Both far above what a game can show. The second ends chains of particles that are born, die and leave their
// own kind behind, all within one update.
constexpr int32_t MOST_PARTICLES = 1 << 21;
constexpr int32_t MOST_BIRTHS_IN_A_PASS = 1 << 18;

float Uniform(double min, double max) {
    return float(max - min > 0 ? min + Random_Real(1) * (max - min) : min);
}
float Uniform(const ParticleQuantity& quantity) { return Uniform(quantity.min, quantity.max); }

int32_t UniformWhole(int32_t min, int32_t max) {
    return Real_ToInt32(std::min<double>(Uniform(min, max), INT32_MAX)); // a float rounds the largest ones up
}

uint32_t ColourAtBirth(const CParticleType& type) {
    const std::array<int32_t, 6>& colours = type.colours;
    if (type.colourMode == ParticleColourMode::mix)
        return Colour_Merge(colours[0], colours[1], float(Random_Real(1)));
    if (type.colourMode != ParticleColourMode::rgbRange && type.colourMode != ParticleColourMode::hsvRange)
        return colours[0];
    const int32_t first = UniformWhole(colours[0], colours[1]);
    const int32_t second = UniformWhole(colours[2], colours[3]);
    const int32_t third = UniformWhole(colours[4], colours[5]);
    if (type.colourMode == ParticleColourMode::rgbRange) return GR_MakeColour(first, second, third);
    return Colour_HSVToRGB(Colour_MakeHSVTriple(float(first), float(second), float(third)));
}

Particle Particle_Init(float x, float y, int32_t typeId, const CParticleType& type) {
    Particle particle{.type = typeId, .x = x, .y = y, .alpha = type.alphas[0]};
    particle.speed = Uniform(type.speed);
    particle.heading.SetDegrees(Uniform(type.direction));
    particle.orientation = Uniform(type.orientation);
    particle.life = UniformWhole(type.lifeMin, type.lifeMax);
    particle.colour = ColourAtBirth(type);
    particle.size = Uniform(type.size);
    particle.startFrame = type.randomStartFrame ? int32_t(Random_Int(10000)) : 0;
    particle.wigglePhase = int32_t(Random_Int(100000));
    return particle;
}

// Answers the new ones.
std::span<Particle> Add(int32_t id, float x, float y, int32_t typeId, int32_t number) {
    CParticleSystem* system = ParticleSystem_Get(id);
    const CParticleType* type = ParticleType_Get(typeId);
    if (!system || !type) {
        DebugConsole.Output("part_particles_create :: particle %s does not exist!\n",
                            system ? "type" : "system");
        return {};
    }
    std::vector<Particle>& particles = system->particles;
    const size_t before = particles.size(),
                 after = before + std::max(Particle_LimitBirths(*system, number), 0);
    // In one go: a large burst would spend half of its time on moving those that are just born.
    if (after > particles.capacity()) particles.reserve(std::max(after, 2 * before));
    while (particles.size() < after)
        particles.push_back(Particle_Init(x, y, typeId, *type));
    return std::span(particles).subspan(before);
}

} // namespace

int32_t Particle_LimitBirths(CParticleSystem& system, int32_t wanted) {
    const int32_t room = MOST_PARTICLES - int32_t(system.particles.size());
    if (wanted > room && !std::exchange(system.toldFull, true))
        DebugConsole.Output("A particle system holds at most %d particles\n", MOST_PARTICLES);
    return std::min(wanted, room);
}

void Particle_Create(int32_t id, float x, float y, int32_t type, int32_t number) {
    Add(id, x, y, type, number);
}

void Particle_CreateColour(int32_t id, float x, float y, int32_t type, uint32_t colour, int32_t number) {
    for (Particle& particle : Add(id, x, y, type, number))
        particle.colour = colour;
}

// --- update ------------------------------------------------------------------------------------------------

namespace {

int32_t DrawNumber(const ParticleSpawn& spawn) {
    if (spawn.number >= 0) return spawn.number;
    return Random_Real(1) * -double(spawn.number) < 1 ? 1 : 0;
}

// Those that are born here are aged here too.
void Particle_StepAndDeath(int32_t id, CParticleSystem& system) {
    std::vector<Particle>& particles = system.particles;
    int32_t birthsLeft = MOST_BIRTHS_IN_A_PASS;
    for (size_t index = 0; index < particles.size(); ++index) {
        Particle& particle = particles[index]; // good until the next birth
        if (!particle.alive) continue;         // left by a pass that ended in an error
        particle.alive = ++particle.age < particle.life;
        const CParticleType* type = ParticleType_Get(particle.type);
        if (!type) continue;
        const ParticleSpawn& spawn = particle.alive ? type->step : type->death;
        const int32_t number = std::min(DrawNumber(spawn), birthsLeft);
        if (number == 0) continue;
        if (particle.alive && spawn.type == particle.type) {
            Error_Raise("Error: a particle cannot spawn another of the same type");
            continue;
        }
        birthsLeft -= number;
        Particle_Create(id, particle.x, particle.y, spawn.type, number);
    }
    std::erase_if(particles, [](const Particle& particle) { return !particle.alive; });
}

void Particle_Move(Particle& particle, const CParticleType& type, ParticleVelocity pull) {
    ParticleHeading& heading = particle.heading;
    particle.speed = std::max(particle.speed + type.speed.increment, 0.0f);
    if (type.direction.increment != 0) heading.SetDegrees(heading.Degrees() + type.direction.increment);
    particle.orientation += type.orientation.increment;
    ParticleVelocity velocity = heading.At(particle.speed);
    if (type.gravity != 0) {
        velocity = {velocity.x + pull.x, velocity.y + pull.y};
        particle.speed = heading.Follow(velocity);
    }
    if (type.speed.wiggle != 0 || type.direction.wiggle != 0)
        velocity = ParticleVelocity::Of(particle.speed + particle.Wiggle<20>(4) * type.speed.wiggle,
                                        heading.Degrees() + particle.Wiggle<24>(3) * type.direction.wiggle);
    particle.x += velocity.x;
    particle.y += velocity.y;
}

// Whoever is alive by now has an age from 1 to below its life.
void Particle_UpdateLook(Particle& particle, const CParticleType& type) {
    particle.size = std::max(particle.size + type.size.increment, 0.0f);
    const float halves = 2 * float(particle.age) / float(particle.life);
    const std::array<int32_t, 6>& colours = type.colours;
    if (type.colourMode == ParticleColourMode::two)
        particle.colour = Colour_Merge(colours[0], colours[1], halves / 2);
    else if (type.colourMode == ParticleColourMode::three)
        particle.colour = halves < 1 ? Colour_Merge(colours[0], colours[1], halves)
                                     : Colour_Merge(colours[1], colours[2], halves - 1);
    const std::array<float, 3>& alphas = type.alphas;
    particle.alpha = halves < 1 ? (1 - halves) * alphas[0] + halves * alphas[1]
                                : (halves - 1) * alphas[2] + (2 - halves) * alphas[1];
}

void MoveAndChange(CParticleSystem& system) {
    int32_t typeId = -1; // particles come in runs of one type
    const CParticleType* type = nullptr;
    ParticleVelocity pull;
    for (Particle& particle : system.particles) {
        if (particle.type != typeId) {
            type = ParticleType_Get(typeId = particle.type);
            if (type && type->gravity != 0)
                pull = ParticleVelocity::Of(type->gravity, type->gravityDirection);
        }
        if (!type) continue;
        Particle_Move(particle, *type, pull);
        Particle_UpdateLook(particle, *type);
    }
}

} // namespace

void ParticleSystem_Update(int32_t id) {
    CParticleSystem* system = ParticleSystem_Get(id);
    if (!system) return;
    Particle_StepAndDeath(id, *system);
    MoveAndChange(*system);
    for (int32_t emitter = 0; emitter < int32_t(system->emitters.size()); ++emitter) {
        const ParticleSpawn stream = system->emitters[emitter].stream;
        ParticleEmitter_Burst(id, emitter, stream.type, stream.number);
    }
}

void ParticleSystem_UpdateAll() {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_PARTICLE_SYSTEM_UPDATE_ALL);
    ParticleSystem_ForEach([](int32_t id, const CParticleSystem& system) {
        if (system.automaticUpdate) ParticleSystem_Update(id);
    });
}

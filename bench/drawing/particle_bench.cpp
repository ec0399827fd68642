// A fountain in its steady state, updated and drawn on a device that only counts. The argument is the number
// of particles that are alive.
#include <benchmark/benchmark.h>

#include "particle/particle_systems.h"
#include "support/played_game.h"

namespace {

void Fountain(benchmark::State& state) {
    constexpr int LIFE = 100;
    PlayedGame game(packer::GameBuilder{.rooms = {{.name = "room"}}});
    const int system = ParticleSystem_Create(-1, true), typeId = ParticleType_Create();
    CParticleType& type = *ParticleType_Get(typeId);
    type.shape = pt_shape_spark;
    type.lifeMin = LIFE - 20;
    type.lifeMax = LIFE + 20;
    type.size = {0.1f, 0.3f, -0.001f};
    type.speed = {2, 6};
    type.direction = {60, 120};
    type.orientation = {0, 360, 2};
    type.gravity = 0.1f;
    type.colourMode = ParticleColourMode::three;
    type.colours = {0xFFFFFF, 0x00FFFF, 0x0000FF};
    type.SetAlpha(1, 0);
    const int emitter = ParticleEmitter_Create(system);
    ParticleEmitter_Region(system, emitter, {300, 340, 400, 410, EMITTER_ELLIPSE});
    ParticleEmitter_Stream(system, emitter, typeId, int(state.range(0)) / LIFE);
    game.Frames(2 * LIFE);
    for (auto _ : state)
        game.Frames(1);
    state.counters["particles"] = double(ParticleSystem_Get(system)->particles.size());
}
BENCHMARK(Fountain)->Arg(20'000)->Arg(200'000)->Unit(benchmark::kMillisecond);

} // namespace

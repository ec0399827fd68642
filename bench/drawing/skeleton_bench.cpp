// Whole frames of a game with a crowd of skeletons or of nine-slice panels, drawn on a device that only
// counts.
#include <benchmark/benchmark.h>

#include "skeleton/walker.h"
#include "support/played_game.h"

namespace {

void PlayCrowd(benchmark::State& state, const packer::Sprite& sprite, float scale) {
    packer::GameBuilder description;
    description.sprites = {sprite};
    description.objects = {{.name = "obj_one", .sprite = sprite.name}};
    packer::Layer crowd{.name = "Crowd"};
    for (int i = 0; i < state.range(0); ++i)
        crowd.instances.push_back({"obj_one", i * 7 % 600, i * 13 % 440, 0, scale, scale});
    description.rooms = {{.name = "room", .layers = {crowd}}};
    PlayedGame game(description);
    for (auto _ : state)
        game.Frames(1);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void Skeletons(benchmark::State& state) { PlayCrowd(state, WalkerSprite(), 1); }
BENCHMARK(Skeletons)->Arg(200)->Arg(2000)->Unit(benchmark::kMicrosecond);

// The second argument is the mode of edges and centre: stretched in 9 quads, or repeated in 144.
void Panels(benchmark::State& state) {
    const int mode = int(state.range(1));
    PlayCrowd(state,
              {.name = "spr_panel",
               .frames = {packer::Picture(24, 24, 0xFFFFFFFF)},
               .nineSlice = packer::NineSlice{8, 8, 8, 8, true, {mode, mode, mode, mode, mode}}},
              4);
}
BENCHMARK(Panels)->Args({1000, 0})->Args({10000, 0})->Args({1000, 1})->Unit(benchmark::kMicrosecond);

} // namespace

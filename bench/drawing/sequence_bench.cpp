// What a step costs with many playing sequences, and with many instances whose sprite carries one.
#include <benchmark/benchmark.h>

#include "object/instances/instance_services.h"
#include "room/live_room.h"
#include "runner/frame/update_stages.h"
#include "sequence/playback/sequence_instances.h"
#include "support/played_game.h"

namespace {

using packer::TrackKind;

packer::Track Moving(TrackKind kind, const char* resource) {
    packer::Track track{kind, "", {{0, 120, {}, resource}}};
    for (const char* parameter : {"position", "rotation", "scale"}) {
        track.tracks.push_back({.name = parameter});
        for (int key = 0; key < 8; ++key)
            track.tracks.back().keys.push_back({float(key * 16), 1, {key + 1.0, 8.0 - key}});
    }
    return track;
}

// Ten tracks with position, rotation and scale; two of them play a sequence of two more.
packer::GameBuilder Game(int64_t sequences, bool spriteHasSequence) {
    const packer::Picture dot = packer::DrawPicture({"#"});
    const packer::Track sprite = Moving(TrackKind::graphic, "spr"),
                        nested = Moving(TrackKind::sequence, "inner");
    packer::GameBuilder game;
    game.sequences = {{.name = "outer",
                       .length = 120,
                       .playback = packer::Playback::loop,
                       .tracks = std::vector(8, sprite)},
                      {.name = "inner", .length = 120, .tracks = {sprite, sprite}},
                      {.name = "walk",
                       .length = 6,
                       .playback = packer::Playback::loop,
                       .speed = 15,
                       .tracks = {{TrackKind::spriteFrames, "", {{0, 1, {0}}, {1, 3, {1}}, {4, 2, {2}}}}}}};
    game.sequences[0].tracks.insert(game.sequences[0].tracks.end(), 2, nested);
    game.sprites = {{.name = "spr", .frames = {dot, dot, dot}, .sequence = spriteHasSequence ? "walk" : ""}};
    game.objects = {{.name = "obj", .sprite = "spr"}};
    game.rooms = {{.name = "room", .layers = {{.name = "Stage"}}}};
    for (int number = 0; number < sequences; ++number)
        game.rooms[0].layers[0].sequences.push_back({.x = number % 600, .head = float(number % 120)});
    return game;
}

void SequenceStep(benchmark::State& state, bool paused) {
    PlayedGame played(Game(state.range(0), false));
    played.Frames(1);
    if (paused)
        Room_ForEachSequence(Room_Current(),
                             [](auto&, CSequenceInstance& instance) { SequenceInstance_Pause(instance); });
    for (auto _ : state)
        Run_Update();
}
BENCHMARK_CAPTURE(SequenceStep, playing, false)->Arg(500)->Arg(5000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SequenceStep, paused, true)->Arg(500)->Unit(benchmark::kMillisecond);

// Each sends a message in every step, and no sequence listens.
void SequenceMessages(benchmark::State& state) {
    packer::GameBuilder game = Game(state.range(0), false);
    game.sequences[0].tracks.clear();
    for (int frame = 0; frame < 120; ++frame)
        game.sequences[0].messages.push_back({float(frame), {"hello"}});
    PlayedGame played(game);
    played.Frames(1);
    for (auto _ : state)
        Run_Update();
}
BENCHMARK(SequenceMessages)->Arg(300)->Arg(3000)->Unit(benchmark::kMillisecond);

void SequenceFrame(benchmark::State& state) {
    PlayedGame played(Game(500, false));
    for (auto _ : state)
        played.Frames(1);
}
BENCHMARK(SequenceFrame)->Unit(benchmark::kMillisecond);

void SpriteStep(benchmark::State& state, bool withSequence) {
    PlayedGame played(Game(0, withSequence));
    for (int number = 0; number < 10'000; ++number)
        Instance_CreateAtDepth(0, 0, 0, 0);
    for (auto _ : state)
        Run_Update();
}
BENCHMARK_CAPTURE(SpriteStep, with_sequence, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SpriteStep, plain, false)->Unit(benchmark::kMillisecond);

} // namespace

// What a video, gestures and the call of a library cost a frame.
#include <benchmark/benchmark.h>

#include "host/media/video_tracks.h"
#include "input/gestures/gestures.h"
#include "input/input_state.h"
#include "support/own_folder.h"
#include "support/played_game.h"
#include "system/extensions/library_calls.h"

namespace {

constexpr int WIDTH = 1920, HEIGHT = 1080;

void PaintVideoPicture(benchmark::State& state) {
    const OwnFolder folder;
    const std::string path = folder.path / "film.mp4";
    std::string problem = "ffmpeg makes no video";
    const std::string command =
        "ffmpeg -v error -f lavfi -i testsrc=1920x1080:d=0.1 -pix_fmt yuv420p " + path;
    const auto track = std::system(command.c_str()) == 0 ? HostPictureTrack::Open(path, problem) : nullptr;
    if (!track) return state.SkipWithError(problem.c_str());
    std::vector<uint8_t> pixels(WIDTH * HEIGHT * 4);
    for (auto _ : state)
        track->Paint(pixels.data());
}
BENCHMARK(PaintVideoPicture)->Unit(benchmark::kMillisecond);

// A tap on a heap of instances, from the press to the end of the gesture.
void TapOnCrowd(benchmark::State& state) {
    packer::GameBuilder game;
    game.sprites = {{.name = "spr",
                     .frames = {packer::Picture(8, 8)},
                     .boxMode = packer::BoxMode::manual,
                     .box = {0, 0, 7, 7}}};
    game.objects = {
        {.name = "obj", .sprite = "spr", .events = {{"Gesture 0", "push.v self.x\npop.v.v self.x"}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances"}}}};
    game.rooms[0].layers[0].instances.assign(state.range(0), {"obj"});
    PlayedGame played(game);
    played.Frames(1);
    GestureSettings.doubleTapTime = -1;
    for (auto _ : state) {
        for (int frame = 0; frame < 3; ++frame) {
            (frame == 0 ? IO_OnButtonDown : IO_OnButtonUp)(1, 4, 4);
            IO_Update();
            Gesture_Update();
        }
    }
}
BENCHMARK(TapOnCrowd)->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);

void CallLibrary(benchmark::State& state) {
    const int function = DLL_Define("libm.so.6", "fmax", {.argumentCount = 2});
    RValue args[] = {RValue::Real(1), RValue::Real(2)}, result = RValue::Undefined();
    for (auto _ : state)
        DLL_Call(nullptr, nullptr, function, 2, args, result);
}
BENCHMARK(CallLibrary);

} // namespace

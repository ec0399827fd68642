// The engine's own share of drawing with shaders and vertex buffers, on the recorder; and what shaders add to
// the start of a game, on OpenGL.
#include <benchmark/benchmark.h>

#include <random>

#include "graphics/shaders/shaders.h"
#include "graphics/vertex_buffers/vertex_buffers.h"
#include "script/builtin_functions.h"
#include "support/played_game.h"
#include "support/shader_listings.h"
#include "system/machine/release_mode.h"

namespace {

// No two are alike, in this run or an earlier one, so that the driver's cache cannot help.
packer::GameBuilder GameWithShaders(int count) {
    static auto variant = std::random_device()() % 1000000;
    packer::GameBuilder game;
    game.sprites = {{.name = "spr_picture", .frames = {ColourfulPicture()}}};
    for (int i = 0; i < count; ++i) {
        std::string code = "mul r0.xyzw, r0.xyzw, l(1." + std::to_string(variant++) + ")\n";
        for (int step = 0; step < 10; ++step)
            code += "mad r1.xy, cb0[0].xyxx, r0.xyxx, v2.xyxx\nsample r1.xyzw, r1.xyxx, t0.xyzw, s0\nadd "
                    "r0.xyzw, r0.xyzw, r1.xyzw\n";
        game.shaders.push_back(SpriteShader("sh_some", "uniform tint, float4, cb0[0]", code));
    }
    game.rooms = {{.name = "room"}};
    return game;
}

// As the interpreter calls it.
class Routine {
  public:
    explicit Routine(const char* name) : routine(Function_FindBuiltin(name)->routine) {}
    template<class... Numbers> double operator()(Numbers... numbers) const {
        RValue args[sizeof...(numbers) + 1] = {RValue::Real(numbers)...}, result = RValue::Real(0);
        routine(result, nullptr, nullptr, sizeof...(numbers), args);
        return result.real;
    }

  private:
    BuiltinRoutine routine;
};

void UniformWrite(benchmark::State& state) {
    const PlayedGame game(GameWithShaders(1));
    const Routine set("shader_set_uniform_f");
    const int tint = Shader_GetUniform(Shader_Get(0), "tint");
    Shader_Set(0);
    for (auto _ : state)
        set(tint, 1, 2, 3, 4);
}
BENCHMARK(UniformWrite);

// A frame of so many sprites, each with the other shader and a uniform of its own.
void ChangingShader(benchmark::State& state) {
    PlayedGame game(GameWithShaders(2));
    game.Frames(1);
    const Routine choose("shader_set"), set("shader_set_uniform_f"), draw("draw_sprite");
    const int tint = Shader_GetUniform(Shader_Get(0), "tint");
    for (auto _ : state) {
        for (int i = 0; i < state.range(0); ++i) {
            choose(i % 2);
            set(tint, i, 2, 3, 4);
            draw(0, 0, 10, 10);
        }
        VertexBuilder_Flush();
        VertexBuilder_EndFrame();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ChangingShader)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

constexpr int MILLION = 999999;

double MakeFormat() {
    for (const char* step : {"vertex_format_begin", "vertex_format_add_position_3d",
                             "vertex_format_add_colour", "vertex_format_add_texcoord"})
        Routine{step}();
    return Routine("vertex_format_end")();
}

void Fill(double buffer, double format) {
    const Routine position("vertex_position_3d"), colour("vertex_colour"), texcoord("vertex_texcoord");
    Routine("vertex_begin")(buffer, format);
    for (int i = 0; i < MILLION; ++i) {
        position(buffer, i, 1, 2);
        colour(buffer, 0xFFFFFF, 1);
        texcoord(buffer, 0, 1);
    }
    Routine("vertex_end")(buffer);
}

void WriteMillionVertices(benchmark::State& state) {
    const PlayedGame game(GameWithShaders(0));
    const double format = MakeFormat(), buffer = Routine("vertex_create_buffer")();
    Code_SetReleaseMode(state.range(0));
    for (auto _ : state)
        Fill(buffer, format);
    Code_SetReleaseMode(true);
}
BENCHMARK(WriteMillionVertices)->ArgName("validating")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond);

void SubmitMillionVertices(benchmark::State& state) {
    const PlayedGame game(GameWithShaders(0));
    const double buffer = Routine("vertex_create_buffer")();
    const Routine submit("vertex_submit");
    Fill(buffer, MakeFormat());
    if (state.range(0)) Routine("vertex_freeze")(buffer);
    for (auto _ : state) {
        submit(buffer, TRIANGLE_LIST, -1);
        VertexBuilder_Flush();
        VertexBuilder_EndFrame();
    }
}
BENCHMARK(SubmitMillionVertices)->ArgName("frozen")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

void StartWithShaders(benchmark::State& state) {
    for (auto _ : state)
        const StartedGame game(GameWithShaders(int(state.range(0))),
                               state.range(1) ? Gpu_CreateOpenGL() : nullptr);
}
BENCHMARK(StartWithShaders)
    ->ArgNames({"shaders", "opengl"})
    ->ArgsProduct({{0, 50}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

} // namespace

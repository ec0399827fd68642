// What drawing costs the engine itself, against a device that only counts, and what a frame of sprites costs
// on a real device, beside LÖVE where it is installed.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <string>

#include "bench_display.h"
#include "core/game_format.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "graphics/view/view.h"
#include "particle/particle_drawing.h"
#include "particle/particle_life.h"
#include "particle/particle_systems.h"
#include "room/layers/layers.h"
#include "room/layers/tilemaps.h"
#include "sprite/sprite_drawing.h"
#include "support/gpu_recorder.h"
#include "support/played_game.h"

namespace {

constexpr int WIDTH = 1280, HEIGHT = 720;

void StartGraphics(std::unique_ptr<GpuDevice> device) {
    StartDisplay(std::move(device), nullptr, WIDTH, HEIGHT, HEADER_INTERPOLATE);
    GR_Draw_SetColourWord(0xFFFFFFFF);
}

void BeginPicture(TextureD3D* target) {
    Start_Frame();
    if (target) GR_D3D_SetRenderTarget(0, target);
    GR_SetViewport(0, 0, WIDTH, HEIGHT);
    GR_Set2DView(0, 0, WIDTH, HEIGHT, 0);
}

std::vector<int> MakePages(int count) {
    const std::vector<uint32_t> pixels(32 * 32, 0xC0FFFFFF);
    std::vector<int> pages;
    for (int i = 0; i < count; ++i)
        pages.push_back(GR_Texture_CreateFromMemory(32, 32, pixels.data(), pixels.size() * 4));
    return pages;
}

void DrawSprites(const std::vector<int>& pages, int count) {
    for (int i = 0; i < count; ++i)
        GR_Texture_DrawExt(pages[size_t(i) % pages.size()], 0, 0, float(i * 37 % (WIDTH - 32)),
                           float(i * 91 % (HEIGHT - 32)), 1, 1, 0, 0xFFFFFF, 1);
}

// The argument says on how many pages the quads lie in turn.
void QuadsOnRecorder(benchmark::State& state) {
    constexpr int QUADS = 100000;
    auto device = std::make_unique<GpuRecorder>();
    GpuRecorder* recorder = device.get();
    StartGraphics(std::move(device));
    recorder->recording = false;
    auto pages = MakePages(int(state.range(0)));
    for (auto _ : state) {
        recorder->ClearRecord();
        BeginPicture(nullptr);
        DrawSprites(pages, QUADS);
        End_Frame(true);
    }
    state.counters["draws"] = double(recorder->drawCount);
    state.SetItemsProcessed(int64_t(state.iterations()) * QUADS);
    GR_Shutdown();
}
BENCHMARK(QuadsOnRecorder)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

// The scenes that games are made of; the peer's main.lua has the same.
enum Scene {
    SPRITES,
    TURNED_SPRITES,
    HEALTH_BARS,
    BLEND_CHANGES,
    WHOLE_PICTURES,
    TILEMAPS,
    LARGE_SURFACE,
    SMALL_SURFACES,
    PARTICLES,
};
constexpr const char* SCENE_NAMES[] = {"sprites", "turned",  "bars",     "blends",   "pictures",
                                       "tiles",   "surface", "surfaces", "particles"};
constexpr int TILE_SIZE = 16, TILE_KINDS = 16, SMALL_SURFACE = 64, PARTICLE_LIFE = 100;

packer::GameBuilder GameWithPictures() {
    packer::GameBuilder game;
    game.sprites = {{.name = "spr", .frames = {packer::Picture(32, 32, 0xC0FFFFFF)}}};
    packer::Picture tiles(TILE_SIZE * TILE_KINDS, TILE_SIZE);
    for (int i = 0; i < int(tiles.pixels.size()); ++i)
        tiles.pixels[size_t(i)] = 0xC0000000 | uint32_t(i % tiles.width);
    game.backgrounds = {{.name = "tiles", .picture = tiles, .tiles = packer::TileGrid{}}};
    game.rooms = {{.name = "room", .width = WIDTH, .height = HEIGHT}};
    return game;
}

// A map that fills the window wherever it has scrolled to.
LayerTilemapElement MakeTilemap() {
    LayerTilemapElement map;
    map.tileset = 0;
    map.width = WIDTH / TILE_SIZE + 1;
    map.height = HEIGHT / TILE_SIZE;
    for (int i = 0; i < map.width * map.height; ++i)
        map.cells.push_back(uint32_t(1 + i % (TILE_KINDS - 1)));
    return map;
}

int MakeParticles(int count, bool additive) {
    const int system = ParticleSystem_Create(-1, true), typeId = ParticleType_Create();
    CParticleType& type = *ParticleType_Get(typeId);
    type.sprite = 0;
    type.lifeMin = type.lifeMax = PARTICLE_LIFE;
    type.speed = {1, 1};
    type.direction = {0, 360};
    type.SetAlpha(1, 0);
    type.additive = additive;
    const int emitter = ParticleEmitter_Create(system);
    ParticleEmitter_Region(system, emitter, {0, WIDTH, 0, HEIGHT});
    ParticleEmitter_Stream(system, emitter, typeId, count / PARTICLE_LIFE);
    for (int i = 0; i < PARTICLE_LIFE; ++i)
        ParticleSystem_Update(system);
    return system;
}

class SceneDrawing {
  public:
    SceneDrawing(Scene scene, int count) : scene(scene), count(count) {
        const std::vector<uint32_t> pixels(WIDTH * HEIGHT, 0xC0FFFFFF);
        wholePicture = GR_Texture_CreateFromMemory(WIDTH, HEIGHT, pixels.data(), pixels.size() * 4);
        if (scene == LARGE_SURFACE) surfaces = {GR_Surface_Create(WIDTH, HEIGHT)};
        if (scene == SMALL_SURFACES)
            for (int i = 0; i < count; ++i)
                surfaces.push_back(GR_Surface_Create(SMALL_SURFACE, SMALL_SURFACE));
        if (scene == PARTICLES) systems = {MakeParticles(count / 2, false), MakeParticles(count / 2, true)};
    }

    void Draw() {
        ++frame;
        if (scene == LARGE_SURFACE) BeginSurface(surfaces[0]);
        for (int system : systems) {
            ParticleSystem_Update(system);
            ParticleSystem_DrawIt(system);
        }
        for (int i = 0; i < count && scene != PARTICLES; ++i)
            DrawOne(i, float(i * 37 % (WIDTH - 32)), float(i * 91 % (HEIGHT - 32)));
        GR_SetBlendPreset(0);
        if (scene == LARGE_SURFACE) EndSurface(surfaces[0], 0, 0);
    }

  private:
    static void BeginSurface(int surface) {
        GR_Surface_SetTarget(0, surface);
        GR_Draw_Clear(0);
    }
    static void EndSurface(int surface, float x, float y) {
        GR_Surface_ResetTarget();
        GR_Surface_Draw(surface, x, y);
    }

    void DrawOne(int i, float x, float y) {
        switch (scene) {
        case WHOLE_PICTURES:
            GR_Texture_DrawExt(wholePicture, 0, 0, 0, 0, 1, 1, 0, 0xFFFFFF, 1);
            return;
        case TILEMAPS: // each in front of another, and faster
            Tilemap_DrawAt(tilemap, float(-(frame * (i + 1) % TILE_SIZE)), 0, 0);
            return;
        case SMALL_SURFACES:
            BeginSurface(surfaces[size_t(i)]);
            SpriteDraw(Sprite_Get(0), 0, 16, 16, 1, 1, 0, 0xFFFFFF, 1);
            EndSurface(surfaces[size_t(i)], x, y);
            return;
        case BLEND_CHANGES:
            GR_SetBlendPreset(i % 2);
            break;
        default:
            break;
        }
        SpriteDraw(Sprite_Get(0), 0, x, y, 1, 1, scene == TURNED_SPRITES ? float(i) : 0, 0xFFFFFF, 1);
        if (scene == HEALTH_BARS) GR_Draw_Rectangle(x, y, x + 30, y + 4, false);
    }

    const Scene scene;
    const int count;
    int frame = 0;
    int wholePicture;
    const LayerTilemapElement tilemap = MakeTilemap();
    std::vector<int> surfaces, systems;
};

// Milliseconds of the processor for its quickest frame, or 0 where LÖVE is not installed.
double MeasureLove(Scene scene, int count, bool sharp) {
    std::string command = std::string("SDL_VIDEODRIVER=offscreen SCENE=") + SCENE_NAMES[scene] +
                          " COUNT=" + std::to_string(count) + (sharp ? " SHARP=1" : "") +
                          " love '" LOVE_SCENES_FOLDER "' 2>/dev/null";
    FILE* love = popen(command.c_str(), "r");
    char text[64] = "";
    if (love && !std::fgets(text, sizeof text, love)) text[0] = 0;
    if (love) pclose(love);
    return std::atof(text);
}

// A frame as games draw it: a scene into an off-screen picture, which is copied to the frame and from there
// to the window. A busy machine disturbs the quickest frame least.
void FrameBesideLove(benchmark::State& state) {
    const auto scene = Scene(state.range(0));
    const auto count = int(state.range(1));
    const bool sharp = state.range(2);
    PlayedGame game(GameWithPictures(), Gpu_CreateOpenGL());
    game.Frames(1);
    GR_SetTextureInterpolation(!sharp);
    SceneDrawing drawing(scene, count);
    TextureD3D* room = TextureD3D_Create(WIDTH, HEIGHT, 0, CREATE_TARGET | CREATE_DEPTH, TEXTURE_RGBA8);
    std::clock_t quickest = std::numeric_limits<std::clock_t>::max();
    for (auto _ : state) {
        const std::clock_t start = std::clock();
        BeginPicture(room);
        GR_Draw_Clear(0xFF000000);
        drawing.Draw();
        GR_D3D_SetRenderTarget(0, GR_D3D_GetDisplayTarget());
        GR_D3D_CopyToTarget(room, 0, 0);
        End_Frame(true);
        quickest = std::min(quickest, std::clock() - start);
    }
    TextureD3D_Free(room);
    state.SetLabel(SCENE_NAMES[scene] + std::string(sharp ? ", sharp" : ""));
    const double own = double(quickest) * 1000 / CLOCKS_PER_SEC;
    state.counters["own_ms"] = own;
    if (const double love = MeasureLove(scene, count, sharp)) {
        state.counters["love_ms"] = love;
        state.counters["of_love"] = own / love;
    }
}
BENCHMARK(FrameBesideLove)
    ->Args({SPRITES, 0, false})
    ->Args({SPRITES, 1000, false})
    ->Args({SPRITES, 10000, false})
    ->Args({SPRITES, 1000, true})
    ->Args({TURNED_SPRITES, 1000, false})
    ->Args({TURNED_SPRITES, 1000, true})
    ->Args({HEALTH_BARS, 2000, false})
    ->Args({BLEND_CHANGES, 2000, false})
    ->Args({WHOLE_PICTURES, 10, false})
    ->Args({WHOLE_PICTURES, 10, true})
    ->Args({TILEMAPS, 3, false})
    ->Args({TILEMAPS, 3, true})
    ->Args({LARGE_SURFACE, 1000, false})
    ->Args({SMALL_SURFACES, 200, false})
    ->Args({PARTICLES, 5000, false})
    ->Args({PARTICLES, 5000, true})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MinTime(2);

} // namespace

// What drawing a room costs the engine itself, on a device that only counts: 10,000 instances on ten layers
// over a tilemap of 100 x 100 tiles, half of which the window shows.
#include <benchmark/benchmark.h>

#include "bench_display.h"
#include "core/game_format.h"
#include "graphics/device/device.h"
#include "graphics/drawing/primitives.h"
#include "graphics/textures/texture_pages.h"
#include "graphics/textures/textures.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "room/cameras/cameras.h"
#include "room/drawing/frame_drawing.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "script/game_code.h"
#include "sprite/backgrounds.h"
#include "sprite/sprites.h"
#include "support/gpu_recorder.h"
#include "support/packed_game.h"

namespace {

constexpr int LAYERS = 10, INSTANCES = 10000, MAP_SIZE = 100, TILE_SIZE = 16;
constexpr int ROOM_SIZE = MAP_SIZE * TILE_SIZE;
constexpr int WIDTH = 200, HEIGHT = 100; // small, because the device really clears its textures

packer::GameBuilder CrowdedGame() {
    packer::GameBuilder game;
    const packer::Picture square(16, 16, 0xFF8040FF);
    game.sprites = {{.name = "spr", .frames = {square}}};
    game.backgrounds = {{.name = "tiles",
                         .picture = packer::Picture(32, 16, 0xFF00FF00),
                         .tiles = packer::TileGrid{.width = TILE_SIZE, .height = TILE_SIZE}}};
    game.objects = {{.name = "obj", .sprite = "spr"}};
    packer::Room room{.name = "room", .width = ROOM_SIZE, .height = ROOM_SIZE};
    for (int layer = 0; layer < LAYERS; ++layer) {
        room.layers.push_back({.name = "layer" + std::to_string(layer)});
        for (int i = layer; i < INSTANCES; i += LAYERS)
            room.layers.back().instances.push_back(
                {.object = "obj", .x = i * 7 % ROOM_SIZE, .y = i * 13 % ROOM_SIZE});
    }
    packer::Tilemap map{"tiles", MAP_SIZE, std::vector<uint32_t>(MAP_SIZE * MAP_SIZE, 1)};
    room.layers.push_back({.name = "map", .tilemap = map});
    game.rooms = {room};
    return game;
}

void Enter(const PackedGame& game) {
    LayersEnabled = true;
    GameCode.bytecodeVersion = 17;
    Object_Init();
    Room_Init();
    Camera_CreateDefault();
    TexturePages_Init();
    TexturePages_LoadEntries(game.Chunk("TPAG"), game.File());
    Texture_Load(game.Chunk("TXTR"), game.File());
    Sprite_Load(game.Chunk("SPRT"), game.File());
    Background_Load(game.Chunk("BGND"), game.File());
    Object_Load(game.Chunk("OBJT"), game.File());
    Room_Load(game.Chunk("ROOM"), game.File());
    LiveRoomSlots.push_back(std::make_unique<CRoom>());
    Room_SetCurrent(LiveRoomSlots[0].get());
    LiveRoomSlots[0]->CopyFrom(*Room_Get(0), true);
    Layer_StartRoom(*LiveRoomSlots[0]);
}

void DrawCrowdedRoom(benchmark::State& state) {
    auto device = std::make_unique<GpuRecorder>();
    device->recording = false;
    GpuRecorder* recorder = device.get();
    StartDisplay(std::move(device), nullptr, WIDTH, HEIGHT, 0);
    const PackedGame game(CrowdedGame());
    Enter(game);
    CRoom& room = *Room_Current();
    room.view_enabled = true; // the upper half
    room.views[0].view_visible = true;
    CCamera& camera = Cameras.CreateCamera();
    camera.SetRectangle({0, 0, ROOM_SIZE, ROOM_SIZE / 2, 0});
    room.views[0].view_camera = camera.id;
    uint64_t before = recorder->vertexCount;
    for (auto _ : state) {
        before = recorder->vertexCount;
        Start_Frame();
        DrawRoom();
        End_Frame(true);
    }
    state.counters["vertices"] = static_cast<double>(recorder->vertexCount - before);
    Room_Free();
    Sprite_FreeAll();
    GR_Shutdown();
}
BENCHMARK(DrawCrowdedRoom)->Unit(benchmark::kMillisecond);

void UpdateCrowdedLayers(benchmark::State& state) {
    const PackedGame game(CrowdedGame());
    Enter(game);
    for (auto _ : state)
        Room_Current()->UpdateLayers();
    Room_Free();
    Sprite_FreeAll();
}
BENCHMARK(UpdateCrowdedLayers)->Unit(benchmark::kMicrosecond);

} // namespace

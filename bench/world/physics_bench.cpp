// Boxes that fall into a heap: as instances with collision events, through a whole frame or only its physics,
// and as the same bodies in the library alone. The argument is their number. Then liquid that sloshes in a
// basin.
#include <benchmark/benchmark.h>

#include "object/instances/instance_services.h"
#include "physics/fixtures.h"
#include "physics/physics.h"
#include "physics/physics_world.h"
#include "physics/shapes.h"
#include "support/played_game.h"

namespace {

constexpr int FRAMES = 240; // most of them land within these
constexpr int ROWS = 10;
constexpr float HALF_GROUND = 10000, HALF_BOX = 10; // pixels

b2Vec2 PlaceOf(int body) { return {float(body / ROWS * 24 + body % 3), float(-40 - body % ROWS * 26)}; }

packer::GameBuilder Heap() {
    const auto box = [](float half, float density) {
        return packer::ObjectPhysics{.points = {{-half, -10}, {half, -10}, {half, 10}, {-half, 10}},
                                     .density = density};
    };
    const std::string count = "push.v global.hits\npush.e 1\nadd.i.v\npop.v.v global.hits\n";
    packer::GameBuilder game;
    game.globalCode = {{"hits", "push.e 0\npop.v.i global.hits\n"}};
    game.sprites = {{.name = "dot", .frames = {packer::DrawPicture({"#"})}}};
    game.objects = {{.name = "box",
                     .sprite = "dot",
                     .visible = false,
                     .events = {{"Collision box", count}, {"Collision ground", count}},
                     .physics = box(HALF_BOX, 0.5f)},
                    {.name = "ground", .sprite = "dot", .physics = box(HALF_GROUND, 0)}};
    game.rooms = {{.name = "room", .layers = {{.name = "Things"}}, .physics = packer::RoomPhysics{}}};
    return game;
}

void MakeBodies(int count) {
    Instance_CreateAtDepth(1, HALF_GROUND - 100, 0, 0);
    for (int body = 0; body < count; ++body)
        Instance_CreateAtDepth(0, PlaceOf(body).x, PlaceOf(body).y, 0);
}

void HeapOfInstances(benchmark::State& state) {
    PlayedGame game(Heap());
    MakeBodies(int(state.range(0)));
    for (auto _ : state)
        game.Frames(1);
}
BENCHMARK(HeapOfInstances)->Arg(500)->Arg(5000)->Iterations(FRAMES)->Unit(benchmark::kMillisecond);

void StepOfTheHeap(benchmark::State& state) {
    PlayedGame game(Heap());
    MakeBodies(int(state.range(0)));
    for (auto _ : state)
        PhysicsWorldUpdate(false);
}
BENCHMARK(StepOfTheHeap)->Arg(500)->Arg(5000)->Iterations(FRAMES)->Unit(benchmark::kMillisecond);

void HeapInTheLibraryAlone(benchmark::State& state) {
    b2World world({0, 10});
    const auto add = [&](b2Vec2 pixels, float half, float density) {
        b2BodyDef body;
        body.type = density > 0 ? b2_dynamicBody : b2_staticBody;
        body.position = 0.1f * pixels;
        body.linearDamping = body.angularDamping = 0.1f;
        const b2PolygonShape shape = Shape_MakeBox(0.1f * half, 1, b2Vec2_zero);
        world.CreateBody(&body)->CreateFixture(&shape, density)->SetRestitution(0.1f);
    };
    add({HALF_GROUND - 100, 0}, HALF_GROUND, 0);
    for (int body = 0; body < state.range(0); ++body)
        add(PlaceOf(body), HALF_BOX, 0.5f);
    for (auto _ : state)
        world.Step(1 / 60.0f, 10, 10);
}
BENCHMARK(HeapInTheLibraryAlone)->Arg(500)->Arg(5000)->Iterations(FRAMES)->Unit(benchmark::kMillisecond);

void CreateBodies(benchmark::State& state) {
    PlayedGame game(Heap());
    for (auto _ : state)
        MakeBodies(int(state.range(0)));
}
BENCHMARK(CreateBodies)->Arg(500)->Arg(5000)->Iterations(1)->Unit(benchmark::kMillisecond);

void SloshingLiquid(benchmark::State& state) {
    PlayedGame game(Heap());
    CPhysicsWorld& world = *PhysicsWorld_Current();
    constexpr float DEPTH = 37.5f; // metres
    const float width = float(state.range(0)) * Liquid::STRIDE * Liquid::STRIDE / DEPTH;
    CPhysicsFixture basin = PhysicsFixture_MakeTemporary();
    basin.SetChainShape(false);
    for (b2Vec2 corner : {b2Vec2(0, -200), b2Vec2(0, 0), b2Vec2(1.5f * width, 0), b2Vec2(1.5f * width, -200)})
        basin.AddPoint(corner);
    world.BindFixture(basin, *Instance_CreateAtDepth(1, 0, 0, 0), b2Vec2_zero, false);
    world.liquid.plan.group.position = {width / 2 + 1, -DEPTH / 2 - 2};
    world.liquid.plan.shape =
        std::make_unique<b2PolygonShape>(Shape_MakeBox(width / 2, DEPTH / 2, b2Vec2_zero));
    world.liquid.CreateGroup();
    for (auto _ : state)
        game.Frames(1);
    state.counters["particles"] = double(world.liquid.particles.size());
}
BENCHMARK(SloshingLiquid)->Arg(5000)->Arg(50000)->Iterations(FRAMES)->Unit(benchmark::kMillisecond);

} // namespace

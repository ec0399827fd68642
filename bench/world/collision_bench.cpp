// What collisions cost a frame: the collision stage with thousands of instances that all move and have
// collision events, and a thousand callers that ask whether a place is taken. Beside them the same crowd in
// the broad phase of Box2D, which finds the pairs that overlap.
#include <benchmark/benchmark.h>
#include <box2d/b2_broad_phase.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "bare_engine.h"
#include "collision/collision_events.h"
#include "collision/collision_queries.h"
#include "collision/collision_tree.h"
#include "core/game_format.h"
#include "core/memory_manager.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "runner/registration/variable_tables.h"
#include "script/link_record.h"
#include "script/variables.h"
#include "sprite/sprites.h"
#include "support/packed_game.h"
#include "value/collector/collector.h"

namespace {

// --- who moves ---------------------------------------------------------------------------------------------

constexpr int SIZE = 16; // of everybody
constexpr int CALLERS = 1000;

struct Mover {
    float x, y, dx, dy;

    Mover Next() const { return {x + dx, y + dy, dx, dy}; }
    void TurnBack() {
        dx = -dx;
        dy = -dy;
    }
};

// In a room that grows with them, so that it is always as crowded.
struct Crowd {
    explicit Crowd(int64_t count, float distance = 4 * SIZE) : side(distance * std::sqrt(float(count))) {
        std::mt19937 random(4711);
        std::uniform_real_distribution<float> place(0, side), speed(-3, 3);
        for (int64_t i = 0; i < count; ++i)
            movers.push_back({place(random), place(random), speed(random), speed(random)});
    }
    void Step(Mover& mover) const {
        mover = mover.Next();
        if (mover.x < 0 || mover.x > side || mover.y < 0 || mover.y > side) mover.TurnBack();
    }

    const float side;
    std::vector<Mover> movers;
};

// --- as instances ------------------------------------------------------------------------------------------

struct World {
    // All have the event for each other, or only a ship in their middle has it for them.
    explicit World(const Crowd& crowd, bool aroundShip = false) {
        [[maybe_unused]] static const bool started = Start();
        CurrentInstances = &room;
        object = Object_Add();
        const int32_t asking = aroundShip ? Object_Add() : object;
        std::unique_ptr<ObjectEvent> event(new ObjectEvent{std::make_unique<CCode>(0), asking});
        Object_Get(object)->spriteIndex = Object_Get(asking)->spriteIndex = 0;
        Object_Get(asking)->DefineEvent(EVENT_COLLISION, object, std::move(event));
        ObjectEventLists_Build();
        for (const Mover& mover : crowd.movers)
            instances.push_back(Instance_CreateAtDepth(object, mover.x, mover.y, 0));
        if (aroundShip)
            instances.push_back(Instance_CreateAtDepth(asking, crowd.side / 2, crowd.side / 2, 0));
    }
    ~World() {
        for (CInstance* instance : instances)
            RemoveInstance(instance);
        GC_Collect();
        Object_Free();
        CollisionTree_Reset();
        CurrentInstances = nullptr;
    }

    static bool Start() {
        StartBareEngine();
        packer::GameBuilder game;
        game.layers = LayersEnabled;
        game.sprites = {{.name = "spr_box", .frames = {packer::Picture(SIZE, SIZE, 0xFFFFFFFF)}}};
        static const PackedGame packed(game);
        return Sprite_Load(packed.Chunk("SPRT"), packed.File());
    }

    RoomInstances room;
    int object;
    std::vector<CInstance*> instances;
};

void RunStage(benchmark::State& state, Crowd& crowd, World& world) {
    EventsRun = 0;
    for (auto _ : state) {
        for (size_t i = 0; i < crowd.movers.size(); ++i) {
            crowd.Step(crowd.movers[i]);
            world.instances[i]->SetPosition(crowd.movers[i].x, crowd.movers[i].y);
        }
        HandleCollision();
    }
    state.counters["events"] = double(EventsRun) / double(state.iterations());
}

void CollisionStage(benchmark::State& state) {
    Crowd crowd(state.range(0));
    World world(crowd);
    RunStage(state, crowd, world);
}
BENCHMARK(CollisionStage)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

// Large ones that lie over each other, and only a ship among them wants to know whom it touches.
void BulletsAroundShip(benchmark::State& state) {
    Crowd crowd(state.range(0), 12);
    World world(crowd, true);
    for (size_t i = 0; i < crowd.movers.size(); ++i) {
        world.instances[i]->SetImageXScale(3);
        world.instances[i]->SetImageYScale(3);
    }
    RunStage(state, crowd, world);
}
BENCHMARK(BulletsAroundShip)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

// Everybody asks whether the next place is taken, and goes there if it is not.
void PlaceMeeting(benchmark::State& state) {
    Crowd crowd(state.range(0));
    World world(crowd);
    int64_t taken = 0;
    for (auto _ : state)
        for (int i = 0; i < CALLERS; ++i) {
            Mover& mover = crowd.movers[i];
            const Mover next = mover.Next();
            if (Collision_PlaceMeeting(world.instances[i], world.object, next.x, next.y)) {
                ++taken;
                mover.TurnBack();
            } else {
                crowd.Step(mover);
                world.instances[i]->SetPosition(mover.x, mover.y);
            }
        }
    state.counters["taken"] = double(taken) / double(state.iterations());
}
BENCHMARK(PlaceMeeting)->Arg(1000)->Arg(20000)->Unit(benchmark::kMicrosecond);

// All stand on one heap, where the first one that is tested is the answer.
void PlaceInHeap(benchmark::State& state) {
    Crowd crowd(state.range(0));
    std::ranges::fill(crowd.movers, Mover{});
    World world(crowd);
    for (auto _ : state)
        for (int i = 0; i < CALLERS; ++i)
            benchmark::DoNotOptimize(Collision_PlaceMeeting(world.instances[i], world.object, 1, 1));
}
BENCHMARK(PlaceInHeap)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMicrosecond);

// Everybody has moved, and callers ask who is near. In one heap that is everybody, and the first one will do.
void LookRound(benchmark::State& state, bool inHeap) {
    constexpr float RADIUS = 50;
    Crowd crowd(state.range(0));
    if (inHeap) std::ranges::fill(crowd.movers, Mover{});
    World world(crowd);
    int64_t seen = 0;
    for (auto _ : state) {
        for (size_t i = 0; i < crowd.movers.size(); ++i) {
            crowd.Step(crowd.movers[i]);
            world.instances[i]->SetPosition(crowd.movers[i].x, crowd.movers[i].y);
        }
        const EventPass pass;
        for (int i = 0; i < CALLERS; ++i) {
            const auto [x, y, dx, dy] = crowd.movers[i];
            FoundInstances found;
            Collision_FindEllipse(world.instances[i], x - RADIUS, y - RADIUS, x + RADIUS, y + RADIUS,
                                  world.object, false, true, inHeap ? nullptr : &found);
            seen += std::ssize(found);
        }
    }
    state.counters["seen"] = double(seen) / double(state.iterations()) / CALLERS;
}
BENCHMARK_CAPTURE(LookRound, spread, false)->Arg(1000)->Arg(20000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(LookRound, heap, true)->Arg(1000)->Arg(20000)->Unit(benchmark::kMicrosecond);

// --- in Box2D ----------------------------------------------------------------------------------------------

b2AABB BoxOf(const Mover& mover) { return {{mover.x, mover.y}, {mover.x + SIZE, mover.y + SIZE}}; }

struct BroadPhase : b2BroadPhase {
    explicit BroadPhase(Crowd& crowd) : crowd(crowd) {
        for (Mover& mover : crowd.movers)
            proxies.push_back(CreateProxy(BoxOf(mover), &mover));
    }
    void Step(size_t number) {
        Mover& mover = crowd.movers[number];
        crowd.Step(mover);
        MoveProxy(proxies[number], BoxOf(mover), {mover.dx, mover.dy});
    }

    Crowd& crowd;
    std::vector<int32_t> proxies;
};

struct PairCounter {
    void AddPair(void*, void*) { ++pairs; }
    int64_t pairs = 0;
};

// Finds only the pairs of those that have left their margins, and leaves the others to the caller's memory.
void Box2DPairs(benchmark::State& state) {
    Crowd crowd(state.range(0));
    BroadPhase broadPhase(crowd);
    PairCounter counter;
    for (auto _ : state) {
        for (size_t i = 0; i < crowd.movers.size(); ++i)
            broadPhase.Step(i);
        broadPhase.UpdatePairs(&counter);
    }
    state.counters["pairs"] = double(counter.pairs) / double(state.iterations());
}
BENCHMARK(Box2DPairs)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

struct PlaceQuery {
    const BroadPhase& broadPhase;
    const Mover& caller;
    b2AABB box;
    bool isTaken = false;

    bool QueryCallback(int32_t proxy) {
        const auto& mover = *static_cast<const Mover*>(broadPhase.GetUserData(proxy));
        isTaken = &mover != &caller && b2TestOverlap(BoxOf(mover), box);
        return !isTaken;
    }
};

void Box2DPlaces(benchmark::State& state) {
    Crowd crowd(state.range(0));
    BroadPhase broadPhase(crowd);
    int64_t taken = 0;
    for (auto _ : state)
        for (int i = 0; i < CALLERS; ++i) {
            Mover& mover = crowd.movers[i];
            PlaceQuery query{broadPhase, mover, BoxOf(mover.Next())};
            broadPhase.Query(&query, query.box);
            if (query.isTaken) {
                ++taken;
                mover.TurnBack();
            } else {
                broadPhase.Step(size_t(i));
            }
        }
    state.counters["taken"] = double(taken) / double(state.iterations());
}
BENCHMARK(Box2DPlaces)->Arg(1000)->Arg(20000)->Unit(benchmark::kMicrosecond);

} // namespace

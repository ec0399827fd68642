// What collisions cost a frame: the collision stage with thousands of instances that all move and have
// collision events, and callers that ask whether a place is taken.
#include <benchmark/benchmark.h>
#include <box2d/b2_broad_phase.h>

#include <cmath>
#include <random>

#include "collision/collision_events.h"
#include "collision/collision_queries.h"
#include "collision/collision_tree.h"
#include "core/game_format.h"
#include "core/memory_manager.h"
#include "core/timing.h"
#include "object/builtin_variables.h"
#include "object/events.h"
#include "object/instance_services.h"
#include "object/objects.h"
#include "packer/game_builder.h"
#include "runner/variable_tables.h"
#include "script/link_record.h"
#include "sprite/sprites.h"
#include "value/collector.h"

namespace {

int64_t Collisions = 0;
void CountEvent(CInstance*, CInstance*) { ++Collisions; }

constexpr float SIZE = 16; // of everybody

// Where things are and how they move: in a room that is as crowded however many there are.
struct Mover {
    float x, y, dx, dy;
};

struct Crowd {
    explicit Crowd(int64_t count) : side(SIZE * 4 * std::sqrt(float(count))) {
        std::mt19937 random(4711);
        std::uniform_real_distribution<float> place(0, side), speed(-3, 3);
        for (int64_t i = 0; i < count; ++i)
            movers.push_back({place(random), place(random), speed(random), speed(random)});
    }
    void Step(Mover& mover) const {
        mover.x += mover.dx;
        mover.y += mover.dy;
        if (mover.x < 0 || mover.x > side) mover.dx = -mover.dx;
        if (mover.y < 0 || mover.y > side) mover.dy = -mover.dy;
    }
    // Whoever cannot go on turns back.
    static void Decide(Mover& mover, const Mover& next, bool isTaken) {
        if (isTaken)
            mover = {mover.x, mover.y, -next.dx, -next.dy};
        else
            mover = next;
    }

    float side;
    std::vector<Mover> movers;
};

struct World {
    explicit World(const Crowd& crowd) {
        static const bool started = Start();
        benchmark::DoNotOptimize(started);
        CurrentInstances = &room;
        object = Object_Add();
        std::unique_ptr<ObjectEvent> event(new ObjectEvent{std::make_unique<CCode>(0), object});
        Object_Get(object)->spriteIndex = 0;
        Object_Get(object)->DefineEvent(EVENT_COLLISION, object, std::move(event));
        ObjectEventLists_Build();
        for (const Mover& mover : crowd.movers)
            instances.push_back(Instance_CreateAtDepth(object, mover.x, mover.y, 0));
    }
    ~World() {
        for (CInstance* instance : room.active) {
            instance->RemoveFromIdMap();
            instance->Unlink();
            GCObjectContainer_Remove(instance);
        }
        GC_Collect();
        Object_Free();
        CollisionTree_Rebuild(true);
        CurrentInstances = nullptr;
    }

    static bool Start() {
        MemoryManager_Init();
        Timing_Init();
        Variable_RegisterBuiltIns();
        GlobalObject = WZObjectBase_Alloc(2, VALUE_UNSET, OBJECT_STRUCT, false);
        GlobalObject->AddObject("ObjectContainer", new GCObjectContainer, 0);
        static LinkedEvent event{"event", reinterpret_cast<void (*)()>(CountEvent), nullptr};
        LinkRecord.events = &event;
        LinkRecord.codeEntryCount = 1;
        packer::GameBuilder game;
        game.layers = LayersEnabled;
        const packer::Picture picture(16, 16, 0xFFFFFFFF);
        game.sprites = {{.name = "spr_box", .frames = {picture}}};
        static const std::vector<uint8_t> packed = game.Pack();
        const ByteReader file(packed, "game");
        ByteReader at = file;
        for (at.Seek(8); at.ReadText(4) != "SPRT";)
            at.Skip(at.ReadUInt32());
        const uint32_t length = at.ReadUInt32();
        return Sprite_Load(file.Range(at.Position(), length, "SPRT"), file);
    }

    RoomInstances room;
    int object;
    std::vector<CInstance*> instances;
};

void CollisionStage(benchmark::State& state) {
    Crowd crowd(state.range(0));
    World world(crowd);
    Collisions = 0;
    for (auto _ : state) {
        for (size_t i = 0; i < crowd.movers.size(); ++i) {
            crowd.Step(crowd.movers[i]);
            world.instances[i]->SetPosition(crowd.movers[i].x, crowd.movers[i].y);
        }
        HandleCollision();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    state.counters["events"] = double(Collisions) / double(state.iterations());
}
BENCHMARK(CollisionStage)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

b2AABB BoxAt(float x, float y) { return {{x, y}, {x + SIZE, y + SIZE}}; }

// Lists the pairs that overlap, and tests those that it knows, as a contact manager does.
struct Contacts {
    void AddPair(void* first, void* second) {
        const auto a = int32_t(reinterpret_cast<intptr_t>(first)), b = int32_t(reinterpret_cast<intptr_t>(second));
        pairs.emplace_back(std::min(a, b), std::max(a, b));
    }
    std::vector<std::pair<int32_t, int32_t>> pairs;
};

void Box2DBroadPhase(benchmark::State& state) {
    Crowd crowd(state.range(0));
    b2BroadPhase broadPhase;
    std::vector<int32_t> proxies;
    for (const Mover& mover : crowd.movers)
        proxies.push_back(broadPhase.CreateProxy(BoxAt(mover.x, mover.y), reinterpret_cast<void*>(proxies.size())));
    int64_t found = 0;
    for (auto _ : state) {
        Contacts contacts;
        for (size_t i = 0; i < crowd.movers.size(); ++i) {
            Mover& mover = crowd.movers[i];
            crowd.Step(mover);
            broadPhase.MoveProxy(proxies[i], BoxAt(mover.x, mover.y), {mover.dx, mover.dy});
        }
        broadPhase.UpdatePairs(&contacts);
        found += int64_t(contacts.pairs.size());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    state.counters["pairs"] = double(found) / double(state.iterations());
}
BENCHMARK(Box2DBroadPhase)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

// 1,000 callers ask whether the next place on their way is taken, and go there if it is not.
void PlaceMeeting(benchmark::State& state) {
    Crowd crowd(state.range(0));
    World world(crowd);
    int64_t taken = 0;
    for (auto _ : state)
        for (int i = 0; i < 1000; ++i) {
            Mover next = crowd.movers[i];
            crowd.Step(next);
            const bool isTaken = Collision_PlaceMeeting(world.instances[i], world.object, next.x, next.y);
            if (!isTaken) world.instances[i]->SetPosition(next.x, next.y);
            crowd.Decide(crowd.movers[i], next, isTaken);
            taken += isTaken;
        }
    state.counters["taken"] = double(taken) / double(state.iterations());
}
BENCHMARK(PlaceMeeting)->Arg(1000)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

void Box2DQueries(benchmark::State& state) {
    Crowd crowd(state.range(0));
    b2BroadPhase broadPhase;
    std::vector<int32_t> proxies;
    for (const Mover& mover : crowd.movers)
        proxies.push_back(broadPhase.CreateProxy(BoxAt(mover.x, mover.y), reinterpret_cast<void*>(proxies.size())));
    struct Search {
        const b2BroadPhase& broadPhase;
        int32_t caller;
        b2AABB box;
        bool hit = false;
        bool QueryCallback(int32_t proxy) {
            hit = proxy != caller && b2TestOverlap(broadPhase.GetFatAABB(proxy), box);
            return !hit;
        }
    };
    int64_t taken = 0;
    for (auto _ : state)
        for (int i = 0; i < 1000; ++i) {
            Mover next = crowd.movers[i];
            crowd.Step(next);
            Search search{broadPhase, proxies[i], BoxAt(next.x, next.y)};
            broadPhase.Query(&search, search.box);
            if (!search.hit) broadPhase.MoveProxy(proxies[i], search.box, {next.dx, next.dy});
            crowd.Decide(crowd.movers[i], next, search.hit);
            taken += search.hit;
        }
    state.counters["taken"] = double(taken) / double(state.iterations());
}
BENCHMARK(Box2DQueries)->Arg(1000)->Arg(2000)->Arg(20000)->Unit(benchmark::kMicrosecond);

} // namespace

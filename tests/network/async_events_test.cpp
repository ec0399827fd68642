#include "network/async_events.h"

#include <functional>
#include <gmock/gmock.h>
#include <thread>
#include <vector>

#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "network/game_event.h"
#include "value/scoped_value.h"

namespace {

double LoadedReal(const char* key) {
    ScopedLock lock(DsMutex);
    CDS_Map* map = DsMap_Get(AsyncLoadMap);
    CDS_MapEntry* entry = map ? map->Find(ScopedValue(key)) : nullptr;
    return entry ? entry->value.real : -1;
}

// The game's answer to events: notes down kind and "id", then does what the test wants.
struct DeliveredEvent {
    int kind;
    double id;
    bool operator==(const DeliveredEvent&) const = default;
};
std::vector<DeliveredEvent> Delivered;
std::function<void()> OnEvent;

class AsyncEvents : public testing::Test {
  protected:
    AsyncEvents() {
        GameEvent = [](int kind) {
            Delivered.push_back({kind, LoadedReal("id")});
            if (OnEvent) std::exchange(OnEvent, nullptr)();
        };
    }
    ~AsyncEvents() override {
        AsyncEvent_FreeAll();
        EXPECT_EQ(AsyncLoadMap, -1);
        EXPECT_EQ(MapCount(), 0);
        DS_FreeAll();
        OnEvent = nullptr;
        Delivered.clear();
    }
    static int MapCount() {
        int slotCount;
        return DsMap_CountLive(slotCount);
    }
    static void Post(double id, int kind = ASYNC_SYSTEM) {
        AsyncEvent_Post(DsMap_CreateWithValues({{"id", id}}), kind);
    }
    using Events = std::vector<DeliveredEvent>;
    static Events NextFrame() {
        AsyncEvent_Process();
        return std::exchange(Delivered, {});
    }
};

TEST_F(AsyncEvents, EventsOfOtherThreadsComeOnceInTheNextFrame) {
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([thread] {
            for (int i = 0; i < 100; ++i)
                Post(thread * 100 + i);
        });
    Events events = NextFrame(); // while they post
    for (std::thread& thread : threads)
        thread.join();
    for (const DeliveredEvent& event : NextFrame())
        events.push_back(event);
    ASSERT_EQ(events.size(), 400u);
    double last[4] = {-1, -1, -1, -1}; // each thread's events in the order it posted them
    for (const DeliveredEvent& event : events) {
        double& before = last[int(event.id) / 100];
        EXPECT_LT(before, event.id);
        before = event.id;
    }
    EXPECT_EQ(NextFrame(), Events());
    EXPECT_EQ(MapCount(), 0);
}

TEST_F(AsyncEvents, WhatAnEventPostsComesInTheSameFrame) {
    Post(1);
    Post(2);
    OnEvent = [] { Post(3); };
    EXPECT_EQ(NextFrame(), (Events{{75, 1}, {75, 2}, {75, 3}}));
}

TEST_F(AsyncEvents, GameCodeMayDestroyWhatTheEventBrought) {
    int buffer = Buffer_Create(4, buffer_fixed, 1);
    AsyncEvent_PostWithBuffer(DsMap_CreateWithValues({{"id", 1}}), buffer, ASYNC_NETWORKING);
    int newMap = -1;
    OnEvent = [&] {
        DsMap_Destroy(AsyncLoadMap);
        newMap = DsMap_Create();
        EXPECT_EQ(newMap, AsyncLoadMap); // the lowest free number
        Buffer_Free(buffer);
        EXPECT_EQ(Buffer_Create(4, buffer_fixed, 1), buffer);
    };
    NextFrame();
    EXPECT_NE(DsMap_Get(newMap), nullptr);
    EXPECT_NE(Buffer_Get(buffer), nullptr);
    DsMap_Destroy(newMap);

    AsyncEvent_PostWithBuffer(DsMap_Create(), buffer, ASYNC_NETWORKING);
    NextFrame();
    EXPECT_EQ(Buffer_Get(buffer), nullptr);

    // The map of an answer's headers belongs to the event as well.
    const auto complete = [](HTTP_REQ_CONTEXT* request, void*, int32_t& map) -> int {
        map = DsMap_CreateWithValues({{"response_headers", request->headerMap}});
        return ASYNC_HTTP;
    };
    auto* request = new HTTP_REQ_CONTEXT("", 0, complete, nullptr, nullptr);
    const int headers = request->headerMap;
    request->status = REQUEST_FINISHED;
    OnEvent = [&] {
        DsMap_Destroy(headers);
        EXPECT_EQ(DsMap_Create(), headers);
    };
    NextFrame();
    EXPECT_NE(DsMap_Get(headers), nullptr);
    DsMap_Destroy(headers);
}

TEST_F(AsyncEvents, AnErrorInGameCodeLeavesNothingBehind) {
    Post(1);
    Post(2);
    OnEvent = [] { throw std::runtime_error("game code"); };
    EXPECT_THROW(AsyncEvent_Process(), std::runtime_error);
    EXPECT_EQ(AsyncLoadMap, -1);
    Delivered.clear();
    EXPECT_EQ(NextFrame(), (Events{{75, 2}}));
}

// A request whose owner ends it by hand.
struct Request final : HTTP_REQ_CONTEXT {
    explicit Request(int kind = ASYNC_HTTP)
        : HTTP_REQ_CONTEXT("http://example", 10, Complete, CleanUp, this), kind(kind) {
        eachFrame = [](HTTP_REQ_CONTEXT* request) { ++static_cast<Request*>(request)->frames; };
    }
    static int Complete(HTTP_REQ_CONTEXT* request, void* userData, int32_t& map) {
        EXPECT_EQ(request, userData);
        map = DsMap_CreateWithValues({{"id", request->id}});
        return static_cast<Request*>(request)->kind;
    }
    static void CleanUp(HTTP_REQ_CONTEXT*) { ++cleanUps; }
    int kind;
    int frames = 0;
    static inline int cleanUps = 0;
};

TEST_F(AsyncEvents, RequestsTellOfTheirProgressUntilTheyAreFinished) {
    Request::cleanUps = 0;
    auto* first = new Request;
    auto* second = new Request;
    EXPECT_EQ(second->id, first->id + 1);
    EXPECT_EQ(first->data[9], 0xFF);
    EXPECT_EQ(NextFrame(), Events());

    first->status = REQUEST_RECEIVING;
    first->received = 5;
    double received = 0;
    OnEvent = [&] { received = LoadedReal("sizeDownloaded"); };
    EXPECT_EQ(NextFrame(), (Events{{62, double(first->id)}}));
    EXPECT_EQ(received, 5);
    EXPECT_EQ(first->frames, 2);

    // Newer requests stand in front, ready events behind.
    const double firstId = first->id, secondId = second->id;
    Post(1000);
    first->status = second->status = REQUEST_FINISHED;
    EXPECT_EQ(NextFrame(), (Events{{62, secondId}, {62, firstId}, {75, 1000}}));

    (new Request(-1))->status = REQUEST_FINISHED; // has no event
    EXPECT_EQ(NextFrame(), Events());
    EXPECT_EQ(Request::cleanUps, 3);
    delete new Request; // leaves the list
    new Request;        // is still at work when the game ends
    Post(1);
}

} // namespace

#include <thread>

#include "data/structures/ds_maps.h"
#include "network/async_events.h"
#include "network/upcalls.h"
#include "object/object_world.h"

namespace {

class AsyncEventDispatch : public ObjectWorld {};

TEST_F(AsyncEventDispatch, InstancesReadWhatAnotherThreadPosted) {
    const int listener = NewObject(), deaf = NewObject();
    double level = 0;
    On(listener, EVENT_OTHER, ASYNC_SYSTEM, [&](CInstance* self) {
        Note(self);
        CDS_Map* map = DsMap_Get(int(Get(self, "async_load").real));
        ASSERT_NE(map, nullptr);
        level += map->Find(ScopedValue("level"))->value.real;
    });
    CInstance* first = Create(listener);
    Create(deaf);
    Create(listener);
    std::thread([] { AsyncEvent_Post(DsMap_CreateWithValues({{"level", 5}}), ASYNC_SYSTEM); }).join();
    EXPECT_EQ(TakeLog(), "");
    AsyncEvent_Process();
    EXPECT_EQ(TakeLog(), "1:7.75 3:7.75");
    EXPECT_EQ(level, 10);
    EXPECT_EQ(Get(first, "async_load").real, -1);
    AsyncEvent_Process();
    Run_DispatchAsyncEvent(OTHER_USER_0);
    EXPECT_EQ(TakeLog(), "");
}

} // namespace

#include "data/structures/ds_maps.h"

#include <atomic>
#include <thread>

#include "data/structures/ds_calls.h"
#include "data/structures/ds_lists.h"
#include "script/methods.h"
#include "value/object_world.h"

namespace {

using Maps = DataStructures;

int NewMap() { return int(Number("ds_map_create")); }

// The keys, as game code walks over them.
std::string Keys(int map, const char* first = "ds_map_find_first", const char* next = "ds_map_find_next") {
    std::string all;
    ScopedValue key = Call(first, map);
    for (int steps = 0; key.kind != VALUE_UNDEFINED && steps < 20; ++steps) {
        all += (steps ? " " : "") + Shown(key);
        key = Call(next, map, key);
    }
    return all;
}

TEST_F(Maps, KeepTheirOrderWhateverCameFirst) {
    int map = NewMap();
    for (const char* key : {"a", "score", "b"})
        Call("ds_map_add", map, key, 0);
    Call("ds_map_add", map, 2, 0);
    EXPECT_EQ(Keys(map), R"("b" 2 "score" "a")");
    EXPECT_EQ(Keys(map, "ds_map_find_last", "ds_map_find_previous"), R"("a" "score" 2 "b")");
    EXPECT_EQ(Shown(Call("ds_map_find_next", map, "missing")), "undefined");

    Call("ds_map_delete", map, 2);
    Call("ds_map_delete", map, "missing");
    EXPECT_EQ(Keys(map), R"("b" "score" "a")");
    Call("ds_map_add", map, 2, 0);
    EXPECT_EQ(Keys(map), R"("b" 2 "score" "a")");
    EXPECT_EQ(Number("ds_map_size", map), 4);

    int copy = NewMap();
    Call("ds_map_add", copy, "old", 0);
    Call("ds_map_copy", copy, map);
    Call("ds_map_copy", copy, copy);
    EXPECT_EQ(Keys(copy), Keys(map));

    // Fewer buckets, another order.
    int small = int(Number("ds_map_create", 1));
    for (const char* key : {"a", "score", "b"})
        Call("ds_map_add", small, key, 0);
    EXPECT_EQ(Keys(small), R"("a" "score" "b")");
    int standard = int(Number("ds_map_create", -4));
    Call("ds_map_copy", standard, small);
    EXPECT_EQ(Keys(standard), R"("b" "score" "a")");
}

TEST_F(Maps, KeepTheirOrderWhenTheyHaveGrownAndShrunk) {
    for (int buckets : {256, 6, 1}) {
        const int small = int(Number("ds_map_create", buckets)),
                  grown = int(Number("ds_map_create", buckets));
        for (int key = 0; key < 100; ++key) {
            Call("ds_map_add", grown, key, key);
            if (key < 9) Call("ds_map_add", small, key, key);
        }
        for (int key = 9; key < 100; ++key)
            Call("ds_map_delete", grown, key);
        EXPECT_EQ(Keys(grown), Keys(small));
        EXPECT_EQ(Keys(grown, "ds_map_find_last", "ds_map_find_previous"),
                  Keys(small, "ds_map_find_last", "ds_map_find_previous"));
        EXPECT_EQ(Number("ds_map_find_value", grown, 3), 3);
    }
}

TEST_F(Maps, FindAndWalkManyKeysWhileTheyGrowAndLoseSome) {
    constexpr int KEYS = 30000;
    const auto keyOf = [](int number) {
        return number % 2 ? ScopedValue(("key" + std::to_string(number)).c_str())
                          : ScopedValue::Owning(RValue::Real(number));
    };
    CDS_Map map;
    map.Append(ScopedValue("twice"), RValue::Real(1));
    map.Append(ScopedValue("twice"), RValue::Real(2));
    for (int number = 0; number < KEYS; ++number) {
        map.Add(keyOf(number), RValue::Real(number));
        if (number % 3 == 2) map.Delete(keyOf(number - 2));
    }
    for (int number = 0; number < KEYS; ++number) {
        const CDS_MapEntry* entry = map.Find(keyOf(number));
        ASSERT_EQ(entry ? entry->value.real : -1, number % 3 ? number : -1);
    }
    for (int older : {1, 2}) {
        EXPECT_EQ(map.Find(ScopedValue("twice"))->value.real, older);
        map.Delete(ScopedValue("twice"));
    }
    int walked = 0;
    for (const RValue* key = map.FirstKey(); key && walked < KEYS; key = map.NextKey(*key))
        ++walked;
    EXPECT_EQ(walked, KEYS / 3 * 2);
}

TEST_F(Maps, NumbersOfAllKindsAreOneKeyAndTextsAreOthers) {
    int map = NewMap();
    Call("ds_map_add", map, 3, "real");
    Call("ds_map_add", map, "3", "text");
    EXPECT_EQ(Number("ds_map_add", map, RValue::Int64(3), "again"), 0);
    EXPECT_EQ(Shown(Call("ds_map_find_value", map, RValue::Int32(3))), "\"real\"");
    EXPECT_EQ(Shown(Call("ds_map_find_value", map, "3")), "\"text\"");
    // "3" and 3 are equal values, which must not lead a walk astray.
    EXPECT_EQ(Keys(map).size(), std::string(R"(3 "3")").size());

    Call("ds_map_replace", map, RValue::Int32(3), 1);
    EXPECT_TRUE(DsMap_Get(map)->Exists(RValue::Real(3)));
    EXPECT_EQ(DsMap_Get(map)->Find(RValue::Real(3))->key.kind, VALUE_REAL);
    Call("ds_map_set", map, RValue::Int32(3), 1);
    EXPECT_EQ(DsMap_Get(map)->Find(RValue::Real(3))->key.kind, VALUE_INT32);
    EXPECT_EQ(Number("ds_map_size", map), 2);

    for (const double zero : {0.0, -0.0})
        Call("ds_map_set", map, zero, "nothing");
    EXPECT_EQ(Number("ds_map_size", map), 3);
    EXPECT_TRUE(DsMap_Get(map)->Exists(RValue::Int32(0)));
}

TEST_F(Maps, AnswerWhatChanged) {
    int map = NewMap();
    EXPECT_EQ(Number("ds_map_add", map, "key", 1), 1);
    EXPECT_EQ(Number("ds_map_add", map, "key", 2), 0);
    EXPECT_EQ(Number("ds_map_find_value", map, "key"), 1);
    EXPECT_EQ(Number("ds_map_replace", map, "key", 3), 1);
    EXPECT_EQ(Number("ds_map_replace", map, "new", 4), 0);
    EXPECT_EQ(Number("ds_map_set_post", map, "key", 5), 3);
    EXPECT_EQ(Number("ds_map_set_post", map, "newer", 6), 6);
    EXPECT_EQ(Number("ds_map_set_pre", map, "key", 7), 7);
    EXPECT_EQ(Number("ds_map_exists", map, "newer"), 1);
    EXPECT_EQ(Number("ds_map_exists", map, "newest"), 0);
    EXPECT_EQ(Shown(Call("ds_map_find_value", map, "newest")), "undefined");
    EXPECT_EQ(ErrorOfCall("ds_map_set", map, RValue::Unset(), 1), "Illegal key type for ds_map");
    Call("ds_map_clear", map);
    EXPECT_EQ(Number("ds_map_empty", map), 1);
}

TEST_F(Maps, OwnTheListsAndMapsThatGameCodeGivesThem) {
    int map = NewMap(), inner = NewMap(), list = DsList_Create();
    Call("ds_map_add", inner, "x", 1);
    EXPECT_EQ(Number("ds_map_add_list", map, "list", list), 1);
    EXPECT_EQ(Number("ds_map_add_map", map, "map", inner), 1);
    EXPECT_EQ(Number("ds_map_is_list", map, "list"), 1);
    EXPECT_EQ(Number("ds_map_is_map", map, "list"), 0);
    EXPECT_EQ(Shown(Call("ds_map_is_map", map, "nothing")), "undefined");
    ScopedValue value = Call("ds_map_find_value", map, "map");
    EXPECT_EQ(value.kind, VALUE_REAL); // the mark does not show
    EXPECT_EQ(value.real, inner);

    EXPECT_EQ(ErrorOfCall("ds_map_add_list", map, "k", RValue::Int32(list)), "Invalid list index for value");
    EXPECT_EQ(ErrorOfCall("ds_map_add_map", map, "k", 99), "Invalid map index for value");
    EXPECT_EQ(ErrorOfCall("ds_map_replace_map", map, "k", map), "Unable to use same map for replace");
    EXPECT_EQ(Number("ds_map_replace_list", map, "k", RValue::Int32(list)), 0);

    Call("ds_map_delete", map, "list");
    Call("ds_map_delete", map, "k");
    Call("ds_map_destroy", map);
    EXPECT_TRUE(Exists(list, DS_LIST));
    EXPECT_FALSE(Exists(inner, DS_MAP));
    Call("ds_map_destroy", map);
    EXPECT_EQ(ErrorOfCall("ds_map_destroy", 1e6), "Data structure with index does not exist.");
    EXPECT_EQ(ErrorOfCall("ds_map_size", map), "Data structure with index does not exist.");
}

TEST_F(Maps, GatherKeysAndValuesInArrays) {
    int map = NewMap();
    EXPECT_EQ(Shown(Call("ds_map_keys_to_array", map)), "undefined");
    Call("ds_map_add", map, 5, 50);
    Call("ds_map_add", map, 6, 60);
    std::vector<double> keys = RealsOf(Call("ds_map_keys_to_array", map));
    std::vector<double> values = RealsOf(Call("ds_map_values_to_array", map));
    ASSERT_EQ(keys.size(), 2u);
    EXPECT_EQ(values, (std::vector<double>{keys[0] * 10, keys[1] * 10}));

    ScopedValue given = ArrayOf({1, 2, 3});
    ScopedValue result = Call("ds_map_keys_to_array", map, given);
    EXPECT_EQ(result.array, given.array);
    EXPECT_EQ(RealsOf(given), (std::vector<double>{1, 2, 3, keys[0], keys[1]}));
    EXPECT_EQ(ErrorOfCall("ds_map_keys_to_array", map, "text"), "expected array got string\n");
}

TEST_F(Maps, TheEngineFillsThemFromAnyThread) {
    int map = DsMap_CreateWithValues({{"id", 1}, {"id", 2}, {"text", "hello"}, {"none", nullptr}});
    EXPECT_EQ(Number("ds_map_find_value", map, "id"), 1);
    EXPECT_EQ(Shown(Call("ds_map_find_value", map, "text")), "\"hello\"");
    EXPECT_EQ(Number("ds_map_find_value", map, "none"), 0);
    int same = DsMap_CreateFromArguments(2, "id", 1.0, nullptr, "text", 0.0, "hello");
    EXPECT_EQ(Shown(Call("ds_map_find_value", same, "text")), "\"hello\"");
    EXPECT_FALSE(DsMap_AddReal(map, "id", 3));
    EXPECT_TRUE(DsMap_TryAddReal(map, "id", 3));
    EXPECT_FALSE(DsMap_TryAddReal(map, nullptr, 3));
    EXPECT_FALSE(DsMap_TryAddBool(99, "id", true));

    constexpr int THREADS = 4, TEXTS = 200;
    const auto keyOf = [](int number) { return "key" + std::to_string(number); };
    std::atomic<int> found = 0;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < THREADS; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < TEXTS; ++i) {
                DsMap_AddString(map, keyOf(thread * TEXTS + i).c_str(), "value");
                int own = DsMap_CreateWithValues({{"thread", thread}});
                ScopedLock lock(DsMutex);
                found += DsMap_Get(own)->Find(ScopedValue("thread"))->value.real == thread;
                if (i % 2) DsMap_Destroy(own);
            }
        });
    for (int i = 0; i < THREADS * TEXTS; ++i) // game code reads each text as soon as it is there
        while (Shown(Call("ds_map_find_value", map, keyOf(i).c_str())) != "\"value\"")
            std::this_thread::yield();
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(found, THREADS * TEXTS);
    EXPECT_EQ(Number("ds_map_size", map), 3 + THREADS * TEXTS);
}

// --- the collector ---

class CollectedStructures : public ObjectWorld {};

TEST_F(CollectedStructures, ArraysAndStructsLiveAsLongAsTheirStructures) {
    int map = DsMap_Create(), list = DsList_Create();
    auto newStruct = [this] {
        ScopedValue value;
        Struct_NewValue(value);
        Watch(value.object);
        return value;
    };
    CollectAll();
    int before = ObjectCount();
    DsMap_Get(map)->Set(newStruct(), newStruct());
    DsList_Get(list)->Add(newStruct());
    for (int i = 0; i < 3; ++i) { // old structures must keep young objects alive too
        CollectAll();
        DsList_Get(list)->Add(newStruct());
    }
    CollectAll();
    EXPECT_EQ(Deaths(), 0);

    DsList_Get(list)->Delete(0);
    CollectAll();
    EXPECT_EQ(Deaths(), 1);
    Call("ds_list_clear", list);
    Call("ds_map_destroy", map);
    CollectAll();
    EXPECT_EQ(Deaths(), 6);
    EXPECT_EQ(ObjectCount(), before);

    DsList_Get(list)->Add(newStruct()); // whoever ends the game forgets nothing
    DS_FreeAll();
}

TEST_F(CollectedStructures, OutliveTheCollector) {
    ScopedValue value;
    Struct_NewValue(value);
    DsList_Get(DsList_Create())->Add(value);
    GC_Shutdown();
    GC_Collect();
    DS_FreeAll();
}

} // namespace

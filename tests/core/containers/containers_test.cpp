#include <map>
#include <random>
#include <string>
#include <vector>

#include <gmock/gmock.h>

#include "core/containers/growable_arrays.h"
#include "core/containers/hash_table.h"
#include "core/containers/linked_lists.h"
#include "core/containers/robin_hood_map.h"

using testing::ElementsAre;

namespace {

template<class Map> std::vector<int> KeysInOrder(const Map& map) {
    std::vector<int> keys;
    for (auto& entry : map)
        keys.push_back(entry.key);
    return keys;
}

TEST(RobinHoodMap, AgreesWithAnOrdinaryMap) {
    CRobinHoodMap<int32_t, int> map(8);
    std::map<int32_t, int> model;
    std::mt19937 random(1);
    for (int step = 0; step < 200000; ++step) {
        const int32_t key = static_cast<int32_t>(random() % 3000) - 500;
        if (random() % 100 < (step / 40000 % 2 ? 35 : 60)) {
            map.Insert(key, step);
            model[key] = step;
        } else {
            ASSERT_EQ(map.Remove(key), model.erase(key) == 1);
        }
        const int32_t other = static_cast<int32_t>(random() % 3000) - 500;
        auto* entry = map.Find(other);
        auto wanted = model.find(other);
        ASSERT_EQ(entry != nullptr, wanted != model.end());
        if (entry) {
            ASSERT_EQ(entry->value, wanted->second);
        }
        if (step % 20000 == 0) map.Shrink(8);
    }
    EXPECT_EQ(map.Count(), static_cast<int32_t>(model.size()));
    EXPECT_EQ(KeysInOrder(map).size(), model.size());
}

TEST(RobinHoodMap, KeepsTheOrderAndTheMomentsOfGrowthThatGamesSee) {
    CRobinHoodMap<int32_t, int> map(8);
    std::vector<int32_t> capacities;
    for (int key = 0; key < 11; ++key) {
        map.Insert(key, 0);
        capacities.push_back(map.Capacity());
    }
    EXPECT_THAT(capacities, ElementsAre(8, 8, 8, 8, 8, 16, 16, 16, 16, 16, 32));
    EXPECT_THAT(KeysInOrder(map), ElementsAre(0, 2, 4, 6, 8, 10, 1, 3, 5, 7, 9));

    CRobinHoodMap<int32_t, int> smallest(1);
    for (int key : {5, 3, 4, 3})
        smallest.Insert(key, key);
    EXPECT_EQ(smallest.Count(), 3);
    EXPECT_FALSE(smallest.Find(0));
}

TEST(RobinHoodMap, FindsKeysThatHashToTheMarkOfEmptyEntries) {
    CRobinHoodMap<const char*, int> names(8);
    const std::string empty, sameText = "speed";
    names.Insert("", 1);
    names.Insert("speed", 2);
    ASSERT_TRUE(names.Find(empty.c_str()));
    EXPECT_EQ(names.Find(empty.c_str())->value, 1);
    EXPECT_EQ(names.Find(sameText.c_str())->value, 2);
    EXPECT_TRUE(names.Remove(""));
    EXPECT_FALSE(names.Find(""));

    uint32_t zeroKey = 0; // the one id whose hash has no bit left below the highest
    for (uint32_t bit = 1; bit < 0x80000000u; bit *= 2) {
        if (Hash_Int(zeroKey) & bit) zeroKey |= bit;
    }
    ASSERT_EQ(Hash_Int(zeroKey) & 0x7FFFFFFF, 0u);
    CRobinHoodMap<int32_t, int> map(8);
    map.Insert(static_cast<int32_t>(zeroKey), 7);
    ASSERT_TRUE(map.Find(static_cast<int32_t>(zeroKey)));
}

std::vector<int> letGo;

TEST(RobinHoodMap, TellsTheOwnerOfValuesThatGo) {
    letGo.clear();
    CRobinHoodMap<int32_t, int> map(8, [](int32_t&, auto& entry) { letGo.push_back(entry.value); });
    map.Insert(1, 10);
    map.Insert(1, 11);
    EXPECT_THAT(letGo, ElementsAre(10));
    for (int key = 2; key < 40; ++key)
        map.Insert(key, 0); // growing says nothing
    EXPECT_THAT(letGo, ElementsAre(10));
    map.Remove(1);
    map.Remove(1);
    EXPECT_THAT(letGo, ElementsAre(10, 11));
    map.Clear();
    EXPECT_EQ(letGo.size(), 40u);
    EXPECT_EQ(map.Count(), 0);
    map.Insert(1, 12);
    map.Shrink(8);
    EXPECT_EQ(map.Capacity(), 8);
    EXPECT_EQ(letGo.back(), 12);
}

TEST(HashTable, KeepsBucketsInTheOrderOfInsertion) {
    CHashTable<const char*> table(4);
    table.Add(5, "five");
    table.Add(1, "one");
    table.Add(9, "nine");
    table.Add(1, "again");
    table.Add(-3, "minus three");
    table.Add(2, "two");
    EXPECT_STREQ(table.Find(1), "one");
    EXPECT_EQ(table.Find(13), nullptr);
    std::vector<std::string> seen;
    for (auto& node : table) {
        seen.push_back(node.value);
        if (node.key == 9 || node.key == 5) table.Remove(node.key);
    }
    EXPECT_THAT(seen, ElementsAre("five", "one", "nine", "again", "minus three", "two"));
    EXPECT_TRUE(table.Remove(1));
    EXPECT_STREQ(table.Find(1), "again");
    EXPECT_FALSE(table.Remove(5));
    EXPECT_EQ(table.Count(), 3);
}

TEST(LinkedList, MayLoseItemsWhileItIsWalked) {
    SLinkedList<int> list;
    for (int item : {1, 2, 3, 2, 4})
        list.Append(item);
    EXPECT_TRUE(list.Remove(2));
    EXPECT_FALSE(list.Remove(7));
    std::vector<int> seen;
    for (int item : list) {
        seen.push_back(item);
        if (item != 3) list.Remove(item);
    }
    EXPECT_THAT(seen, ElementsAre(1, 3, 2, 4));
    EXPECT_EQ(list.Count(), 1);
    EXPECT_EQ(list.Head(), list.Tail());
}

struct Counted : EngineObject {
    static inline int alive = 0;
    Counted() { ++alive; }
    ~Counted() { --alive; }
};

TEST(GrowableArrays, DifferInWhatTheyFree) {
    Counted* dropped;
    {
        cARRAY_CLASS<Counted> owners;
        owners.SetLength(3);
        EXPECT_EQ(owners[2], nullptr);
        for (Counted*& item : owners)
            item = new Counted;
        dropped = owners[2];
        owners.SetLength(2);
        EXPECT_EQ(Counted::alive, 3);
    }
    EXPECT_EQ(Counted::alive, 1);
    delete dropped;

    static char partOfAFile[] = "text";
    cARRAY_MEMORY<char> texts;
    texts.SetLength(2);
    texts[0] = partOfAFile + 1;
    texts[1] = static_cast<char*>(MemoryManager_Alloc(1000));
    texts.Clear();
    EXPECT_EQ(texts.Length(), 0);

    cARRAY_STRUCTURE<double> numbers;
    numbers.SetLength(2);
    numbers[1] = 2.5;
    cARRAY_STRUCTURE<double> copy = numbers.Copy();
    numbers.SetLength(100);
    EXPECT_EQ(copy.Length(), 2);
    EXPECT_EQ(copy[1], 2.5);
    EXPECT_EQ(numbers[99], 0);
}

TEST(PowersOfTwo, AreTheNextOnes) {
    const uint32_t cases[][2] = {{0, 0}, {1, 1}, {5, 8}, {16, 16}, {17, 32}, {0x80000000, 0x80000000}};
    for (const auto& [n, power] : cases)
        EXPECT_EQ(Math_NextPowerOfTwo(n), power);
}

} // namespace

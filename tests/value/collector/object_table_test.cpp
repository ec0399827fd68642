#include "value/collector/object_table.h"

#include <random>
#include <set>

#include <gtest/gtest.h>

TEST(ObjectTable, RemembersExactlyTheLivingWhateverTheOrderOfTheirEnds) {
    char memory = 0; // the table looks into its objects only when it closes gaps
    auto* object = reinterpret_cast<WZObjectBase*>(&memory);
    GCObjectTable table;
    std::multiset<int> expected[2];
    std::mt19937 random(1);
    for (int step = 0; step < 3000; ++step) {
        const int slot = int(random() % 40), generation = int(random() % 2);
        if (slot >= table.Slots() || !table[slot]) {
            table.Add(object, 0, false);
        } else if (random() % 3) {
            table.Remember(generation, slot);
            if (!expected[generation].contains(slot)) expected[generation].insert(slot);
        } else {
            random() % 2 ? table.Remove(slot) : table.RemoveDead(slot);
            table.ForgetRemoved();
            for (std::multiset<int>& slots : expected)
                slots.erase(slot);
        }
        const std::vector<int>& remembered = table.Remembered(generation);
        ASSERT_EQ(std::multiset<int>(remembered.begin(), remembered.end()), expected[generation]) << step;
    }
}

#include "value/collector/object_table.h"

#include <random>
#include <set>

#include <gtest/gtest.h>

TEST(ObjectTable, RemembersExactlyTheLivingWhateverTheOrderOfTheirEnds) {
    char memory[40]; // the table looks into its objects only when it closes gaps
    GCObjectTable table;
    std::multiset<WZObjectBase*> expected[2];
    std::vector<char*> unused;
    for (char& place : memory)
        unused.push_back(&place);
    std::mt19937 random(1);
    for (int step = 0; step < 3000; ++step) {
        const int slot = int(random() % 40), generation = int(random() % 2);
        if (slot >= table.Slots() || !table[slot]) {
            auto* object = reinterpret_cast<WZObjectBase*>(unused.back());
            unused.pop_back();
            table.Add(object, 0, false);
        } else if (random() % 3) {
            table.Remember(generation, slot);
            if (!expected[generation].contains(table[slot])) expected[generation].insert(table[slot]);
        } else {
            for (std::multiset<WZObjectBase*>& objects : expected)
                objects.erase(table[slot]);
            unused.push_back(reinterpret_cast<char*>(table[slot]));
            table.Remove(slot);
        }
        std::vector<WZObjectBase*> remembered;
        table.AddRememberedTo(remembered, generation);
        ASSERT_EQ(std::multiset(remembered.begin(), remembered.end()), expected[generation]) << step;
    }
}

#include "data/structures/ds_queues.h"

#include <cmath>
#include <random>

#include "data/data_library.h"
#include "data/structures/ds_grids.h"
#include "value/comparison.h"
#include "value/object_world.h"

namespace {

using Queues = DataLibrary;

TEST_F(Queues, ValuesComeOutInTheirOrder) {
    Check({{"ds_stack_create", {}, "0"},
           {"ds_stack_create", {}, "1"},
           {"ds_stack_push", {0}, MISSING},
           {"ds_stack_push", {0, 1, "two"}, NOTHING},
           {"ds_stack_copy", {1, 0}, NOTHING},
           {"ds_stack_copy", {0, 0}, NOTHING},
           {"ds_stack_pop", {0}, "'two'"},
           {"ds_stack_top", {0}, "1"},
           {"ds_stack_clear", {0}, NOTHING},
           {"ds_stack_pop", {0}, NOTHING},
           {"ds_stack_empty", {0}, "1"},
           {"ds_stack_size", {1}, "2"},
           {"ds_stack_destroy", {0}, NOTHING},
           {"ds_stack_destroy", {0}, MISSING},
           {"ds_exists", {1, int(DS_STACK)}, "1"},
           {"ds_exists", {1, int(DS_QUEUE)}, "0"},
           {"ds_stack_create", {}, "0"},

           {"ds_queue_create", {}, "0"},
           {"ds_queue_create", {}, "1"},
           {"ds_queue_enqueue", {0}, NOTHING},
           {"ds_queue_dequeue", {0}, NOTHING},
           {"ds_queue_enqueue", {0, "one", 2, 3}, NOTHING},
           {"ds_queue_dequeue", {0}, "'one'"},
           {"ds_queue_copy", {1, 0}, NOTHING},
           {"ds_queue_head", {1}, "2"},
           {"ds_queue_tail", {1}, "3"},

           {"ds_priority_create", {}, "0"},
           {"ds_priority_find_min", {0}, NOTHING},
           {"ds_priority_delete_min", {0}, "0"},
           {"ds_priority_add", {0, "a", 5}, NOTHING},
           {"ds_priority_add", {0, "b", 5}, NOTHING},
           {"ds_priority_add", {0, "c", 1}, NOTHING},
           {"ds_priority_add", {0, "d", 5.000000001}, NOTHING},
           {"ds_priority_delete_max", {0}, "'a'"},
           {"ds_priority_find_max", {0}, "'d'"}, // has moved into the first place
           {"ds_priority_change_priority", {0, "b", -1}, NOTHING},
           {"ds_priority_find_priority", {0, "b"}, "-1"},
           {"ds_priority_find_min", {0}, "'b'"},
           {"ds_priority_delete_value", {0, "b"}, NOTHING},
           {"ds_priority_find_priority", {0, "b"}, NOTHING},
           {"ds_priority_delete_min", {0}, "'c'"},
           {"ds_priority_size", {0}, "1"}});
}

TEST_F(Queues, AQueueInSteadyUseStaysSmallAndInOrder) {
    CDS_Queue queue;
    for (int i = 0; i < 1000; ++i) {
        queue.Enqueue(Value(std::to_string(i).c_str()));
        if (i < 10) continue;
        ASSERT_EQ(RValue_GetText(ScopedValue::Owning(queue.Dequeue())), std::to_string(i - 10));
    }
    EXPECT_LT(strlen(queue.Write().get()), 1000u);
}

// With ties, chains of priorities that are nearly equal, and at times one that is no real.
TEST_F(Queues, LargePriorityQueuesChooseAsAWalkThroughAllEntriesWould) {
    std::mt19937 random(5);
    const RValue odd[] = {RValue::Int32(2), RValue::Real(INFINITY), RValue::Real(-INFINITY),
                          RValue::Real(NAN)};
    CDS_Priority queue;
    std::vector<std::pair<int, RValue>> entries;
    for (int step = 0; step < 20000; ++step) {
        const RValue priority = random() % 400
                                    ? RValue::Real(double(random() % 5) + double(random() % 4) * 0.6e-8)
                                    : odd[random() % 4];
        const int action = int(random() % 100);
        if (action < int(90 - entries.size() / 2)) {
            queue.Add(RValue::Real(step), priority);
            entries.push_back({step, priority});
        } else if (action % 4 == 0 && !entries.empty()) {
            auto& entry = entries[random() % entries.size()];
            queue.ChangePriority(RValue::Real(entry.first), entry.second = priority);
        } else if (!entries.empty()) {
            const int direction = action % 2 ? 1 : -1;
            auto* best = &entries[0];
            for (auto& entry : entries)
                if (RValue_Compare(entry.second, best->second, DsPrecision, false) * direction > 0)
                    best = &entry;
            ASSERT_EQ((direction > 0 ? queue.DeleteMax() : queue.DeleteMin()).real, best->first) << step;
            *best = entries.back();
            entries.pop_back();
        }
    }
}

using HeldValues = ObjectWorld;

TEST_F(HeldValues, OutliveCollectionsForAsLongAsAStructureHoldsThem) {
    auto watched = [&] { // a struct within an array
        const ScopedValue member = NewStruct();
        Watch(member.object);
        return ArrayOf({static_cast<const RValue&>(member)});
    };
    {
        CDS_Grid grid, gridCopy;
        CDS_Stack stack;
        CDS_Queue queue, queueCopy;
        CDS_Priority priority;
        grid.SetSize(2, 2);
        grid.Set(1, 1, watched());
        gridCopy.Copy(grid);
        grid.Clear(watched());
        gridCopy.Resize(3, 3);
        stack.Push(watched());
        queue.Enqueue(watched());
        queueCopy.Copy(queue);
        queue.Clear();
        priority.Add(watched(), watched());
        CollectAll();
        EXPECT_EQ(Deaths(), 0);
        ScopedValue::Owning(stack.Pop());
        ScopedValue::Owning(priority.DeleteMin());
        CollectAll();
        EXPECT_EQ(Deaths(), 3);
    }
    CollectAll();
    EXPECT_EQ(Deaths(), 6);
}

} // namespace

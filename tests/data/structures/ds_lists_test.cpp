#include "data/structures/ds_lists.h"

#include <cmath>

#include "data/structures/ds_calls.h"
#include "data/structures/ds_maps.h"

namespace {

using Lists = DataStructures;

int NewList(std::initializer_list<double> values = {}) {
    int list = int(Number("ds_list_create"));
    for (double value : values)
        Call("ds_list_add", list, value);
    return list;
}

TEST_F(Lists, TheLowestFreeNumberIsUsedAgain) {
    EXPECT_EQ(NewList(), 0);
    EXPECT_EQ(NewList(), 1);
    EXPECT_EQ(NewList(), 2);
    EXPECT_EQ(Number("ds_map_create"), 0); // maps count for themselves
    Call("ds_list_destroy", 1);
    Call("ds_list_destroy", 0);
    EXPECT_FALSE(Exists(0, DS_LIST));
    EXPECT_TRUE(Exists(0, DS_MAP));
    EXPECT_FALSE(Exists(-1, DS_LIST));
    EXPECT_EQ(Number("ds_exists", 0, 7), 0);
    Call("ds_list_destroy", 0); // twice does no harm
    EXPECT_EQ(NewList(), 0);
    EXPECT_EQ(NewList(), 1);
    EXPECT_EQ(NewList(), 3);
    int slotCount;
    EXPECT_EQ(DsList_CountLive(slotCount), 4);
    EXPECT_EQ(slotCount, 4);
}

TEST_F(Lists, PositionsOutsideDoNothing) {
    int list = NewList({1, 2, 3});
    Call("ds_list_insert", list, 3, 4);
    Call("ds_list_insert", list, 1, "x");
    Call("ds_list_insert", list, 6, "no");
    Call("ds_list_insert", list, -1, "no");
    Call("ds_list_replace", list, 0, 9);
    Call("ds_list_replace", list, 5, "no");
    EXPECT_EQ(Values(list), "9 \"x\" 2 3 4");
    Call("ds_list_delete", list, 1);
    Call("ds_list_delete", list, 4);
    Call("ds_list_delete", list, -1);
    EXPECT_EQ(Values(list), "9 2 3 4");
    EXPECT_EQ(Shown(Call("ds_list_find_value", list, 4)), "undefined");
    EXPECT_EQ(Shown(Call("ds_list_find_value", list, -1)), "undefined");

    EXPECT_EQ(Number("ds_list_find_index", list, 3.000000001), 2);
    EXPECT_EQ(Number("ds_list_find_index", list, 2.6), -1);
    Call("ds_set_precision", -0.5);
    EXPECT_EQ(Number("ds_list_find_index", list, 2.6), 2);
}

TEST_F(Lists, SettingPastTheEndShowsWhatTheListLeftThere) {
    int list = NewList();
    EXPECT_EQ(Number("ds_list_set_post", list, 2, 7), 0);
    EXPECT_EQ(Values(list), "0 0 7");
    Call("ds_list_clear", list);
    EXPECT_EQ(Number("ds_list_empty", list), 1);
    Call("ds_list_set", list, 20, 8);
    EXPECT_EQ(Shown(Call("ds_list_find_value", list, 0)), "undefined"); // emptied by the clear
    EXPECT_EQ(Shown(Call("ds_list_find_value", list, 19)), "0");        // never used

    EXPECT_EQ(Shown(Call("ds_list_set_pre", list, 20, "new")), "\"new\"");
    EXPECT_EQ(Shown(Call("ds_list_set_post", list, 20, 1)), "\"new\"");
    EXPECT_EQ(ErrorOfCall("ds_list_set_post", list, -2, 1), "DS_LIST index is negative (-2)\n");
    Call("ds_list_set", list, -2, 1); // is only logged
    EXPECT_THAT(ErrorOfCall("ds_list_set", list, INT32_MAX, 1),
                testing::HasSubstr("Memory allocation failed"));
    EXPECT_EQ(Number("ds_list_size", list), 21);
}

TEST_F(Lists, SortsWhatCanBeComparedAndLosesNothing) {
    int list = NewList({3, 1, 2});
    Call("ds_list_sort", list, true);
    EXPECT_EQ(Values(list), "1 2 3");
    Call("ds_list_sort", list, false);
    EXPECT_EQ(Values(list), "3 2 1");

    int holed = NewList({5});
    Call("ds_list_add", holed, RValue::Undefined(), 1, "x", 4);
    Call("ds_list_sort", holed, false);
    EXPECT_EQ(Values(holed), "5 4 1 \"x\" undefined");

    int mixed = NewList();
    for (int i = 0; i < 500; ++i) {
        switch (i % 5) {
        case 0:
            Call("ds_list_add", mixed, std::to_string(i * 7919 % 500).c_str());
            break;
        case 1:
            Call("ds_list_add", mixed, RValue::Undefined());
            break;
        case 2:
            Call("ds_list_add", mixed, std::nan(""));
            break;
        default:
            Call("ds_list_add", mixed, i * 7919 % 500);
        }
    }
    for (const char* function : {"ds_list_sort", "ds_list_shuffle"}) {
        Call(function, mixed, false);
        int texts = 0;
        for (const RValue& value : *DsList_Get(mixed))
            texts += value.kind == VALUE_STRING;
        EXPECT_EQ(texts, 100) << function;
    }
}

TEST_F(Lists, CopiesShareWhatTheListsOwn) {
    int source = NewList({1, 2}), copy = NewList({5, 6, 7});
    Call("ds_list_add", source, "text");
    Call("ds_list_copy", copy, source);
    Call("ds_list_copy", copy, copy);
    EXPECT_EQ(Values(copy), "1 2 \"text\"");

    int map = int(Number("ds_map_create"));
    Call("ds_list_add", source, map);
    EXPECT_EQ(Number("ds_list_mark_as_map", source, 3), map);
    EXPECT_EQ(Number("ds_list_mark_as_map", source, 4), -1);
    EXPECT_EQ(Number("ds_list_is_map", source, 3), 1);
    EXPECT_EQ(Number("ds_list_is_list", source, 3), 0);
    Call("ds_list_copy", copy, source);
    Call("ds_list_destroy", copy);
    EXPECT_FALSE(Exists(map, DS_MAP));
    Call("ds_list_destroy", source);
}

TEST_F(Lists, MissingListsAreErrors) {
    const std::string missing = "Data structure with index does not exist.";
    EXPECT_EQ(ErrorOfCall("ds_list_size", 3), missing);
    EXPECT_EQ(ErrorOfCall("ds_list_destroy", 1e6), missing);
    int list = NewList();
    EXPECT_EQ(ErrorOfCall("ds_list_copy", list, 3), missing);
    EXPECT_EQ(ErrorOfCall("ds_list_add", list), missing); // as it always was without a value
}

// --- structures that own others ---

void Own(int list, int value, const char* markAs) {
    Call("ds_list_add", list, value);
    Call(markAs, list, Number("ds_list_size", list) - 1);
}

TEST_F(Lists, StructuresThatOwnEachOtherGoTogether) {
    int first = NewList(), second = NewList(), map = int(Number("ds_map_create")), other = NewList({1});
    Own(first, second, "ds_list_mark_as_list");
    Own(first, second, "ds_list_mark_as_list");
    Own(first, first, "ds_list_mark_as_list");
    Own(second, map, "ds_list_mark_as_map");
    Call("ds_map_add_list", map, "back", first);
    Call("ds_map_add_map", map, "self", map);
    Call("ds_list_add", second, other); // a mere number

    Call("ds_list_clear", first);
    EXPECT_TRUE(Exists(first, DS_LIST)); // only cleared, though the map owned it
    EXPECT_FALSE(Exists(second, DS_LIST));
    EXPECT_FALSE(Exists(map, DS_MAP));
    EXPECT_EQ(Values(other), "1");

    int kept = NewList();
    Own(first, kept, "ds_list_mark_as_list");
    Call("ds_list_delete", first, 0); // owns no more
    Call("ds_list_destroy", first);
    EXPECT_TRUE(Exists(kept, DS_LIST));
}

// The number of a destroyed structure goes to the next one, which is not owned by those who owned the first.
TEST_F(Lists, OnlyTheVeryStructureThatWasGivenIsOwned) {
    for (const char* owner : {"map", "copy", "list"}) {
        const int items = NewList(), map = int(Number("ds_map_create")), copy = int(Number("ds_map_create"));
        const int list = NewList();
        Call("ds_map_add_list", map, "items", items);
        Call("ds_map_copy", copy, map);
        Own(list, items, "ds_list_mark_as_list");
        Call("ds_list_destroy", items);
        const int bag = NewList();
        ASSERT_EQ(bag, items);
        const bool isList = owner == std::string("list");
        Call(isList ? "ds_list_destroy" : "ds_map_destroy", isList ? list : owner[0] == 'm' ? map : copy);
        EXPECT_TRUE(Exists(bag, DS_LIST)) << owner;
        DS_FreeAll();
    }
}

TEST_F(Lists, LongChainsOfOwnersAreDestroyed) {
    constexpr int LENGTH = 200000;
    for (int i = 0; i < LENGTH; ++i)
        DsList_Create();
    for (int i = 0; i + 1 < LENGTH; ++i)
        DsList_Get(i)->Add(DS_Marked(RValue::Real(i + 1), DS_OWNS_LIST));
    Call("ds_list_destroy", 0);
    int slotCount;
    EXPECT_EQ(DsList_CountLive(slotCount), 0);
    EXPECT_EQ(slotCount, LENGTH);
}

} // namespace

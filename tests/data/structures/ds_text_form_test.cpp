#include <random>

#include "data/data_library.h"
#include "data/structures/ds_lookup.h"
#include "host/os/process.h"
#include "value/objects/properties.h"

namespace {

using TextForm = DataLibrary;

std::string Words(std::initializer_list<int32_t> words) {
    std::string text;
    for (int32_t word : words) {
        char digits[9];
        std::snprintf(digits, sizeof digits, "%08x", __builtin_bswap32(word));
        text += digits;
    }
    return text;
}

std::string Repeated(const std::string& text, int count) {
    std::string all;
    while (count-- > 0)
        all += text;
    return all;
}

constexpr int32_t TWO = 0x40000000; // the upper half of the real

Value RandomValue(std::mt19937_64& random, int depth = 0) {
    switch (random() % (depth < 3 ? 7 : 6)) {
    case 0:
        return double(random()) / 7;
    case 1:
        return std::string(random() % 5, char(1 + random() % 255)).c_str();
    case 2:
        return int64_t(random());
    case 3:
        return RValue::Int32(int32_t(random()));
    case 4:
        return random() % 2 == 0;
    case 5:
        return UNDEFINED;
    default:
        return ArrayOf({RandomValue(random, depth + 1), RandomValue(random, depth + 1)});
    }
}

TEST_F(TextForm, StoredTextsStayAsTheyAre) {
    Call("ds_list_create");
    Call("ds_list_add", {0, 1, "A"});
    Call("ds_list_mark_as_map", {0, 0});
    Call("ds_grid_create", {2, 1});
    Call("ds_grid_set", {0, 0, 0, 5});
    Call("ds_grid_set", {0, 1, 0, RValue::Int32(5)});
    Call("ds_queue_create");
    Call("ds_queue_enqueue", {0, 1, 2});
    Call("ds_queue_dequeue", {0});
    Call("ds_priority_create");
    Call("ds_priority_add", {0, UNDEFINED, 2});
    auto hasText = [](const char* function, const std::string& text) {
        EXPECT_THAT(Text(function, {0}), testing::StrCaseEq(text));
    };
    Check({{"ds_list_write", {0}, "'2F0100000200000000000000000000000000F03F010000000100000041'"},
           {"ds_grid_write", {0}, "'5B02000002000000010000000000000000000000000014400700000005000000'"},
           {"ds_stack_write", {0}, MISSING},
           {"ds_map_read", {0, ""}, MISSING}});
    hasText("ds_queue_write", Words({203, 2, 1, 16, 0, 0, 0, 0, 0, TWO}) + Repeated(Words({0, 0, 0}), 14));
    hasText("ds_priority_write", Words({503, 1, 0, 0, TWO, VALUE_UNDEFINED}));
}

TEST_F(TextForm, EveryKindReadsBackWhatItWrote) {
    std::mt19937_64 random(1);
    for (const std::string kind : {"list", "map", "stack", "queue", "priority", "grid"}) {
        auto call = [&](const char* action, const std::vector<Value>& arguments) {
            return Call(("ds_" + kind + "_" + action).c_str(), arguments);
        };
        for (int i = 0; i < 2; ++i)
            call("create", kind == "grid" ? std::vector<Value>{10 - i, 5} : std::vector<Value>{});
        for (int i = 0; i < 50; ++i) {
            const Value value = RandomValue(random);
            if (kind == "grid") call("set", {0, i % 10, i / 10, value});
            if (kind == "map" || kind == "priority") call("add", {0, i, value});
            if (kind == "list") call("add", {0, value});
            if (kind == "stack") call("push", {0, value});
            if (kind == "queue") call("enqueue", {0, value});
        }
        const Value text = call("write", {0});
        call("read", {1, text});
        EXPECT_EQ(Show(call("write", {1})), Show(text)) << kind;
    }
    EXPECT_EQ(Rows(1), Rows(0));
}

TEST_F(TextForm, OlderLayoutsAreReadAndNonsenseIsRefused) {
    const std::pair<std::string, std::string> cases[] = {
        {Words({302, 1, VALUE_ARRAY, 1, 1, 0, 0, TWO}), "[[2]]"},
        {Words({302, 1, VALUE_ARRAY, 2, 1, 0, 0, TWO, 0}), "[[[2] []]]"},
        {Words({301, 3, VALUE_ARRAY, 1, 1, 0, 0, TWO, VALUE_INT64, 0, 0, TWO}), "[[[2]] 0L 2]"},
        {Words({301, 1, INT32_MIN}), "[undefined]"}, // would own map 0
        {Words({303, 2, VALUE_OBJECT, 0, 0, TWO}), "[undefined 2]"},
        {Words({303, 3, 0, 0, TWO}), "[2 0 0]"},
        {Words({303, 1, VALUE_STRING, INT32_MAX}) + "41", "['A']"},
        {"", "['old']"},
        {Words({304, 0}), "['old']"},
        {Words({103, 0}), "['old']"},
        {Words({303, -1}), "['old']"},
        {Words({303, 100'000'000}), "['old']"},
        {Words({303, 100}) + Repeated(Words({VALUE_ARRAY, 60000}), 100), "['old']"},
        {Words({303, 1}) + Repeated(Words({VALUE_ARRAY, 1}), 50000), "['old']"},
    };
    auto shown = [](const CDS_List& list) {
        return Show(ArrayOf(std::vector<Value>(list.begin(), list.end())));
    };
    for (const auto& [text, values] : cases) {
        CDS_List list;
        list.Add(Value("old"));
        EXPECT_EQ(list.Read(text.c_str(), false), values != "['old']");
        EXPECT_EQ(shown(list), values) << text.substr(0, 80);
    }
    Call("ds_list_create");
    Call("ds_list_read", {0, (Words({303, 2, 0, 0, TWO, 1}) + "41").c_str(), true});
    EXPECT_EQ(shown(*DsList_Get(0)), "['A' '']");

    EXPECT_FALSE(CDS_Queue().Read(Words({203, 2, 0, 1}).c_str(), false));
    EXPECT_FALSE(CDS_Queue().Read(Words({203, 1, -1, 1}).c_str(), false));
    EXPECT_FALSE(CDS_Queue().Read(Words({203, 1, 2, 2}).c_str(), false));
    EXPECT_FALSE(CDS_Grid().Read(Words({603, 65536, 65536}).c_str(), false));
    EXPECT_TRUE(CDS_Grid().Read(Words({603, -65536, -65536}).c_str(), false));
}

TEST_F(TextForm, AQueueLetsGoOfWhatItsTextHeldBehindItsEnd) {
    constexpr int LENGTH = 1 << 20, ROUNDS = 50;
    const std::string text = Words({203, 0, 0, 1, VALUE_STRING, LENGTH}) + Repeated("41", LENGTH);
    const size_t before = Host_HeapBytesInUse();
    for (int round = 0; round < ROUNDS; ++round) {
        CDS_Queue queue;
        ASSERT_TRUE(queue.Read(text.c_str(), false));
        queue.Enqueue(RValue::Real(1));
        EXPECT_EQ(queue.Head()->real, 1);
    }
    EXPECT_LT(Host_HeapBytesInUse(), before + ROUNDS / 2 * size_t(LENGTH));
}

TEST_F(TextForm, MapsKnowTheColonFormAndAreEmptiedByAnyText) {
    Call("ds_map_create");
    for (const char* bad : {"", "2F01000000000000", "0:3FF00000000000000:40", "0:xyz:40"}) {
        Check({{"ds_map_read", {0, "0:3FF0000000000000:4000000000000000,3:41:4243,1:42:4008"}, NOTHING},
               {"ds_map_find_value", {0, 1}, "2"},
               {"ds_map_find_value", {0, "A"}, "'BC'"},
               {"ds_map_find_value", {0, "B"}, "3"},
               {"ds_map_read", {0, bad}, NOTHING},
               {"ds_map_size", {0}, "0"}});
    }
}

TEST_F(TextForm, WhatHasNoTextIsWrittenWithoutContent) {
    ScopedValue structure;
    JS_NewPlainObject(structure);
    const Value endless = ArrayOf({});
    endless.array->Push(endless);
    Call("ds_list_create");
    Call("ds_list_add", {0, static_cast<RValue&>(structure), endless});
    EXPECT_THAT(Text("ds_list_write", {0}),
                testing::StrCaseEq(Words({303, 2, VALUE_OBJECT, VALUE_ARRAY, 1, VALUE_UNDEFINED})));
}

} // namespace

#include "files/formats/json.h"

#include <bit>
#include <cmath>
#include <random>

#include "data/data_library.h"

namespace {

class Json : public DataLibrary {
  protected:
    static std::string Again(const std::string& text) {
        return Text("json_stringify", {Call("json_parse", {text.c_str()})});
    }
};

TEST_F(Json, TheWrittenTextIsFixed) {
    const Value endless = ArrayOf({}), shared = ArrayOf({});
    endless.array->Push(endless);
    const std::pair<Value, const char*> cases[] = {
        {0.1, "0.10000000000000000555111512312578"},
        {3, "3.0"},
        {-0.0, "-0.0"},
        {1e22, "10000000000000000000000.0"},
        {1e100, "1.0000000000000000159028911097599e+100"},
        {-INFINITY, "\"-infinity\""},
        {NAN, "\"nan\""},
        {RValue::Int32(INT32_MIN), "-2147483648"},
        {int64_t{2147483646}, "2147483646"},
        {int64_t{2147483647}, "2147483647.0"},
        {(int64_t{1} << 62) + 1, "\"@i64@4000000000000001$i64$\""},
        {"a/\"\\\b\t\n\r\f\x1F\xC3\xA4", "\"a\\/\\\"\\\\\\b\\t\\n\\r\\u000c\\u001f\xC3\xA4\""},
        {ArrayOf({1, true, UNDEFINED, RValue::Ptr(nullptr)}), "[ 1.0, true, null, null ]"},
        {ArrayOf({shared, shared, endless}), "[ [ ], [ ], [ null ] ]"},
    };
    for (const auto& [value, text] : cases)
        EXPECT_EQ(Text("json_stringify", {value}), text);

    const Value structure = Call("json_parse", {"{}"});
    EXPECT_EQ(Text("json_stringify", {structure}), "{ }");
    structure.object->Add("itself", structure, PROPERTY_NORMAL);
    structure.object->AddObject("method", new CScriptRef, PROPERTY_NORMAL);
    EXPECT_EQ(Text("json_stringify", {structure}), "{ \"itself\": null }");
}

TEST_F(Json, ParsingGivesStructsAndArrays) {
    Check({{"json_parse", {R"([1, true, "a", 5000000000, [], null])"}, "[1 1 'a' 5000000000 [] ptr]"},
           {"json_parse", {"12"}, "12"},
           {"json_parse",
            {R"(["@i64@ffffffffffffffff$i64$", "@i64@$i64$", "@i64@xy$i64$"])"},
            "[-1L '@i64@$i64$' '@i64@xy$i64$']"},
           {"json_parse",
            {R"(["x\ud876\udc00\uD83D\uDE00y", "\\ud876\udc00\ud876"])"},
            "['x\U0002D800\U0001F600y' '\\ud876\uFFFD\uFFFD']"},
           {"json_parse", {"\xEF\xBB\xBF[1]"}, "[1]"},
           {"json_parse", {"null"}, "error: JSON parse error"},
           {"json_parse", {"[1,"}, "error: JSON parse error"},
           {"json_parse", {1}, "error: json_parse : expects a string argument"},
           {"json_stringify", {}, "error: json_stringify expects a parameter"}});
    const Value large = Call("json_parse", {R"([100000000000000000000, /* it's */ -300000000000000000000,
                                              "\" 100000000000000000000", 100000000000000000000e-20])"});
    EXPECT_EQ(Text("json_stringify", {large}),
              R"([ 100000000000000000000.0, -300000000000000000000.0, "\" 100000000000000000000", 1.0 ])");
    const Value structure = Call("json_parse", {R"({"x": {"name": "a"}})"});
    Check({{"instanceof", {structure}, "'struct'"},
           {"string", {structure}, "'{ x : { name : \"a\" } }'"},
           {"variable_struct_get", {Call("variable_struct_get", {structure, "x"}), "name"}, "'a'"}});
}

TEST_F(Json, RandomValuesComeBack) {
    std::mt19937_64 random(1);
    for (int i = 0; i < 2000; ++i) {
        const double real = std::bit_cast<double>(random() >> 2);
        const auto whole = int64_t(random() | uint64_t{1} << 60 | 1) & INT64_MAX;
        const char text[] = {char(1 + random() % 255), char(1 + random() % 255), 0};
        const Value back = Call("json_parse", {Call("json_stringify", {ArrayOf({real, whole, text})})});
        ASSERT_EQ(back.array->items[0].real, real);
        ASSERT_EQ(back.array->items[1].int64, whole);
        ASSERT_STREQ(RValue_GetText(back.array->items[2]), text);
    }
}

TEST_F(Json, WhatCanBeWrittenIsNeverTooDeepToRead) {
    Value value = 1;
    for (int i = 0; i < JSON_MAX_DEPTH; ++i)
        value = ArrayOf({value});
    const std::string text = Text("json_stringify", {value});
    EXPECT_TRUE(Again(text) == text);
    Check({{"json_stringify", {ArrayOf({value})}, "error: JSON nested deeper than 1000 levels"},
           {"json_parse", {("[" + text + "]").c_str()}, "error: JSON parse error"},
           {"json_decode", {("[" + text + "]").c_str()}, "-1"}});
}

TEST_F(Json, DecodingMakesAMapOfNearlyEverything) {
    const std::pair<Value, const char*> cases[] = {
        {"\xEF\xBB\xBF {\"a\": 1, \"b\": false} ", R"({ "b": 0.0, "a": 1.0 })"},
        {" [1,[{}]]\n", R"({ "default": [ 1.0, [ { } ] ] })"},
        {"hello", R"({ "default": "hello" })"},
        {"{bad", R"({ "default": "{bad" })"},
        {"{bad}", R"({ "default": "{bad}" })"},
        {3, R"({ "default": "3.00" })"},
        {"{\"a\": ", ""},
    };
    for (const auto& [text, encoded] : cases)
        EXPECT_EQ(Text("json_encode", {Call("json_decode", {text})}), encoded);
}

TEST_F(Json, ADecodedMapOwnsWhatLiesInIt) {
    Check({{"json_decode", {R"({"list": [null, {}], "nothing": null})"}, "1"},
           {"ds_map_is_list", {1, "list"}, "true"},
           {"ds_map_find_value", {1, "nothing"}, "ptr"},
           {"ds_list_find_value", {0, 0}, NOTHING},
           {"ds_list_is_map", {0, 1}, "true"},
           {"ds_map_add_map", {0, 7, 1}, "1"},
           {"ds_map_delete", {1, "nothing"}, NOTHING},
           {"json_encode", {1}, R"('{ "list": [ null, { "7": null } ] }')"}});
    EXPECT_EQ(Json_TextToMap(R"({"list": 1, "more": 2})", 1), -1);
    Check({{"ds_map_is_list", {1, "list"}, "true"},
           {"ds_map_find_value", {1, "more"}, "2"},
           {"ds_map_destroy", {1}, NOTHING},
           {"ds_exists", {0, int(DS_MAP)}, "0"}});
}

} // namespace

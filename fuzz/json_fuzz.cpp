// JSON as servers and saves may bring it. Whatever was read must be written as a text that is read again.
#include <cstdlib>

#include "files/formats/json.h"
#include "script/errors.h"
#include "seeds.h"
#include "stored_data.h"
#include "value/scoped_value.h"

std::vector<Seed> MakeSeeds() {
    return {std::string(
                R"({"a": [1, -2.5e3, true, null, "\u20ac\n"], "b": {"c": [[], {}]}, "d": 9007199254740993})"),
            std::string(R"(["@i64@ff$i64$", NaN, "\ud83d\ude00"])")};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const EmptyGame game;
    std::string text(data, data + size);
    try {
        ScopedValue value, again;
        if (Json_TextToValue(text.c_str(), value) && !Json_TextToValue(Json_FromValue(value).c_str(), again))
            std::abort();
        Json_MapToText(Json_Decode(text.c_str()), text);
    } catch (const WZZVLException&) {
        // json-c takes an empty array one level deeper than is written.
    }
    return 0;
}

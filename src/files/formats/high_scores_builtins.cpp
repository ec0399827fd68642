// The highscore functions. The table is drawn where text is.
#include <algorithm>

#include "files/builtin_tables.h"
#include "files/formats/high_scores.h"
#include "script/builtin_parameters.h"
#include "value/conversions.h"

namespace {

// Scores beyond what the table holds count as the best, not as small ones.
void Add(std::string_view name, double value) {
    Highscore_Add(name, Real_ToInt32(std::clamp<double>(value, INT32_MIN, INT32_MAX)));
}

constexpr BuiltinRow TABLE[] = {
    {"highscore_clear", PlainRoutine<Highscore_Clear>, 0},
    {"highscore_add", PlainRoutine<Add>, 2},
    {"highscore_value", PlainRoutine<Highscore_GetValue>, 1},
    {"highscore_name", PlainRoutine<Highscore_GetName>, 1},
};

} // namespace

BuiltinTable Highscore_Builtins() { return TABLE; }

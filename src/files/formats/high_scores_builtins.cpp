// The highscore functions. The table is drawn where text is.
#include "files/builtin_tables.h"
#include "files/formats/high_scores.h"
#include "script/builtin_parameters.h"

namespace {

constexpr BuiltinRow TABLE[] = {
    {"highscore_clear", PlainRoutine<Highscore_Clear>, 0},
    {"highscore_add", PlainRoutine<Highscore_Add>, 2},
    {"highscore_value", PlainRoutine<Highscore_GetValue>, 1},
    {"highscore_name", PlainRoutine<Highscore_GetName>, 1},
};

} // namespace

BuiltinTable Highscore_Builtins() { return TABLE; }

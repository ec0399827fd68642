// Random numbers and choices for game code.
#include <algorithm>

#include "builtins/builtin_tables.h"
#include "core/time/timing.h"
#include "script/builtin_parameters.h"
#include "value/random.h"

namespace {

int64_t ToCount(uint64_t count) { return static_cast<int64_t>(std::min<uint64_t>(count, INT64_MAX)); }

// Up to the last number, which may lie below 0.
int64_t WholeNumber(int64_t last) {
    if (last >= 0) return Random_Int64(ToCount(static_cast<uint64_t>(last) + 1));
    return Random_Int64(std::max(last, -INT64_MAX) - 1);
}

int64_t WholeNumberBetween(int64_t a, int64_t b) {
    const auto [low, high] = std::minmax(a, b);
    // Unsigned, as the two may lie further apart than a signed number goes.
    const uint64_t distance = static_cast<uint64_t>(high) - static_cast<uint64_t>(low);
    const int64_t count = ToCount(std::max(distance, distance + 1));
    return static_cast<int64_t>(static_cast<uint64_t>(low) + static_cast<uint64_t>(Random_Int64(count)));
}

uint32_t SeedFromClock() {
    const auto now = static_cast<uint64_t>(Timing_Time() + Timing_StartStamp());
    const auto high = static_cast<uint32_t>(now >> 32), low = static_cast<uint32_t>(now);
    return Random_SetSeed((high + low) ^ (static_cast<uint32_t>(now >> 16) & 0xFFFF) ^ low << 16);
}

uint32_t CurrentSeed() {
    RandomState state;
    Random_SaveState(state);
    return state.seed;
}

double SetSeed(uint32_t seed) {
    Random_SetSeed(seed);
    return 0;
}

void Choose(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(0);
    if (argc > 0) RValue_CopyConstruct(result, args[Random_Int(argc)]);
}

constexpr BuiltinRow TABLE[] = {
    {"random", PlainRoutine<[](double limit) { return Random_Real(1) * limit; }>, 1},
    {"random_range", PlainRoutine<Random_Range>, 2},
    {"irandom", PlainRoutine<WholeNumber>, 1},
    {"irandom_range", PlainRoutine<WholeNumberBetween>, 2},
    {"choose", Choose, -1},
    {"random_set_seed", PlainRoutine<SetSeed>, 1},
    {"random_get_seed", PlainRoutine<CurrentSeed>, 0},
    {"randomize", PlainRoutine<SeedFromClock>, 0},
    {"randomise", PlainRoutine<SeedFromClock>, 0},
};

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "random", "n">,         QUICK<TABLE, "irandom", "n">, QUICK<TABLE, "random_range", "nn">,
    QUICK<TABLE, "irandom_range", "nn">, QUICK<TABLE, "choose", "rr">, QUICK<TABLE, "choose", "rrr">,
    QUICK<TABLE, "choose", "rrrr">,
};

} // namespace

BuiltinTable Random_Builtins() { return TABLE; }
QuickFormTable Random_QuickForms() { return QUICK_FORMS; }

#include "value/random.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "core/start_value.h"
#include "value/conversions.h"

namespace {

constexpr int WORD_COUNT = 16;
using Words = std::array<uint32_t, WORD_COUNT>;

// Each word continues from the one before as it was cut, so none is above 65535.
constexpr Words WordsOfSeed(uint32_t seed) {
    Words words{};
    uint32_t word = seed;
    for (uint32_t& place : words)
        place = word = (word * 214013 + 2531011) >> 16;
    return words;
}

constinit Words State = WordsOfSeed(0);
uint32_t Index = 0;
uint32_t Seed = 0;
const StartValue GeneratorAtStart(State, Index, Seed);

// The high part comes second. 63 bits, so that the number fits a signed one.
uint64_t DrawLong() {
    const uint64_t low = Random_Next();
    const uint64_t high = Random_Next() & 0x7FFFFFFF;
    return high << 32 | low;
}

} // namespace

// WELL512a, by Panneton, L'Ecuyer and Matsumoto, in Chris Lomont's form.
uint32_t Random_Next() {
    const auto ahead = [](uint32_t distance) { return State[(Index + distance) % WORD_COUNT]; };
    const uint32_t here = State[Index];
    uint32_t far = ahead(13);
    const uint32_t mixed = here ^ far ^ here << 16 ^ far << 15;
    far = ahead(9);
    far ^= far >> 11;
    const uint32_t fresh = State[Index] = mixed ^ far;
    const uint32_t tempered = fresh ^ (fresh << 5 & 0xDA442D24);
    Index = (Index + 15) % WORD_COUNT;
    uint32_t& next = State[Index];
    next = next ^ mixed ^ tempered ^ next << 2 ^ mixed << 18 ^ far << 28;
    return next;
}

double Random_Real(double limit) { return Random_Next() * 0x1p-32 * limit; }

uint32_t Random_Int(int32_t count) {
    const uint32_t size = count < 0 ? 0u - static_cast<uint32_t>(count) : static_cast<uint32_t>(count);
    return size ? Random_Next() % size : 0;
}

int64_t Random_Int64(int64_t count) {
    if (count == 0) return 0;
    const uint64_t size = count < 0 ? 0u - static_cast<uint64_t>(count) : static_cast<uint64_t>(count);
    const auto drawn = static_cast<int64_t>(DrawLong() % size);
    return count < 0 ? -drawn : drawn;
}

double Random_IRandom(double last) {
    return static_cast<double>(Random_Int64(Real_ToInt64(last < 0 ? last - 1 : last + 1)));
}

double Random_Range(double a, double b) { return Random_Real(1) * std::abs(b - a) + std::min(a, b); }

uint32_t Random_SetSeed(uint32_t seed) {
    State = WordsOfSeed(seed);
    Index = 0;
    Seed = seed;
    return seed;
}

void Random_SaveState(RandomState& state) {
    std::copy(State.begin(), State.end(), state.words);
    state.index = Index;
    state.seed = Seed;
}

void Random_RestoreState(const RandomState& state) {
    std::copy(std::begin(state.words), std::end(state.words), State.begin());
    Index = state.index % WORD_COUNT; // it may come from a file or from another machine
    Seed = state.seed;
}

// The engine's one random generator. Everything that a game leaves to chance draws from it, in a fixed order,
// so that one seed reproduces a whole run. Main thread only.
#pragma once

#include <cstdint>

uint32_t Random_Next();
double Random_Real(double limit);    // from 0 up to the limit, which is not reached
uint32_t Random_Int(int32_t count);  // 0 to |count| - 1, or 0 for 0
int64_t Random_Int64(int64_t count); // the same, but below 0 for a negative count
double Random_IRandom(double last);  // a whole number from 0 to the last one, which may come up
double Random_Range(double a, double b);

uint32_t Random_SetSeed(uint32_t seed); // answers the seed

// What brings the generator back to where it was. Saved games and other players' machines hold these 72
// bytes.
struct RandomState {
    uint32_t words[16];
    uint32_t index;
    uint32_t seed;
};
void Random_SaveState(RandomState& state);
void Random_RestoreState(const RandomState& state);

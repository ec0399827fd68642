// Sound inputs for the fuzzer to begin with, made by the target so that none need be stored. Include it in
// one target's source and define MakeSeeds; it brings a mutator that now and then starts from one of them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct Seed : std::vector<uint8_t> {
    Seed(std::vector<uint8_t> bytes) : vector(std::move(bytes)) {}
    Seed(const std::string& text) : vector(text.begin(), text.end()) {}
};
std::vector<Seed> MakeSeeds(); // of at most 4,096 bytes each, or what "-max_len" says

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t room);

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t room, unsigned chance) {
    constexpr unsigned RARITY = 64;
    static const std::vector<Seed> seeds = MakeSeeds();
    if (chance % RARITY != 0) return LLVMFuzzerMutate(data, size, room);
    const Seed& seed = seeds[chance / RARITY % seeds.size()];
    return std::copy_n(seed.begin(), std::min(seed.size(), room), data) - data;
}

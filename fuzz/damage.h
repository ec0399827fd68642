// For files that are too large and too strict to be made up by chance: the input is a short list of edits to
// a sound one. Include it in one target's source; it brings the mutator that keeps the edits whole.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <limits>
#include <random>
#include <span>
#include <vector>

struct Edit {
    uint16_t place;
    uint8_t region; // the target says what it means
    uint8_t kind;
    uint32_t value;

    // Changes four of the bytes, at a multiple of `alignment`.
    void Apply(std::span<uint8_t> bytes, size_t alignment) const {
        const size_t places = (bytes.size() - 4) / alignment + 1;
        const auto wordAt = [&](size_t number) { return &bytes[number % places * alignment]; };
        uint32_t before, other;
        std::memcpy(&before, wordAt(place), 4);
        std::memcpy(&other, wordAt(value), 4);
        const uint32_t after = Change(before, other);
        std::memcpy(wordAt(place), &after, 4);
    }

  private:
    uint32_t Change(uint32_t before, uint32_t other) const {
        using Float = std::numeric_limits<float>;
        constexpr uint32_t WHOLE[] = {0x7FFFFFFF, 0x80000000, 0x7FFFFFF0, 0x40000000,
                                      0x10000,    0xFFFF,     100000};
        constexpr float REAL[] = {Float::quiet_NaN(),
                                  Float::infinity(),
                                  Float::max(),
                                  Float::denorm_min(),
                                  3e9f,
                                  1e6f,
                                  1e-6f,
                                  0.5f};
        const auto small = static_cast<int8_t>(value);
        switch (kind % 8) {
        case 0:
            return small / 32;
        case 1:
            return small;
        case 2:
            return before + small / 8;
        case 3:
            return WHOLE[value % std::size(WHOLE)];
        case 4:
            return std::bit_cast<uint32_t>(REAL[value % std::size(REAL)] * (value & 256 ? -1 : 1));
        case 5:
            return std::bit_cast<uint32_t>(small / 16.0f);
        case 6:
            return other; // an id or an offset that is good in another place
        default:
            return value;
        }
    }
};

inline std::vector<Edit> ReadEdits(const uint8_t* data, size_t size) {
    std::vector<Edit> edits(size / sizeof(Edit));
    if (!edits.empty()) std::memcpy(edits.data(), data, edits.size() * sizeof(Edit));
    return edits;
}

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t room);

// The list stays short: each further edit makes it likelier that the file is refused at once.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t room, unsigned seed) {
    constexpr size_t MOST_EDITS = 12;
    std::mt19937_64 chance(seed);
    std::vector<Edit> edits = ReadEdits(data, size);
    const size_t action = chance() % 4, chosen = chance() % std::max<size_t>(edits.size(), 1);
    if (edits.empty() || action < 2) {
        edits.push_back(std::bit_cast<Edit>(chance()));
    } else if (action == 2) { // its neighbour: a width and a height are often harmless alone
        Edit& edit = edits.emplace_back(Edit(edits[chosen]));
        edit.place += chance() % 9 - 4;
        if (chance() % 2) edit.kind = chance(), edit.value = chance();
    } else {
        LLVMFuzzerMutate(reinterpret_cast<uint8_t*>(&edits[chosen]), sizeof(Edit), sizeof(Edit));
    }
    if (edits.size() > 1 && chance() % 3 == 0) edits.erase(edits.begin() + chance() % (edits.size() - 1));
    while (edits.size() > std::min(MOST_EDITS, room / sizeof(Edit)))
        edits.erase(edits.begin());
    if (!edits.empty()) std::memcpy(data, edits.data(), edits.size() * sizeof(Edit));
    return edits.size() * sizeof(Edit);
}

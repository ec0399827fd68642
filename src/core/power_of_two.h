// Sizes of tables and textures.
#pragma once

#include <bit>
#include <cstdint>

// The smallest power of two that is not below n; 0 for 0 and for what no 32-bit number can hold.
constexpr uint32_t Math_NextPowerOfTwo(uint32_t n) {
    return n == 0 || n > 0x80000000u ? 0 : std::bit_ceil(n);
}

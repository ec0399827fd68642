#include "session/game_input.h"

#include <algorithm>

#include "session/session_log.h"

void GameInput::Init(int newFrame, const uint8_t* bytes, int newSize) {
    ROLLBACK_ASSERT(newSize > 0 && newSize <= GAMEINPUT_MAX_BYTES);
    *this = {newFrame, newSize};
    if (bytes) std::copy_n(bytes, size, bits.begin());
}

bool GameInput::Equal(const GameInput& other, bool bitsOnly) const {
    const bool sameFrame = bitsOnly || frame == other.frame;
    if (!sameFrame) RollbackLog("frames don't match: %d, %d\n", frame, other.frame);
    if (size != other.size) RollbackLog("sizes don't match: %d, %d\n", size, other.size);
    if (bits != other.bits) RollbackLog("bits don't match\n");
    ROLLBACK_ASSERT(size && other.size);
    return sameFrame && size == other.size && bits == other.bits;
}

std::string GameInput::Describe(bool showFrame) const {
    std::string text = showFrame ? "(frame:" + std::to_string(frame) + " " : "(";
    text += "size:" + std::to_string(size) + " ";
    for (int number = 0; number < 8 * size; ++number)
        if (Bit(number)) text += (number < 10 ? " " : "") + std::to_string(number) + " ";
    return text + ")";
}

void GameInput::SetBit(int number, bool on) {
    const unsigned mask = 1u << number % 8;
    uint8_t& byte = bits[number / 8];
    byte = static_cast<uint8_t>(on ? byte | mask : byte & ~mask);
}

void GameInput::Combine(std::span<const uint8_t> bytes) {
    for (size_t index = 0; index < std::min<size_t>(bytes.size(), size); ++index)
        bits[index] |= bytes[index];
}

void GameInput::CopyTo(std::span<uint8_t> destination) const {
    std::copy_n(bits.begin(), std::min<size_t>(destination.size(), size), destination.begin());
}

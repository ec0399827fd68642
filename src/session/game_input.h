// What one player did in one frame, as the library passes it around: up to thirty bytes whose meaning only
// the game knows. Also what a machine knows of a player, which the peers tell each other with their inputs.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

constexpr int GAMEINPUT_MAX_BYTES = 30;
constexpr int MAX_PLAYERS = 4;

struct GameInput {
    static constexpr int NullFrame = -1;

    int frame = NullFrame;
    int size = 1;
    std::array<uint8_t, GAMEINPUT_MAX_BYTES> bits{}; // zero beyond the size

    void Init(int newFrame, const uint8_t* bytes, int newSize); // all zero without bytes
    bool Equal(const GameInput& other, bool bitsOnly) const;
    std::string Describe(bool showFrame) const; // with the numbers of the bits that are set

    bool Bit(int number) const { return bits[number / 8] >> number % 8 & 1; }
    void SetBit(int number, bool on);
    // For sessions in which several inputs of one frame add up. What does not fit is left out.
    void Combine(std::span<const uint8_t> bytes);
    void CopyTo(std::span<uint8_t> destination) const; // as much as fits
};

struct ConnectStatus {
    bool disconnected = false;
    // Whose input is there. After it a disconnected player does nothing.
    int last_frame = GameInput::NullFrame;
};
using ConnectStatuses = std::array<ConnectStatus, MAX_PLAYERS>;

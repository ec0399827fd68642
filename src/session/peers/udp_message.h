// What peers say to each other, byte by byte: a header of ten bytes and a body that depends on the type, all
// little-endian. Inputs travel as the bits in which each frame differs from the one before, so a frame
// without a change takes one bit. Other machines rely on every number here.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "session/game_input.h"

constexpr int MAX_COMPRESSED_BITS = 4096; // a message holds fewer

enum class UdpMsgType : uint8_t {
    SyncRequest = 1,
    SyncReply = 2,
    Input = 3,
    QualityReport = 4,
    QualityReply = 5,
    KeepAlive = 6,
    InputAck = 7, // understood, but never sent
};

// Frames that follow each other. For each bit that changes: a 1, the bit's new value and its number in eight
// bits; then a 0 for the end of the frame. The lowest bit of a byte or number comes first.
struct CompressedInputs {
    int start_frame = 0;
    int input_size = 0;
    int num_bits = 0;
    std::vector<uint8_t> bits;
};

// As many of the inputs as fit, oldest first, as changes of `base`: the frame before them. Answers how many.
size_t Inputs_Compress(const std::deque<GameInput>& inputs, const GameInput& base, CompressedInputs& out);
// The frames after `last`, the newest that the receiver has. Nothing when the bits make no sense or a frame
// is missing in between.
std::optional<std::vector<GameInput>> Inputs_Expand(const CompressedInputs& inputs, GameInput last);

struct UdpMsg {
    UdpMsgType type = UdpMsgType::KeepAlive;
    uint8_t queue = 0;  // the sender's number for the receiver, who has no use for it
    uint16_t magic = 0; // of the sending endpoint; never 0
    uint16_t sequence = 0;

    uint32_t token = 0;        // a request's random number or a report's time, which the reply brings back
    int8_t frameAdvantage = 0; // QualityReport
    int ackFrame = 0;          // Input and InputAck: the last one that the sender has of the receiver

    // Input
    bool disconnectRequested = false;
    ConnectStatuses peer_connect_status;
    CompressedInputs inputs;

    std::vector<uint8_t> Encode() const;
    static std::optional<UdpMsg> Decode(std::span<const uint8_t> datagram); // nothing when it is no message
    void Log(const char* prefix) const;
};

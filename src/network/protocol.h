// What two games say to each other: the header that lets a stream be cut back into the packets that were
// sent, and the handshake that shows that both ends speak this protocol. Games that are out there rely on
// every constant here. All words are little-endian.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "network/byte_queue.h"

// Of a packet's payload and of a WebSocket message. A peer that announces more loses its connection.
constexpr size_t MOST_PACKET_BYTES = 64 << 20;
// A connection whose peer is this far behind takes nothing more to send.
constexpr size_t MOST_UNSENT_BYTES = 16 << 20;

template<class... Word> constexpr auto BytesOfWords(Word... words) {
    return std::bit_cast<std::array<uint8_t, 4 * sizeof...(Word)>>(std::array{uint32_t(words)...});
}

// --- the handshake: the server greets, the client replies, the server answers ---

inline constexpr std::string_view GREETING{"ZV:Zorvane-Hello!", 18}; // with its zero byte
inline constexpr auto HANDSHAKE_REPLY = BytesOfWords(0x5A0C11E7, 0x7E11A5ED, 16, 0);
inline constexpr auto HANDSHAKE_ANSWER = BytesOfWords(0x5A5E27E2, 0x0ACCE55D, 12);
inline constexpr std::string_view REFUSAL = "ZV:BYE"; // of a full server, in place of the greeting

// --- packets: a magic word, the header's size, the payload's length ---

constexpr uint32_t PACKET_MAGIC = 0xDEADC0DE;
constexpr uint32_t DEBUG_PACKET_MAGIC = 0xBE11C0DE; // of the debugger's commands and their answers
constexpr size_t PACKET_HEADER_SIZE = 12;

inline auto Packet_Header(size_t payload) { return BytesOfWords(PACKET_MAGIC, PACKET_HEADER_SIZE, payload); }

// Whether each is as the other, as far as both go.
bool Bytes_BeginAlike(ByteSpan some, ByteSpan others);

struct PacketMeasure {
    enum Kind { WHOLE, INCOMPLETE, ILLEGAL } kind;
    size_t size = 0; // of a whole one, with its header
};
// The packet that the bytes begin with. Bytes without a header are one packet, all of them. Fewer than
// `leastMatch` bytes are never taken for the beginning of a header.
PacketMeasure Packet_Measure(ByteSpan bytes, bool debugConnection, size_t leastMatch);
// What follows the header, as far as it has arrived; everything when there is no header.
ByteSpan Packet_Payload(ByteSpan packet);
bool Packet_IsForDebugger(ByteSpan packet);

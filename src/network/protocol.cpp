#include "network/protocol.h"

#include <algorithm>

#include "core/byte_reader.h"

namespace {

constexpr auto PACKET_START = BytesOfWords(PACKET_MAGIC, PACKET_HEADER_SIZE);
// The debugger's third word counts its head as well, which ends with a fourth word, the command.
constexpr auto DEBUG_PACKET_START = BytesOfWords(DEBUG_PACKET_MAGIC, 44);
constexpr size_t DEBUG_HEAD_SIZE = 16;

bool HasHeader(ByteSpan bytes, ByteSpan start) {
    return bytes.size() >= PACKET_HEADER_SIZE && Bytes_BeginAlike(bytes, start);
}

size_t AnnouncedLength(ByteSpan header) {
    return ByteReader(header, "packet").At(PACKET_START.size()).ReadUInt32();
}

} // namespace

bool Bytes_BeginAlike(ByteSpan some, ByteSpan others) {
    const size_t shared = std::min(some.size(), others.size());
    return std::ranges::equal(some.first(shared), others.first(shared));
}

PacketMeasure Packet_Measure(ByteSpan bytes, bool debugConnection, size_t leastMatch) {
    const bool forDebugger = debugConnection && Bytes_BeginAlike(bytes, DEBUG_PACKET_START);
    if (bytes.size() < leastMatch || !(forDebugger || Bytes_BeginAlike(bytes, PACKET_START)))
        return {PacketMeasure::WHOLE, bytes.size()};
    if (bytes.size() < PACKET_HEADER_SIZE) return {PacketMeasure::INCOMPLETE};

    const size_t length = AnnouncedLength(bytes);
    if (length > MOST_PACKET_BYTES || (forDebugger && length < DEBUG_HEAD_SIZE))
        return {PacketMeasure::ILLEGAL};
    const size_t size = forDebugger ? length : PACKET_HEADER_SIZE + length;
    if (bytes.size() < size) return {PacketMeasure::INCOMPLETE};
    return {PacketMeasure::WHOLE, size};
}

ByteSpan Packet_Payload(ByteSpan packet) {
    if (!HasHeader(packet, PACKET_START)) return packet;
    const ByteSpan rest = packet.subspan(PACKET_HEADER_SIZE);
    return rest.first(std::min(rest.size(), AnnouncedLength(packet)));
}

bool Packet_IsForDebugger(ByteSpan packet) { return HasHeader(packet, DEBUG_PACKET_START); }

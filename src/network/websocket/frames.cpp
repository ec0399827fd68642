#include "network/websocket/frames.h"

#include "core/byte_reader.h"
#include "core/time/timing.h"
#include "network/protocol.h"

namespace {

constexpr uint8_t FINAL_BIT = 0x80, OPCODE_BITS = 0x0F; // of the first byte
constexpr uint8_t MASK_BIT = 0x80, LENGTH_BITS = 0x7F;  // of the second
constexpr uint8_t LONGEST_SHORT = 125, TWO_BYTES_FOLLOW = 126, EIGHT_BYTES_FOLLOW = 127;

using MaskKey = std::array<uint8_t, 4>;

struct FrameHeader {
    bool final;
    std::optional<MaskKey> key;
    uint64_t length;
    size_t size;
};

int LongLengthSize(uint8_t shortLength) {
    return shortLength == EIGHT_BYTES_FOLLOW ? 8 : shortLength == TWO_BYTES_FOLLOW ? 2 : 0;
}

uint64_t ReadBigEndian(ByteReader& reader, int size) {
    uint64_t number = 0;
    while (size-- > 0)
        number = number << 8 | reader.ReadUInt8();
    return number;
}

std::optional<FrameHeader> ReadHeader(ByteSpan bytes) {
    ByteReader reader(bytes, "WebSocket frame");
    if (reader.Remaining() < 2) return std::nullopt;
    FrameHeader header{.final = (reader.ReadUInt8() & FINAL_BIT) != 0};
    const uint8_t second = reader.ReadUInt8();
    const int lengthSize = LongLengthSize(second & LENGTH_BITS);
    if (reader.Remaining() < lengthSize + (second & MASK_BIT ? sizeof(MaskKey) : 0)) return std::nullopt;
    header.length = lengthSize ? ReadBigEndian(reader, lengthSize) : second & LENGTH_BITS;
    if (second & MASK_BIT) reader.ReadBytes(header.key.emplace().data(), sizeof(MaskKey));
    header.size = reader.Position();
    return header;
}

void ApplyMask(std::span<uint8_t> bytes, MaskKey key) {
    for (size_t index = 0; index < bytes.size(); ++index)
        bytes[index] ^= key[index % key.size()];
}

} // namespace

std::optional<int> WebSocketFrame::CloseCode() const {
    ByteReader reader(payload, "WebSocket close");
    if (reader.Remaining() < 2) return std::nullopt;
    return static_cast<int>(ReadBigEndian(reader, 2));
}

std::optional<WebSocketFrame> WebSocketReader::Next(ByteQueue& input) {
    while (!input.IsEmpty()) {
        const auto opcode = static_cast<WebSocketOpcode>(input.Bytes()[0] & OPCODE_BITS);
        const bool control = opcode >= WEBSOCKET_CLOSE;
        if (opcode > (control ? WEBSOCKET_PONG : WEBSOCKET_BINARY)) return WebSocketFrame{opcode};
        const std::optional<FrameHeader> header = ReadHeader(input.Bytes());
        if (!header) break;
        const size_t before = opcode == WEBSOCKET_CONTINUATION ? fragments.Size() : 0;
        if (header->length > (control ? LONGEST_SHORT : MOST_PACKET_BYTES - before))
            return WebSocketFrame{WEBSOCKET_TOO_LONG};
        if (input.Size() - header->size < header->length) break;

        const std::span<uint8_t> payload = input.Bytes().subspan(header->size, header->length);
        input.Consume(header->size + payload.size());
        if (header->key) ApplyMask(payload, *header->key);
        if (control) return WebSocketFrame{opcode, payload};
        if (opcode != WEBSOCKET_CONTINUATION) {
            messageOpcode = opcode;
            fragments.Clear();
            if (header->final) return WebSocketFrame{opcode, payload};
        }
        fragments.Append(payload);
        if (header->final) {
            const ByteSpan message = fragments.Bytes();
            fragments.Clear();
            return WebSocketFrame{messageOpcode, message};
        }
    }
    return std::nullopt;
}

void WebSocket_WriteFrame(ByteQueue& output, WebSocketOpcode opcode, ByteSpan payload, bool masked) {
    const size_t length = payload.size();
    const uint8_t shortLength = length <= LONGEST_SHORT ? uint8_t(length)
                                : length <= UINT16_MAX  ? TWO_BYTES_FOLLOW
                                                        : EIGHT_BYTES_FOLLOW;
    uint8_t header[10] = {uint8_t(FINAL_BIT | opcode), uint8_t(shortLength | (masked ? MASK_BIT : 0))};
    size_t size = 2;
    for (int byte = LongLengthSize(shortLength); byte-- > 0;)
        header[size++] = uint8_t(length >> 8 * byte);
    output.Append({header, size});
    if (!masked) return output.Append(payload);
    const MaskKey key = BytesOfWords(Timing_Time());
    output.Append(key);
    output.Append(payload);
    ApplyMask(output.Bytes().last(length), key);
}

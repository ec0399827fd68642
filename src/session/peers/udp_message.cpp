#include "session/peers/udp_message.h"

#include "core/byte_reader.h"
#include "core/byte_writer.h"
#include "session/session_log.h"

// --- inputs as changes -------------------------------------------------------------------------------------

namespace {

constexpr int BITVECTOR_NIBBLE_SIZE = 8; // the number of a bit
constexpr int CHANGE_BITS = 2 + BITVECTOR_NIBBLE_SIZE;

void BitVector_WriteBit(CompressedInputs& out, bool on) {
    if (out.num_bits % 8 == 0) out.bits.push_back(0);
    out.bits.back() |= static_cast<uint8_t>(on << out.num_bits++ % 8);
}

void BitVector_WriteNibble(CompressedInputs& out, int value) {
    for (int bit = 0; bit < BITVECTOR_NIBBLE_SIZE; ++bit)
        BitVector_WriteBit(out, value >> bit & 1);
}

// Zeros lie beyond the end: the caller sees by the offset whether it has gone too far.
bool BitVector_ReadBit(const CompressedInputs& inputs, int& offset) {
    const int bit = offset++;
    return bit < inputs.num_bits && inputs.bits[bit / 8] >> bit % 8 & 1;
}

int BitVector_ReadNibble(const CompressedInputs& inputs, int& offset) {
    int value = 0;
    for (int bit = 0; bit < BITVECTOR_NIBBLE_SIZE; ++bit)
        value |= BitVector_ReadBit(inputs, offset) << bit;
    return value;
}

// False, with nothing written, when the frame does not fit any more.
bool WriteFrame(CompressedInputs& out, const GameInput& input, const GameInput& before) {
    std::vector<int> changed;
    if (input.bits != before.bits)
        for (int number = 0; number < 8 * input.size; ++number)
            if (input.Bit(number) != before.Bit(number)) changed.push_back(number);
    if (out.num_bits + std::ssize(changed) * CHANGE_BITS + 1 >= MAX_COMPRESSED_BITS) return false;
    for (int number : changed) {
        BitVector_WriteBit(out, true);
        BitVector_WriteBit(out, input.Bit(number));
        BitVector_WriteNibble(out, number);
    }
    BitVector_WriteBit(out, false);
    return true;
}

bool ReadFrame(const CompressedInputs& inputs, int& offset, GameInput& input) {
    while (BitVector_ReadBit(inputs, offset)) {
        const bool on = BitVector_ReadBit(inputs, offset);
        const int number = BitVector_ReadNibble(inputs, offset);
        if (number >= 8 * input.size) return false;
        input.SetBit(number, on);
    }
    return offset <= inputs.num_bits;
}

} // namespace

size_t Inputs_Compress(const std::deque<GameInput>& inputs, const GameInput& base, CompressedInputs& out) {
    out = {};
    if (inputs.empty()) return 0;
    out.start_frame = inputs.front().frame;
    out.input_size = inputs.front().size;
    ROLLBACK_ASSERT(base.frame == GameInput::NullFrame || base.frame + 1 == out.start_frame);
    size_t count = 0;
    while (count < inputs.size() && WriteFrame(out, inputs[count], count ? inputs[count - 1] : base))
        ++count;
    return count;
}

std::optional<std::vector<GameInput>> Inputs_Expand(const CompressedInputs& inputs, GameInput last) {
    constexpr int LAST_FRAME = (1 << 30) - MAX_COMPRESSED_BITS; // acknowledgements have 31 bits with the sign
    std::vector<GameInput> news;
    if (inputs.num_bits == 0) return news;
    if (inputs.input_size < 1 || inputs.input_size > GAMEINPUT_MAX_BYTES) return std::nullopt;
    if (inputs.start_frame < 0 || inputs.start_frame > LAST_FRAME) return std::nullopt;
    if (last.frame < 0) last = {inputs.start_frame - 1, inputs.input_size};
    if (inputs.start_frame > last.frame + 1 || inputs.input_size != last.size) return std::nullopt;

    for (int offset = 0, frame = inputs.start_frame; offset < inputs.num_bits; ++frame) {
        GameInput input = last;
        input.frame = frame;
        if (!ReadFrame(inputs, offset, input)) return std::nullopt;
        if (frame > last.frame)
            news.push_back(last = input);
        else
            RollbackLog("Skipping past frame:(%d) current is %d.\n", frame, last.frame);
    }
    return news;
}

// --- datagrams ---------------------------------------------------------------------------------------------

namespace {

constexpr size_t RESERVED_IN_HEADER = 4, RESERVED_IN_REQUEST = 3;

// A frame and a flag share a word, the flag in its lowest bit.
uint32_t FrameWord(int frame, bool flag) { return static_cast<uint32_t>(frame) << 1 | flag; }

void ReadFrameWord(ByteReader& reader, int& frame, bool& flag) {
    const int32_t word = reader.ReadInt32();
    frame = word >> 1;
    flag = word & 1;
}

void WriteInputBody(ByteWriter& writer, const UdpMsg& message) {
    for (const ConnectStatus& status : message.peer_connect_status)
        writer.Write(FrameWord(status.last_frame, status.disconnected));
    const CompressedInputs& inputs = message.inputs;
    writer.Write(int32_t(inputs.start_frame), FrameWord(message.ackFrame, message.disconnectRequested),
                 uint16_t(inputs.num_bits), uint8_t(inputs.input_size));
    writer.WriteBytes(inputs.bits);
}

void ReadInputBody(ByteReader& reader, UdpMsg& message) {
    for (ConnectStatus& status : message.peer_connect_status)
        ReadFrameWord(reader, status.last_frame, status.disconnected);
    CompressedInputs& inputs = message.inputs;
    inputs.start_frame = reader.ReadInt32();
    ReadFrameWord(reader, message.ackFrame, message.disconnectRequested);
    inputs.num_bits = reader.ReadUInt16();
    inputs.input_size = reader.ReadUInt8();
    if (inputs.num_bits >= MAX_COMPRESSED_BITS) reader.Fail("too many bits");
    const size_t length = (inputs.num_bits + 7) / 8;
    const uint8_t* bits = reader.ReadBytes(length);
    inputs.bits.assign(bits, bits + length);
}

void ReadBody(ByteReader& reader, UdpMsg& message) {
    switch (message.type) {
    case UdpMsgType::SyncRequest:
        message.token = reader.ReadUInt32();
        return reader.Skip(RESERVED_IN_REQUEST);
    case UdpMsgType::QualityReport:
        message.frameAdvantage = reader.ReadInt8();
        [[fallthrough]];
    case UdpMsgType::SyncReply:
    case UdpMsgType::QualityReply:
        message.token = reader.ReadUInt32();
        return;
    case UdpMsgType::Input:
        return ReadInputBody(reader, message);
    case UdpMsgType::InputAck:
        message.ackFrame = static_cast<int32_t>(reader.ReadUInt32() << 1) >> 1; // the highest bit is unused
        return;
    case UdpMsgType::KeepAlive:
        return;
    }
    reader.Fail("no such type");
}

} // namespace

std::vector<uint8_t> UdpMsg::Encode() const {
    constexpr uint8_t ZEROS[RESERVED_IN_HEADER] = {};
    ByteWriter writer;
    writer.WriteBytes(ZEROS);
    writer.Write(queue, magic, sequence, static_cast<uint8_t>(type));
    switch (type) {
    case UdpMsgType::SyncRequest:
        writer.Write(token);
        writer.WriteBytes({ZEROS, RESERVED_IN_REQUEST});
        break;
    case UdpMsgType::QualityReport:
        writer.Write(frameAdvantage, token);
        break;
    case UdpMsgType::SyncReply:
    case UdpMsgType::QualityReply:
        writer.Write(token);
        break;
    case UdpMsgType::Input:
        WriteInputBody(writer, *this);
        break;
    case UdpMsgType::InputAck:
        writer.Write(ackFrame & INT32_MAX);
        break;
    case UdpMsgType::KeepAlive:
        break;
    }
    return {writer.Bytes().begin(), writer.Bytes().end()};
}

std::optional<UdpMsg> UdpMsg::Decode(std::span<const uint8_t> datagram) {
    try {
        ByteReader reader(datagram, "datagram");
        UdpMsg message;
        reader.Skip(RESERVED_IN_HEADER);
        message.queue = reader.ReadUInt8();
        message.magic = reader.ReadUInt16();
        message.sequence = reader.ReadUInt16();
        message.type = static_cast<UdpMsgType>(reader.ReadUInt8());
        if (message.magic == 0) reader.Fail("no magic number");
        ReadBody(reader, message);
        return message;
    } catch (const DamagedData& damage) {
        RollbackLog("dropping damaged packet (%s)\n", damage.what());
        return std::nullopt;
    }
}

void UdpMsg::Log(const char* prefix) const {
    switch (type) {
    case UdpMsgType::SyncRequest:
        return RollbackLog("%s sync-request (%u).\n", prefix, token);
    case UdpMsgType::SyncReply:
        return RollbackLog("%s sync-reply (%u).\n", prefix, token);
    case UdpMsgType::Input:
        return RollbackLog("%s game-compressed-input %d (+ %d bits).\n", prefix, inputs.start_frame,
                           inputs.num_bits);
    case UdpMsgType::QualityReport:
        return RollbackLog("%s quality report.\n", prefix);
    case UdpMsgType::QualityReply:
        return RollbackLog("%s quality reply.\n", prefix);
    case UdpMsgType::KeepAlive:
        return RollbackLog("%s keep alive.\n", prefix);
    case UdpMsgType::InputAck:
        return RollbackLog("%s input ack.\n", prefix);
    }
}

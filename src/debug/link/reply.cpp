#include "debug/link/reply.h"

#include <cstring>

#include "core/byte_reader.h"
#include "core/consoles.h"
#include "network/protocol.h"
#include "network/sockets/socket.h"

namespace {

constexpr int LENGTH_POSITION = 4;
constexpr size_t MOST_BYTES = 512 << 20; // a short request can ask for the largest picture again and again

} // namespace

DebugReply::DebugReply(wzSocket& connection) : connection(connection), buffer(*connection.packetBuffer) {
    UInt32(DEBUG_PACKET_MAGIC);
    UInt32(0);
}

void DebugReply::Send() {
    Patch(LENGTH_POSITION, Length());
    if (connection.Send({buffer.data, static_cast<size_t>(Length())}) < 0)
        DebugConsole.Output("The debugger does not take its answer\n");
}

void DebugReply::Bytes(const void* bytes, size_t count) {
    if (count > MOST_BYTES - Length() || buffer.WriteArray(buffer_u8, bytes, int(count)) != BUFFER_OK)
        throw DebugReplyTooLong{};
}

int DebugReply::Length() const { return buffer.position; }
int DebugReply::Capacity() const { return buffer.size; }

void DebugReply::Patch(int position, uint32_t number) {
    std::memcpy(buffer.data + position, &number, sizeof number);
}

void Debug_WriteString(DebugReply& reply, const char* text) {
    if (!text) text = "<null>";
    const size_t size = std::strlen(text) + 1;
    reply.UInt32(static_cast<uint32_t>(size));
    reply.Bytes(text, size);
}

std::string_view Debug_ReadString(ByteReader& request) {
    const std::string_view text = request.ReadText(request.ReadUInt32());
    return text.substr(0, text.find('\0'));
}

// Packets on their way out of a socket, and from the bytes that it has received to game code.
#include <algorithm>
#include <cctype>
#include <cstdio>

#include "core/consoles.h"
#include "core/time/timing.h"
#include "host/os/process.h"
#include "network/protocol.h"
#include "network/sockets/network_events.h"
#include "network/sockets/reliable_udp.h"
#include "network/sockets/server.h"
#include "network/sockets/socket.h"
#include "network/sockets/socket_table.h"
#include "network/websocket/client.h"

bool NetworkDebug = false;

namespace {

// In packets of a frame's allowance: an answer is a call to the system, which costs as much as many of them.
constexpr int COST_OF_CONTROL_FRAME = 32;
// Fewer bytes than this that look like the beginning of a header may as well be a short raw message.
constexpr size_t SURE_HEADER_MATCH = 4;
constexpr int64_t LONGEST_DOUBT = 200'000; // microseconds

void Console_HexDump(tagIConsole& console, ByteSpan bytes) {
    constexpr size_t BYTES_A_LINE = 16;
    for (size_t offset = 0; offset < bytes.size(); offset += BYTES_A_LINE) {
        std::string numbers, letters;
        for (const uint8_t byte : bytes.subspan(offset, std::min(BYTES_A_LINE, bytes.size() - offset))) {
            char number[4];
            std::snprintf(number, sizeof number, " %02x", byte);
            numbers += number;
            letters += {' ', byte < 0x80 && std::isalnum(byte) ? char(byte) : '.'};
        }
        console.Output("%08zx :: %s\t%s\n", offset, numbers.c_str(), letters.c_str());
    }
}

void DumpTraffic(const char* direction, ByteSpan bytes) {
    if (!NetworkDebug) return;
    DebugConsole.Output("%s : ", direction);
    Console_HexDump(DebugConsole, bytes);
}

} // namespace

// --- sending ---

ByteSpan wzSocket::Framed(ByteSpan payload) {
    sendBlock.Clear();
    sendBlock.Append(Packet_Header(payload.size()));
    sendBlock.Append(payload);
    return sendBlock.Bytes();
}

int wzSocket::SendPacket(ByteSpan payload) {
    DumpTraffic("WRI", payload);
    if (payload.size() > MOST_PACKET_BYTES) return -1;
    return Send(Framed(payload));
}

int wzSocket::SendTo(const char* host, int remotePort, ByteSpan bytes, bool framed) {
    const ByteSpan datagram = framed ? Framed(bytes) : bytes;
    const int result = SendToHost(host, remotePort, datagram);
    return result < 0 ? result : static_cast<int>(datagram.size());
}

int wzSocket::SendWebSocket(ByteSpan bytes, bool framed, bool text) {
    if (bytes.size() + (framed ? PACKET_HEADER_SIZE : 0) > MOST_PACKET_BYTES) return -1;
    const ByteSpan message = framed ? Framed(bytes) : bytes;
    const bool sent = webClient ? webClient->Send(message, text)
                                : owner && SendFrame(text ? WEBSOCKET_TEXT : WEBSOCKET_BINARY, message) >= 0;
    return sent ? static_cast<int>(bytes.size()) : -1;
}

int wzSocket::SendMessage(ByteSpan bytes) {
    return IsWebSocket() ? SendWebSocket(bytes, false, false) : Send(bytes);
}

int wzSocket::SendFrame(WebSocketOpcode opcode, ByteSpan payload) {
    if (closeSent) return -1; // nothing may follow a close frame
    closeSent = opcode == WEBSOCKET_CLOSE;
    frameBlock.Clear();
    WebSocket_WriteFrame(frameBlock, opcode, payload, false);
    return Send(frameBlock.Bytes());
}

// --- receiving streams ---

// Nothing new is read while whole packets wait from the frame before, so a flood backs up at its sender.
bool wzSocket::Process() {
    // What comes before the first event is always let in: a blocking connect may be waiting for it.
    allowance = std::max(Network_EventAllowance(), owner && state != CLIENT_CONNECTED ? 1 : 0);
    const bool mayRead = !std::exchange(backlog, false) && allowance > 0;
    if (webClient) {
        ProcessClientMessages(mayRead);
    } else if (!handle.IsOpen()) {
        return false;
    } else if (owner && IsWebSocket()) {
        if (mayRead) Receive(receivedFrames);
        ProcessFrames();
    } else {
        if (mayRead) Receive(received);
        CutPackets();
    }
    if (broken && !owner) CloseHandle();
    return !broken && !closeSent && !(PeerIsDone() && EventsAnswered >= lastEvent);
}

void wzSocket::ProcessClientMessages(bool mayRead) {
    webClient->Update(mayRead);
    CutPackets();
    while (!backlog && !broken && allowance > 0) {
        const std::optional<WebSocketFrame> message = webClient->Receive();
        if (!message) return;
        const int before = allowance;
        CutMessage(*message);
        if (allowance == before)
            DebugConsole.Output("Got a WebSocket message, but UnpackZVS() didn't like it, dropping!\n");
    }
}

void wzSocket::ProcessFrames() {
    if (state == CLIENT_UPGRADE_AWAITED)
        receivedFrames.Consume(owner->AcceptWebSocket(*this, receivedFrames.Bytes()));
    if (state == CLIENT_UPGRADE_AWAITED) return;
    CutPackets();
    while (!backlog && !broken && state != CLIENT_CLOSED && !receivedFrames.IsEmpty()) {
        backlog = allowance <= 0;
        const std::optional<WebSocketFrame> frame = backlog ? std::nullopt : frameReader.Next(receivedFrames);
        if (!frame) return;
        if (frame->IsMessage()) {
            CutMessage(*frame);
        } else {
            HandleControlFrame(*frame);
        }
    }
}

void wzSocket::HandleControlFrame(const WebSocketFrame& frame) {
    allowance -= COST_OF_CONTROL_FRAME;
    switch (frame.opcode) {
    case WEBSOCKET_PING:
        SendFrame(WEBSOCKET_PONG, frame.payload);
        break;
    case WEBSOCKET_PONG:
        break;
    case WEBSOCKET_CLOSE:
        if (const std::optional<int> code = frame.CloseCode()) {
            DebugConsole.Output("Socket(%d): Connection closed, error code %d.\n", id, *code);
        } else {
            DebugConsole.Output("Socket(%d): Connection closed, no error.\n", id);
        }
        SendFrame(WEBSOCKET_CLOSE, frame.CloseAnswer());
        receivedFrames.Clear();
        break;
    case WEBSOCKET_TOO_LONG:
        broken = true;
        break;
    default:
        DebugConsole.Output("Socket(%d): Unknown WebSocket opcode %d (header is 0x%x, length is %zu)\n", id,
                            frame.opcode, receivedFrames.Bytes()[0], receivedFrames.Size());
        receivedFrames.Clear();
    }
}

void wzSocket::CutMessage(const WebSocketFrame& message) {
    messageType = message.opcode == WEBSOCKET_TEXT ? MESSAGE_TEXT : MESSAGE_BINARY;
    received.Append(message.payload);
    CutPackets();
}

// How many bytes must look like the beginning of a header to be taken for one. A raw message needs no header,
// so fewer may be all of it; in a stream they wait a moment for what follows.
size_t wzSocket::LeastHeaderMatch() {
    const bool raw = owner ? owner->IsRaw() : !handshakeWanted;
    if (!raw || followsPacket) return 1;
    const bool inDoubt = !IsWebSocket() && !peerHasEnded && received.Size() < SURE_HEADER_MATCH;
    if (!inDoubt) {
        doubtSince = -1;
    } else if (doubtSince < 0) {
        doubtSince = Timing_Time();
    }
    return inDoubt && Timing_Time() - doubtSince <= LONGEST_DOUBT ? 1 : SURE_HEADER_MATCH;
}

void wzSocket::CutPackets() {
    while (!received.IsEmpty() && state != CLIENT_CLOSED) {
        const ByteSpan bytes = received.Bytes();
        if (state == CLIENT_GREETED) {
            received.Consume(owner->AcceptReply(*this, bytes));
            if (state == CLIENT_GREETED) return;
            continue;
        }
        const PacketMeasure packet = Packet_Measure(bytes, debugConnection, LeastHeaderMatch());
        broken = packet.kind == PacketMeasure::ILLEGAL;
        if (packet.kind != PacketMeasure::WHOLE) return;
        // An event needs HttpMutex, which the main thread may hold while it waits for the debugger's thread.
        const bool waitsForDialog = debugConnection && !Packet_IsForDebugger(bytes) && !Host_IsMainThread();
        backlog = allowance <= 0 || waitsForDialog;
        if (backlog) return;
        --allowance;
        received.Consume(packet.size);
        doubtSince = -1;
        followsPacket = !received.IsEmpty();
        if (owner) {
            owner->HandleData(*this, bytes.first(packet.size), messageType);
        } else {
            Deliver(bytes.first(packet.size), messageType);
        }
    }
}

// --- receiving datagrams ---

void wzSocket::ProcessUDP() {
    SendWaitingDatagrams();
    uint8_t block[65536];
    size_t total = 0;
    for (int left = Network_EventAllowance(); left > 0 && total < MOST_READ_AT_ONCE; --left) {
        HostAddress sender;
        const HostMoved got = handle.ReceiveFrom(block, sender);
        if (!got || (got.count == 0 && type != SOCKET_UDP)) return;
        if (got.count == 0) continue;
        total += got.count;
        address = sender.Text();
        port = otherPort = sender.port;
        const ByteSpan datagram(block, got.count);
        if (const std::optional<ByteSpan> payload = reliable ? Rely_Unwrap(id, datagram, sender) : datagram)
            Deliver(*payload, MESSAGE_NONE);
    }
}

void wzSocket::Deliver(ByteSpan packet, MessageType message) {
    DumpTraffic("RCV", packet);
    Network_PostDataEvent(*this, Packet_Payload(packet), message);
}

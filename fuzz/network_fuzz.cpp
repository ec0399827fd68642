// Whatever a peer may send, in pieces of any size. The first byte chooses who reads it, the second how large
// the pieces are.
#include <cstdio>

#include "core/hashes.h"
#include "network/async_events.h"
#include "network/protocol.h"
#include "network/sockets/reliable_udp.h"
#include "network/sockets/socket_table.h"
#include "network/upcalls.h"
#include "network/websocket/upgrade.h"
#include "seeds.h"
#include "support/fake_clock.h"

void Run_DispatchAsyncEvent(int) {}

namespace {

constexpr std::string_view UPGRADE =
    "GET / HTTP/1.1\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Key: k\r\n\r\n";

template<class Take> void InPieces(ByteSpan bytes, size_t size, Take take) {
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(size, bytes.size())))
        take(bytes.first(std::min(size, bytes.size())));
}

// The opening takes the input past what the fuzzer would hardly find by itself.
void ToServer(int type, bool raw, bool forDebugger, ByteSpan opening, ByteSpan bytes, size_t pieceSize) {
    wzServer server(raw);
    HostSocket peer;
    if (server.Start(type, 0, 1, forDebugger, HostAddress::LOOPBACK) != 0 || !peer.Open(HostSocket::TCP) ||
        !peer.SetNoDelay() || !peer.SetAbortiveClose(true) ||
        !peer.StartConnect(*server.Listener()->handle.LocalAddress()) ||
        peer.PollConnected(1000) != HostSocket::CONNECTED)
        return;
    const auto send = [&](ByteSpan piece) {
        if (peer.Send(piece)) server.Process();
    };
    send(opening);
    InPieces(bytes, pieceSize, send);
    peer.Close();
    server.Process();
}

// Each piece as it is, and with the checksum that lets it in.
void ToReliableSocket(ByteSpan bytes, size_t pieceSize) {
    HostFakeClock clock;
    InPieces(bytes, pieceSize, [&](ByteSpan piece) {
        ByteQueue sealed;
        sealed.Append(BytesOfWords(CRC32_Buffer(piece.data(), int32_t(piece.size()))));
        sealed.Append(piece);
        for (const ByteSpan datagram : {piece, ByteSpan(sealed.Bytes())})
            if (const std::optional<ByteSpan> payload = Rely_Unwrap(0, datagram, {HostAddress::LOOPBACK, 1}))
                wzSocket(SOCKET_UDP).Deliver(*payload, MESSAGE_NONE);
        clock.Advance(700'000);
        Rely_RunTimers();
    });
    Rely_ForgetSocket(0);
}

void ToWebSocketClient(std::string_view text) {
    if (const std::optional<WebSocketUrl> url = WebSocketUrl_Parse(text, false))
        WebSocket_WriteRequest(*url, "k");
    WebSocket_ReadAnswer(text, "k");
}

} // namespace

std::vector<Seed> MakeSeeds() {
    const auto text = [](ByteSpan bytes) { return std::string(TextOfBytes(bytes)); };
    const std::string packet = text(Packet_Header(2)) + "hi", key = "key!";
    const std::string frames =
        "\x01\x82" + key + "hi" + "\x89\x81" + key + "!" + "\x80\x81" + key + "!" + "\x88\x82" + key + "no";
    return {"\x10\xFF" + packet + packet,
            "\x02\xFF" + std::string(UPGRADE),
            "\x0B\xFF" + frames,
            "\x03\xFF" + frames,
            std::string("\x06\xFF"
                        "wss://host:80/path?query"),
            std::string("\x06\xFF"
                        "HTTP/1.1 101 Go\r\nUpgrade: websocket\r\nConnection: "
                        "Upgrade\r\nSec-WebSocket-Accept: k\r\n\r\n")};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    [[maybe_unused]] static FILE* const quiet = std::freopen("/dev/null", "w", stdout);
    if (size < 2) return 0;
    const ByteSpan bytes(data + 2, size - 2);
    const size_t pieceSize = std::max<size_t>(data[1] + 1, bytes.size() / 16);
    const bool raw = data[0] & 8;
    switch (data[0] % 8) {
    case 0:
    case 1:
        ToServer(SOCKET_TCP, raw, data[0] % 2, data[0] & 16 ? HANDSHAKE_REPLY : ByteSpan(), bytes, pieceSize);
        break;
    case 2:
        ToServer(SOCKET_WEB, raw, false, {}, bytes, pieceSize);
        break;
    case 3:
    case 4:
        ToServer(SOCKET_WEB, raw, false, BytesOfText(UPGRADE), bytes, pieceSize);
        break;
    case 5:
        ToReliableSocket(bytes, pieceSize);
        break;
    default:
        ToWebSocketClient(TextOfBytes(bytes));
    }
    AsyncEvent_Process();
    FreeAllSockets();
    return 0;
}

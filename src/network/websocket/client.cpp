#include "network/websocket/client.h"

#include "core/consoles.h"
#include "network/protocol.h"

namespace {

constexpr size_t PIECE_SIZE = 4096;
constexpr size_t COST_OF_QUEUING = 64; // in bytes, so that empty messages fill the queue as well
constexpr uint8_t NORMAL_CLOSURE[] = {1000 >> 8, 1000 & 0xFF};

} // namespace

// --- connecting ---

WebSocketClient::WebSocketClient(int socketId, WebSocketUrl wanted) : id(socketId), url(std::move(wanted)) {
    if (std::string problem; !Host_StartWeb(problem)) {
        Fail("connection", problem);
        return;
    }
    stream = std::make_unique<HostWebTransfer>();
    const auto connect = [](void* data) -> int64_t {
        auto& client = *static_cast<WebSocketClient*>(data);
        client.connectResult = client.stream->Connect(client.url.host, client.url.port, client.url.secure);
        client.connectEnded.Set();
        return 0;
    };
    if (const HostResult result = connector.Start("WebSocket", HostPriority::normal, connect, this); !result)
        Fail("connection", result.Text());
}

// What the game has sent last still goes out, as far as the connection takes it at once.
WebSocketClient::~WebSocketClient() {
    if (connector.Started()) stream->Cancel();
    connector.Join();
    if (state != OPEN || closed) return;
    while (!queue.empty())
        WriteFirstQueued();
    Write(WEBSOCKET_CLOSE, NORMAL_CLOSURE);
}

WebSocketClient::State WebSocketClient::Status() {
    if (connector.Finished()) RequestUpgrade();
    if (state == CONNECTING && !connector.Started()) AwaitUpgrade();
    return state;
}

WebSocketClient::State WebSocketClient::WaitForConnection(int milliseconds) {
    if (Status() == CONNECTING) connectEnded.Wait(milliseconds * int64_t(1000));
    return Status();
}

void WebSocketClient::RequestUpgrade() {
    connector.Join();
    if (!connectResult) return Fail("connection", connectResult.text);
    unsent.Append(BytesOfText(WebSocket_WriteRequest(url, key)));
}

void WebSocketClient::AwaitUpgrade() {
    unsent.SendTo(*stream);
    ReadPiece();
    const WebSocketUpgrade upgrade = WebSocket_ReadAnswer(TextOfBytes(received.Bytes()), key);
    if (upgrade.length > 0) {
        received.Consume(upgrade.length);
        state = OPEN;
        DebugConsole.Output("Socket(%d): WebSocket connection established\n", id);
    } else if (upgrade.refusal || streamHasEnded) {
        Fail("upgrade", upgrade.refusal ? upgrade.refusal : "the server has closed the connection");
    }
}

void WebSocketClient::Fail(const char* step, const std::string& reason) {
    DebugConsole.Output("Socket(%d): WebSocket %s failed\n", id, step);
    DebugConsole.Output("Socket(%d): %s\n", id, reason.c_str());
    state = FAILED;
    stream.reset();
}

// --- sending ---

bool WebSocketClient::Send(ByteSpan message, bool text) {
    if (closed) DebugConsole.Output("Attempted to send packet on closed WebSocket\n");
    if (state != OPEN || closed) return false;
    const WebSocketOpcode opcode = text ? WEBSOCKET_TEXT : WEBSOCKET_BINARY;
    if (queue.empty() && unsent.IsEmpty() && !std::exchange(sentInThisFrame, true)) {
        Write(opcode, message);
        return true;
    }
    if (!queue.empty() && queuedBytes + message.size() > MOST_UNSENT_BYTES) return false;
    queue.push_back({{message.begin(), message.end()}, opcode});
    queuedBytes += message.size() + COST_OF_QUEUING;
    return true;
}

void WebSocketClient::WriteFirstQueued() {
    Write(queue.front().opcode, queue.front().bytes);
    queuedBytes -= queue.front().bytes.size() + COST_OF_QUEUING;
    queue.pop_front();
}

// A connection that is lost shows when it is read.
void WebSocketClient::Write(WebSocketOpcode opcode, ByteSpan payload) {
    WebSocket_WriteFrame(unsent, opcode, payload, true);
    unsent.SendTo(*stream);
}

void WebSocketClient::Update() {
    if (state != OPEN || closed) return;
    unsent.SendTo(*stream);
    sentInThisFrame = unsent.IsEmpty() && !queue.empty();
    if (sentInThisFrame) WriteFirstQueued();
    if (received.Size() <= MOST_PACKET_BYTES + PIECE_SIZE) ReadPiece(); // nobody may be taking the messages
}

// --- receiving ---

void WebSocketClient::ReadPiece() {
    uint8_t piece[PIECE_SIZE];
    const HostMoved got = stream->Receive(piece);
    if (got.WouldBlock()) return;
    streamHasEnded = got.count == 0;
    received.Append({piece, got.count});
}

std::optional<WebSocketFrame> WebSocketClient::Receive() {
    while (state == OPEN && !closed) {
        const std::optional<WebSocketFrame> frame = reader.Next(received);
        if (!frame) {
            if (streamHasEnded) Close({});
            break;
        }
        if (frame->IsMessage()) return frame;
        if (frame->opcode == WEBSOCKET_PING) {
            if (unsent.Size() < MOST_UNSENT_BYTES) Write(WEBSOCKET_PONG, frame->payload);
        } else if (frame->opcode != WEBSOCKET_PONG) {
            Close(frame->CloseAnswer());
        }
    }
    return std::nullopt;
}

void WebSocketClient::Close(ByteSpan reason) {
    DebugConsole.Output("Socket(%d) - Lost connection to %s\n", id, url.host.c_str());
    Write(WEBSOCKET_CLOSE, reason);
    closed = true;
    stream.reset();
}

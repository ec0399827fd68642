#include "network/websocket/client.h"

#include "core/consoles.h"
#include "network/protocol.h"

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

WebSocketClient::~WebSocketClient() {
    if (connector.Started()) stream->Cancel();
    connector.Join();
    if (state == OPEN && !closed) SayGoodbye(NORMAL_CLOSURE);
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
    Read();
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
    if (!unsent.IsEmpty() && unsent.Size() + message.size() > MOST_UNSENT_BYTES) return false;
    Write(text ? WEBSOCKET_TEXT : WEBSOCKET_BINARY, message);
    return true;
}

// A connection that is lost shows when it is read.
void WebSocketClient::Write(WebSocketOpcode opcode, ByteSpan payload) {
    WebSocket_WriteFrame(unsent, opcode, payload, true);
    unsent.SendTo(*stream);
}

void WebSocketClient::Update(bool mayRead) {
    if (state != OPEN || closed) return;
    unsent.SendTo(*stream);
    if (mayRead) Read();
}

// --- receiving ---

void WebSocketClient::Read() { streamHasEnded = streamHasEnded || received.ReceiveFrom(*stream); }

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
    SayGoodbye(reason);
    closed = true;
    stream.reset();
}

void WebSocketClient::SayGoodbye(ByteSpan reason) {
    if (!std::exchange(saidGoodbye, true)) Write(WEBSOCKET_CLOSE, reason);
}

bool WebSocketClient::Leave() {
    if (state != OPEN || closed) return true;
    SayGoodbye(NORMAL_CLOSURE);
    Update();
    while (Receive()) {
    }
    return closed;
}

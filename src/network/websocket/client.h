// The client's end of a WebSocket, plain or secure. A thread of its own makes the connection, which may take
// seconds; everything after that happens on the caller's thread and never waits.
#pragma once

#include <memory>

#include "host/net/web.h"
#include "host/os/threads.h"
#include "network/websocket/frames.h"
#include "network/websocket/upgrade.h"

class WebSocketClient {
  public:
    enum State { CONNECTING, OPEN, FAILED };

    WebSocketClient(int socketId, WebSocketUrl url); // starts connecting
    ~WebSocketClient();

    State Status(); // also takes the next steps towards it
    State WaitForConnection(int milliseconds);

    bool Send(ByteSpan message, bool text);
    void Update(bool mayRead = true);        // once a frame: sends what was left over, and reads
    std::optional<WebSocketFrame> Receive(); // the next whole message, valid until the next call
    bool IsClosed() const { return closed; } // by the server, or lost

    // Says goodbye after what was sent before. True when the server has answered, or was never there.
    bool Leave();

  private:
    void RequestUpgrade();
    void AwaitUpgrade();
    void Fail(const char* step, const std::string& reason);
    void Read();
    void Write(WebSocketOpcode opcode, ByteSpan payload);
    void SayGoodbye(ByteSpan reason);
    void Close(ByteSpan reason);

    const int id;
    const WebSocketUrl url;
    const std::string key = WebSocket_NewKey();
    State state = CONNECTING;
    bool closed = false;
    bool saidGoodbye = false;

    std::unique_ptr<HostWebTransfer> stream;
    HostThread connector; // has the stream and the result to itself until it is joined
    HostWebResult connectResult;
    HostSignal connectEnded;

    ByteQueue unsent;
    ByteQueue received;
    bool streamHasEnded = false;
    WebSocketReader reader;
};

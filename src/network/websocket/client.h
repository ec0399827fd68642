// The client's end of a WebSocket, plain or secure. A thread of its own makes the connection, which may take
// seconds; everything after that happens on the caller's thread and never waits. The pace is one queued
// message out and one piece of 4,096 bytes in for each Update.
#pragma once

#include <deque>
#include <memory>
#include <vector>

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
    void Update();                           // once a frame
    std::optional<WebSocketFrame> Receive(); // the next whole message, valid until the next call
    bool IsClosed() const { return closed; } // by the server, or lost

  private:
    struct Message {
        std::vector<uint8_t> bytes;
        WebSocketOpcode opcode;
    };

    void RequestUpgrade();
    void AwaitUpgrade();
    void Fail(const char* step, const std::string& reason);
    void ReadPiece();
    void WriteFirstQueued();
    void Write(WebSocketOpcode opcode, ByteSpan payload);
    void Close(ByteSpan reason);

    const int id;
    const WebSocketUrl url;
    const std::string key = WebSocket_NewKey();
    State state = CONNECTING;
    bool closed = false;

    std::unique_ptr<HostWebTransfer> stream;
    HostThread connector; // has the stream and the result to itself until it is joined
    HostWebResult connectResult;
    HostSignal connectEnded;

    std::deque<Message> queue;
    size_t queuedBytes = 0;
    bool sentInThisFrame = false;
    ByteQueue unsent;

    ByteQueue received;
    bool streamHasEnded = false;
    WebSocketReader reader;
};

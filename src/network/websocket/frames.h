// WebSocket frames as RFC 6455 has them, for the server and the client alike: messages are written as one
// frame each, and read from however many they were cut into.
#pragma once

#include <optional>

#include "network/byte_queue.h"

enum WebSocketOpcode : int {
    WEBSOCKET_CONTINUATION = 0,
    WEBSOCKET_TEXT = 1,
    WEBSOCKET_BINARY = 2,
    WEBSOCKET_CLOSE = 8,
    WEBSOCKET_PING = 9,
    WEBSOCKET_PONG = 10,
    WEBSOCKET_TOO_LONG = -1, // on no wire: the reader's word for a length that it will not wait for
};

inline constexpr uint8_t NORMAL_CLOSURE[] = {1000 >> 8, 1000 & 0xFF}; // the payload of an ordinary goodbye

struct WebSocketFrame {
    WebSocketOpcode opcode;
    ByteSpan payload; // valid until the reader or its input is used again

    bool IsMessage() const { return opcode == WEBSOCKET_TEXT || opcode == WEBSOCKET_BINARY; }
    // Of a close frame: the reason that it gives, and the payload of the close frame that answers it.
    std::optional<int> CloseCode() const;
    ByteSpan CloseAnswer() const { return payload.first(CloseCode() ? 2 : 0); }
};

class WebSocketReader {
  public:
    // Takes the next whole message or control frame from the input; nothing while more must come. A frame
    // with an unknown opcode, or one that is too long, is told of and stays there.
    std::optional<WebSocketFrame> Next(ByteQueue& input);

  private:
    ByteQueue fragments;
    WebSocketOpcode messageOpcode = WEBSOCKET_BINARY;
};

// Clients must mask their frames, servers must not.
void WebSocket_WriteFrame(ByteQueue& output, WebSocketOpcode opcode, ByteSpan payload, bool masked);

// How a WebSocket begins: the URL, the client's HTTP request, and the server's answer that switches the
// connection to frames. Texts only; whoever has the connection sends and receives them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "network/byte_queue.h"

struct WebSocketUrl {
    bool secure = false;
    std::string host;
    int32_t port = 0;
    std::string path; // with the query
};
// "ws://host:port/path", of which only the host must be there. Nothing for an invalid one.
std::optional<WebSocketUrl> WebSocketUrl_Parse(std::string_view text, bool secureByDefault);

// What was found in the bytes that have come so far. Without length and refusal, more must come.
struct WebSocketUpgrade {
    size_t length = 0; // up to the first frame
    const char* refusal = nullptr;
    std::string answer; // of the server
};

// --- the server ---

inline constexpr char NOT_A_REQUEST[] = "first packet isn't a HTTP request"; // one of the refusals
WebSocketUpgrade WebSocket_ReadRequest(std::string_view received);
std::string WebSocket_ShowRequest(ByteSpan received); // for the log

// --- the client ---

std::string WebSocket_NewKey();
std::string WebSocket_WriteRequest(const WebSocketUrl& url, const std::string& key);
WebSocketUpgrade WebSocket_ReadAnswer(std::string_view received, const std::string& key);

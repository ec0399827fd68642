#include "network/websocket/upgrade.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <random>
#include <vector>

#include "core/hashes.h"
#include "core/text/text_encodings.h"
#include "network/protocol.h"

namespace {

constexpr size_t LONGEST_HEAD = 32'768; // browsers send their cookies along
constexpr size_t MOST_SHOWN = 512;
constexpr size_t NONE = std::string_view::npos;

std::string AcceptValueOf(std::string_view key) {
    const std::string text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    SHA1Context context;
    SHA1_Init(context);
    SHA1_Update(context, text.data(), text.size());
    SHA1_Final(context);
    std::vector<uint8_t> digest;
    for (const uint32_t word : context.hash)
        for (int shift = 24; shift >= 0; shift -= 8)
            digest.push_back(uint8_t(word >> shift));
    return Base64_Text(TextOfBytes(digest));
}

std::string HexOf(uint8_t byte, const char* format) {
    char text[8];
    std::snprintf(text, sizeof text, format, byte);
    return text;
}

// The lines of a request or an answer, up to the blank one.
struct Head {
    struct Field {
        std::string_view name, value; // the value with the blanks around it
    };
    std::vector<Field> fields;
    size_t length = 0; // 0 while the blank line has not come
};

Head ReadHead(std::string_view text) {
    Head head;
    text = text.substr(0, LONGEST_HEAD);
    for (size_t start = 0, end; (end = text.find_first_of("\r\n", start)) != NONE;) {
        if (text.substr(end) == "\r") break; // its "\n" may still come
        const std::string_view line = text.substr(start, end - start);
        start = end + (text.substr(end).starts_with("\r\n") ? 2 : 1);
        if (line.empty()) {
            head.length = start;
            break;
        }
        if (const size_t colon = line.find(':'); colon != NONE)
            head.fields.push_back({line.substr(0, colon), line.substr(colon + 1)});
    }
    return head;
}

WebSocketUpgrade Refusal(const char* reason) { return {.refusal = reason}; }

WebSocketUpgrade WaitForRest(std::string_view received) {
    return Refusal(received.size() >= LONGEST_HEAD ? "the headers are too long" : nullptr);
}

std::string_view Trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t");
    return first == NONE ? "" : text.substr(first, text.find_last_not_of(" \t") + 1 - first);
}

// The names of fields and the words in them count without regard to case.
bool IsNamed(const Head::Field& field, const char* name) {
    return UTF8_CompareNoCase(std::string(field.name).c_str(), name) == 0;
}
bool HasWord(std::string_view value, std::string_view word) {
    const auto isSame = [](unsigned char some, unsigned char other) { return std::tolower(some) == other; };
    return std::search(value.begin(), value.end(), word.begin(), word.end(), isSame) != value.end();
}

} // namespace

std::optional<WebSocketUrl> WebSocketUrl_Parse(std::string_view text, bool secureByDefault) {
    WebSocketUrl url{.secure = secureByDefault};
    if (const size_t end = text.find("://"); end != NONE) {
        const std::string_view scheme = text.substr(0, end);
        if (scheme != "ws" && scheme != "wss") return std::nullopt;
        url.secure = scheme == "wss";
        text.remove_prefix(std::min(text.find_first_not_of('/', end + 1), text.size()));
    }
    url.host = text.substr(0, text.find_first_of(":/"));
    if (url.host.empty()) return std::nullopt;
    text.remove_prefix(url.host.size());

    uint16_t port = url.secure ? 443 : 80;
    if (text.starts_with(':')) {
        const auto [end, error] = std::from_chars(text.data() + 1, text.data() + text.size(), port);
        if (error != std::errc()) return std::nullopt;
        text.remove_prefix(end - text.data());
    }
    url.port = port;
    url.path = text.empty() ? "/" : text;
    if (!url.path.starts_with('/')) return std::nullopt;
    return url;
}

// --- the server ---

WebSocketUpgrade WebSocket_ReadRequest(std::string_view received) {
    if (!Bytes_BeginAlike(BytesOfText(received), BytesOfText("GET"))) return Refusal(NOT_A_REQUEST);
    const Head head = ReadHead(received);
    if (head.length == 0) return WaitForRest(received);

    std::optional<std::string_view> key;
    std::string upgrade, connection; // each may come in several lines
    for (const Head::Field& field : head.fields) {
        if (IsNamed(field, "Upgrade")) (upgrade += ',') += field.value;
        if (IsNamed(field, "Connection")) (connection += ',') += field.value;
        if (IsNamed(field, "Sec-WebSocket-Key")) key = Trimmed(field.value);
    }
    if (!key) return Refusal("'Sec-WebSocket-Key' was not sent");
    if (connection.empty()) return Refusal("'Connection' was not sent");
    if (!HasWord(connection, "upgrade")) return Refusal("'Connection' does not contain 'Upgrade'");
    if (upgrade.empty()) return Refusal("'Upgrade' was not sent");
    if (!HasWord(upgrade, "websocket")) return Refusal("'Upgrade' is not 'websocket'");
    return {.length = head.length,
            .answer = "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                      "Sec-WebSocket-Accept: " +
                      AcceptValueOf(*key) + "\r\n\r\n"};
}

std::string WebSocket_ShowRequest(ByteSpan received) {
    std::string text;
    for (const uint8_t byte : received.first(std::min(received.size(), MOST_SHOWN)))
        text += HexOf(byte, byte > 31 ? " %c" : " %02x");
    return text;
}

// --- the client ---

std::string WebSocket_NewKey() {
    std::random_device random;
    return Base64_Text(TextOfBytes(BytesOfWords(random(), random(), random(), random())));
}

std::string WebSocket_WriteRequest(const WebSocketUrl& url, const std::string& key) {
    std::string path; // escaped, so that it stays one word of one line
    for (const uint8_t byte : url.path)
        path += HexOf(byte, byte > ' ' && byte < 0x7F ? "%c" : "%%%02X");
    const bool usualPort = url.port == (url.secure ? 443 : 80);
    return "GET " + path + " HTTP/1.1\r\nHost: " + url.host +
           (usualPort ? "" : ":" + std::to_string(url.port)) +
           "\r\nUser-Agent: Zorvane\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Key: " +
           key + "\r\nSec-WebSocket-Version: 13\r\n\r\n";
}

WebSocketUpgrade WebSocket_ReadAnswer(std::string_view received, const std::string& key) {
    if (!Bytes_BeginAlike(BytesOfText(received), BytesOfText("HTTP/1.1 101")))
        return Refusal("the server does not switch protocols");
    const Head head = ReadHead(received);
    if (head.length == 0) return WaitForRest(received);
    const std::string expected = AcceptValueOf(key);
    for (const Head::Field& field : head.fields)
        if (IsNamed(field, "Sec-WebSocket-Accept") && Trimmed(field.value) == expected)
            return {.length = head.length};
    return Refusal("'Sec-WebSocket-Accept' does not fit the key");
}

#include <future>

#include "network/network_test.h"
#include "network/sockets/socket_table.h"
#include "network/web_server.h"
#include "network/websocket/upgrade.h"
#include "support/fake_clock.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using Connection = WebServer::Connection;

constexpr int TEXT = 0x81, BINARY = 0x82, CLOSE = 0x88, PING = 0x89, PONG = 0x8A;

// The example of RFC 6455.
const std::string REQUEST =
    "GET /chat HTTP/1.1\r\nHost: server.example.com\r\nUpgrade: websocket\r\n"
    "Connection: keep-alive, Upgrade\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";
const std::string ANSWER = "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                           "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n";

std::string RequestWith(const std::string& old, const std::string& replacement) {
    return std::string(REQUEST).replace(REQUEST.find(old), old.size(), replacement);
}

// --- the server ---

class WebSocketServer : public NetworkTest {
  protected:
    Peer Join() {
        Peer peer(this, port);
        peer.Send(REQUEST);
        EXPECT_EQ(peer.Read(ANSWER.size()), ANSWER);
        client = AwaitOne().Number("socket");
        return peer;
    }

    const int server = Ask("network_create_server_raw", {WEB, 0, 1});
    const int port = PortOf(server);
    int client = -1;
};

TEST_F(WebSocketServer, MessagesAreWholeWhereverTheStreamIsCut) {
    const std::string stream = REQUEST + Frame(0x01, "one ") + Frame(PING, "there?") + Frame(0x00, "two ") +
                               Frame(PONG, "") + Frame(0x80, "three") +
                               Frame(BINARY, Packet("a") + Packet(Pattern(130)));
    const std::string answers = ANSWER + Frame(PONG, "there?", false);
    for (size_t cut = 1; cut < stream.size(); ++cut) {
        Peer peer(this, port);
        peer.Send(stream.substr(0, cut));
        Settle();
        peer.Send(stream.substr(cut));
        ASSERT_EQ(peer.Read(answers.size()), answers) << cut;
        peer.socket.Close();
        const NetworkEvents came = Await(5);
        ASSERT_THAT(DataOf(came), ElementsAre("", "one two three", "a", Pattern(130), "")) << cut;
        EXPECT_EQ(came[1]["message_type"] + came[2]["message_type"], "21");
    }
}

TEST_F(WebSocketServer, EveryFormOfLengthGoesBothWays) {
    Peer peer = Join();
    for (const int size : {1, 125, 126, 65'535, 65'536, 3'000'000}) {
        const std::string payload = Pattern(size), text = Frame(TEXT, payload, false);
        peer.Send(Frame(BINARY, payload));
        EXPECT_TRUE(AwaitOne().data == payload) << size;
        EXPECT_EQ(Ask("network_send_raw", {client, BufferOf(payload), size, 2}), size);
        EXPECT_TRUE(peer.Read(text.size()) == text) << size;
    }
    EXPECT_EQ(Ask("network_send_packet", {client, BufferOf("abc"), 3}), 3);
    EXPECT_EQ(peer.Read(17), Frame(BINARY, Packet("abc"), false));
}

TEST_F(WebSocketServer, SoundRequestsAreAcceptedHoweverTheyAreWritten) {
    const std::string key = "dGhlIHNhbXBsZSBub25jZQ==";
    for (const std::string& fields :
         {"upgrade: websocket\r\nconnection: upgrade\r\nsec-websocket-key: " + key,
          "UPGRADE:WebSocket\r\nConnection:keep-alive,UPGRADE\r\nSec-Websocket-Key:" + key + "  ",
          "Connection: keep-alive\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Key: " +
              key}) {
        Peer peer(this, port);
        peer.Send("GET / HTTP/1.1\r\n" + fields + "\r\n\r\n");
        EXPECT_EQ(peer.Read(ANSWER.size()), ANSWER) << fields;
        peer.socket.Close();
        Await(2);
    }
}

TEST_F(WebSocketServer, StrangeRequestsAreRefusedWithoutAnEvent) {
    const std::pair<std::string, const char*> cases[] = {
        {"P\1", "(first packet isn't a HTTP request).\nRequest data: P 01\n"},
        {RequestWith("websocket", "h2c"), "('Upgrade' is not 'websocket')"},
        {RequestWith(", Upgrade", ""), "('Connection' does not contain 'Upgrade')"},
        {RequestWith("Sec-", "X-"), "('Sec-WebSocket-Key' was not sent)"},
        {RequestWith("Connection", "X-Connection"), "('Connection' was not sent)"},
        {RequestWith("Upgrade:", "X-Upgrade:"), "('Upgrade' was not sent)"},
        {"GET /" + std::string(40'000, 'a'), "(the headers are too long)"},
    };
    for (const auto& [request, line] : cases) {
        Peer peer(this, port);
        peer.Send(request);
        EXPECT_EQ(peer.ReadToEnd(), "");
        EXPECT_THAT(TakeLog(), HasSubstr("Socket(1): WS handshake failed "s + line));
    }
    HostFakeClock clock;
    Peer silent(this, port);
    RunUntil([&] { return Socket_Get(1) != nullptr; });
    clock.Advance(51'000'000);
    EXPECT_EQ(silent.ReadToEnd(), "");
    EXPECT_THAT(events, IsEmpty());
}

TEST_F(WebSocketServer, ConnectionsEnd) {
    Peer peer = Join();
    peer.Send(Frame(0x83, "?"));
    RunUntil(
        [&] { return TakeLog().ends_with("Unknown WebSocket opcode 3 (header is 0x83, length is 7)\n"); });
    peer.Send(Frame(CLOSE, "\x03\xE9"
                           "bye") +
              Frame(TEXT, "too late"));
    EXPECT_EQ(peer.Read(4), Frame(CLOSE, "\x03\xE9", false));
    EXPECT_EQ(AwaitOne()["type"], "2"); // though the peer waits for the server to hang up
    EXPECT_EQ(TakeLog(),
              "Socket(1): Connection closed, error code 1001.\nClient(1) Disconnected: 127.0.0.1\n");
    EXPECT_EQ(peer.ReadToEnd(), "");

    peer = Join();
    Call("network_destroy", {client});
    EXPECT_EQ(peer.ReadToEnd(), Frame(CLOSE, "\x03\xE8", false));

    for (const std::string& length : {std::string(8, '\xFF'), "\0\0\0\1\0\0\0\0"s}) {
        peer = Join();
        peer.Send("\x82\x7F" + length);
        EXPECT_EQ(AwaitOne()["type"], "2");
    }
}

// --- the client ---

TEST(WebSocketUrl, IsTakenApart) {
    const std::pair<const char*, const char*> cases[] = {
        {"ws://host", "0 host 80 /"},   {"wss:///host:8443/a?b=c", "1 host 8443 /a?b=c"},
        {"host/a", "1 host 443 /a"},    {"h:0", "1 h 0 /"},
        {"http://host", "invalid"},     {"WS://host", "invalid"},
        {"ws://host:99999", "invalid"}, {"ws://host:", "invalid"},
        {"ws://host:80x", "invalid"},   {"ws://", "invalid"},
    };
    for (const auto& [text, parts] : cases) {
        const std::optional<WebSocketUrl> url = WebSocketUrl_Parse(text, true);
        EXPECT_EQ(url ? std::to_string(url->secure) + " " + url->host + " " + std::to_string(url->port) +
                            " " + url->path
                      : "invalid",
                  parts);
    }
}

void Upgrade(Connection& connection, const std::string& firstFrames = "") {
    connection.Write(WebSocket_ReadRequest(connection.ReadRequest()).answer + firstFrames);
}

// A short frame of a client, as it would be without the mask that it must have.
std::string ReadFrame(Connection& connection) {
    const std::string header = connection.Read(6);
    if (header.size() < 6 || !(header[1] & 0x80)) return "no masked frame";
    std::string payload = connection.Read(header[1] & 0x7F);
    for (size_t index = 0; index < payload.size(); ++index)
        payload[index] ^= header[2 + index % 4];
    return Frame(uint8_t(header[0]), payload, false);
}

class WebSocketClients : public NetworkTest {
  protected:
    int Connect(int type, const std::string& url, int port = 0) {
        socket = Ask("network_create_socket", {type});
        return Ask("network_connect_raw", {socket, url.c_str(), port});
    }
    int socket = -1;
};

TEST_F(WebSocketClients, TalkPlainAndSecure) {
    for (const bool secure : {false, true}) {
        std::promise<std::string> heard;
        const WebServer server(
            [&](Connection& connection) {
                Upgrade(connection,
                        Frame(0x01, "wel", false) + Frame(PING, "?", false) + Frame(0x80, "come", false));
                std::string frames = ReadFrame(connection);
                frames += ReadFrame(connection);
                connection.Write(Frame(BINARY, Packet("a") + Packet(Pattern(20'000)), false) +
                                 Frame(CLOSE, "\x03\xE8", false));
                heard.set_value(frames + ReadFrame(connection));
            },
            secure ? "IP:127.0.0.1" : nullptr);
        server.Trust();
        ASSERT_EQ(Connect(secure ? WEB_SECURE : WEB, "ws://127.0.0.1/", server.Port()), 0);
        const NetworkEvent welcome = AwaitOne();
        EXPECT_EQ(welcome.data + welcome["message_type"], "welcome2");
        const int buffer = BufferOf("hi");
        EXPECT_EQ(Ask("network_send_packet", {socket, buffer, 2}), 2);
        EXPECT_THAT(DataOf(Await(2)), ElementsAre("a", Pattern(20'000)));
        RunUntil([&] { return TakeLog().ends_with("Lost connection to 127.0.0.1\n"); });
        EXPECT_EQ(heard.get_future().get(), Frame(PONG, "?", false) + Frame(BINARY, Packet("hi"), false) +
                                                Frame(CLOSE, "\x03\xE8", false));
        EXPECT_EQ(Ask("network_send_packet", {socket, buffer, 2}), -1);
        EXPECT_THAT(events, IsEmpty());
    }
}

TEST_F(WebSocketClients, FailWithAServerThatProvesNothing) {
    const auto upgrade = [](Connection& connection) { Upgrade(connection); };
    const WebServer unknown(upgrade, "IP:127.0.0.1"), impostor(upgrade, "DNS:another.example");
    impostor.Trust();
    EXPECT_EQ(Connect(WEB, unknown.Url("wss")), -1);
    EXPECT_EQ(Connect(WEB, impostor.Url("wss")), -1);
    EXPECT_EQ(Connect(WEB, "http://127.0.0.1"), -1);
    for (const std::string& answer : {ANSWER, HttpAnswer("a page"), ""s}) { // the first is for another key
        const WebServer server([&](Connection& connection) {
            EXPECT_THAT(connection.ReadRequest(), StartsWith("GET /a%0D%0Ab HTTP/1.1\r\n"));
            connection.Write(answer);
        });
        EXPECT_EQ(Connect(WEB, server.Url("ws") + "/a\r\nb"), -1);
    }
    Ask("network_connect_async", {socket, "127.0.0.1", ClosedPort()});
    EXPECT_EQ(AwaitOne().Show({"type", "succeeded"}), "4 0");

    HostFakeClock clock;
    const Peer silent = Bound(HostSocket::TCP);
    Ask("network_connect_async", {socket, "wss://127.0.0.1", silent.Port()});
    Settle();
    clock.Advance(51'000'000);
    EXPECT_EQ(AwaitOne().Show({"type", "succeeded"}), "4 0");
    EXPECT_THAT(TakeLog(), HasSubstr("WebSocket connection timed out"));
}

TEST_F(WebSocketClients, ShakeHandsWithTheGamesOwnServerAndSendAllAtOnce) {
    const int server = Ask("network_create_server", {WEB, 0, 1});
    socket = Ask("network_create_socket", {WEB});
    ASSERT_EQ(Ask("network_connect", {socket, "127.0.0.1", PortOf(server)}), 0);
    EXPECT_EQ(AwaitOne()["type"], "1");
    for (const char* text : {"1", "2", "3", "4"})
        Ask("network_send_packet", {socket, BufferOf(text), 1});
    ASSERT_TRUE(Socket_Get(2)->handle.WaitReadable(60'000));
    RunFrame();
    EXPECT_THAT(DataOf(Await(4)), ElementsAre("1", "2", "3", "4"));
    Call("network_destroy", {socket});
    EXPECT_EQ(AwaitOne()["type"], "2");
}

// Also while the server falls behind, which a secure connection makes hard.
TEST_F(WebSocketClients, SendAndReceiveAsFastAsTheGame) {
    constexpr int FRAMES = 60, MESSAGE_BYTES = 100'000;
    for (const bool secure : {false, true}) {
        std::promise<void> mayRead;
        std::promise<std::string> heard;
        const WebServer server(
            [&](Connection& connection) {
                std::string answers;
                for (int count = 0; count < 20; ++count)
                    answers += Frame(BINARY, Pattern(3000, count), false);
                Upgrade(connection, answers);
                mayRead.get_future().wait();
                heard.set_value(connection.Read(FRAMES * (MESSAGE_BYTES + 14)));
            },
            secure ? "IP:127.0.0.1" : nullptr);
        server.Trust();
        ASSERT_EQ(Connect(secure ? WEB_SECURE : WEB, "ws://127.0.0.1/", server.Port()), 0);
        size_t before = 0, mostInAFrame = 0;
        RunUntil([&] {
            mostInAFrame = std::max(mostInAFrame, events.size() - before);
            return (before = events.size()) == 20;
        });
        EXPECT_GE(mostInAFrame, 5u);
        events.clear();

        const int buffer = BufferOf(std::string(MESSAGE_BYTES, 'x'));
        for (int frame = 0; frame < FRAMES; ++frame) {
            ASSERT_EQ(Ask("network_send_raw", {socket, buffer, MESSAGE_BYTES}), MESSAGE_BYTES);
            RunFrame();
        }
        mayRead.set_value();
        std::future<std::string> whole = heard.get_future();
        RunUntil([&] { return whole.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
        const std::string bytes = whole.get();
        ASSERT_EQ(bytes.size(), size_t(FRAMES * (MESSAGE_BYTES + 14)));
        for (int frame = 0; frame < FRAMES; ++frame)
            ASSERT_EQ(bytes.substr(frame * (MESSAGE_BYTES + 14), 2), "\x82\xFF") << frame;
        Call("network_destroy", {socket});
    }
}

} // namespace

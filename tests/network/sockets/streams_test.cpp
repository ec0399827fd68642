// TCP: servers, clients, the handshake and packets.
#include <filesystem>
#include <future>
#include <random>
#include <semaphore>

#include "data/buffers/buffer_table.h"
#include "network/network_test.h"
#include "network/sockets/network_events.h"
#include "network/sockets/socket_table.h"
#include "network/web_server.h"
#include "support/fake_clock.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr int64_t BEYOND_TIMEOUT = 51'000'000;

long OpenFiles() {
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return std::distance(begin(files), end(files));
}

class Streams : public NetworkTest {
  protected:
    void StartServer(bool raw, int limit = 10) {
        server = Ask(raw ? "network_create_server_raw" : "network_create_server", {TCP, 0, limit});
        port = PortOf(server);
    }
    // A peer that the server has reported; `client` becomes its number.
    Peer Join() {
        Peer peer(this, port);
        if (!Socket_GetServer(server)->IsRaw()) peer.Greet();
        client = AwaitOne().Number("socket");
        return peer;
    }
    static int NewSocket() { return Ask("network_create_socket", {TCP}); }

    int server = -1, port = 0, client = -1;
};

TEST_F(Streams, AGameTalksToItsOwnServer) {
    StartServer(false);
    const int socket = NewSocket();
    ASSERT_EQ(Ask("network_connect", {socket, "localhost", port}), 0);
    const std::string who =
        "0 2 " + std::to_string(port) + " " + std::to_string(PortOf(socket)) + " 127.0.0.1";
    const auto keys = {"type", "id", "socket", "port", "other_port", "ip"};
    EXPECT_EQ(AwaitOne().Show(keys), "1 " + who);

    const int buffer = BufferOf("hello");
    Check({{"network_send_packet", {socket, buffer, 2}, "14"},
           {"network_send_packet", {socket, buffer, 0}, "12"},
           {"network_send_packet", {socket, buffer, 1000}, "17"},
           {"network_send_packet", {socket, buffer, -1}, "-1"},
           {"network_send_packet", {socket, 99, 1}, "-1"},
           {"network_send_packet", {server, buffer, 1}, "-1"},
           {"network_set_timeout", {socket, 10, 10}, "0"}});
    const NetworkEvents received = Await(3);
    EXPECT_THAT(DataOf(received), ElementsAre("he", "", "hello"));
    EXPECT_EQ(received[0].Show({"type", "id", "ip", "port", "message_type"}),
              "3 2 127.0.0.1 " + std::to_string(port) + " none");
    EXPECT_EQ(Buffer_Get(received[0].Number("buffer")), nullptr);

    EXPECT_EQ(Ask("network_send_raw", {2, buffer, 5}), 5);
    const NetworkEvent answer = AwaitOne();
    EXPECT_EQ(answer["id"] + answer.data, "1hello");

    Call("network_destroy", {socket});
    EXPECT_EQ(AwaitOne().Show(keys), "2 " + who);
    EXPECT_EQ(Socket_Get(2), nullptr);
}

TEST_F(Streams, ConnectsThatDoNotWaitEndInAnEvent) {
    StartServer(false);
    const int socket = NewSocket();
    EXPECT_EQ(Ask("network_connect", {socket, "127.0.0.1", ClosedPort()}), -1);
    EXPECT_THAT(TakeLog(), HasSubstr("Socket error connecting\nSocket ConnectWrap failed error:-1\n"));
    EXPECT_EQ(Ask("network_connect_raw_async", {socket, "127.0.0.1", ClosedPort()}), socket);
    EXPECT_EQ(AwaitOne().Show({"type", "id", "socket", "succeeded"}), "4 1 1 0");

    Call("network_set_config", {1, true});
    EXPECT_EQ(Ask("network_connect", {socket, "127.0.0.1", port}),
              0); // a socket that has failed can try again
    EXPECT_EQ(Ask("network_send_packet", {socket, BufferOf("early"), 5}), -1)
        << "the server would throw it out";
    EXPECT_EQ(AwaitOne()["type"], "1");
    EXPECT_EQ(AwaitOne().Show({"type", "succeeded", "ip", "port"}), "4 1 127.0.0.1 " + std::to_string(port));

    // The loss of its server is no event for a client, and sending to it raises no signal.
    Call("network_destroy", {server});
    EXPECT_EQ(Socket_Get(2), nullptr);
    const int buffer = BufferOf("anybody?");
    RunUntil([&] { return Ask("network_send_packet", {socket, buffer, 8}) < 0; });
    EXPECT_EQ(Ask("network_send_packet", {socket, buffer, 8}), -1);
    EXPECT_THAT(events, IsEmpty());
}

TEST_F(Streams, WhoConnectsAgainLeavesTheOldServer) {
    constexpr int SIZE = 6'000'000;
    for (const bool async : {false, true}) {
        StartServer(true);
        Peer match = Bound(HostSocket::TCP);
        const int socket = NewSocket();
        ASSERT_EQ(Ask("network_connect_raw", {socket, "127.0.0.1", port}), 0);
        client = AwaitOne().Number("socket");

        // Its last words still arrive there, and what has come from there is not taken for the new server's.
        ASSERT_EQ(Ask("network_send_raw", {socket, BufferOf(Pattern(SIZE)), SIZE}), SIZE);
        Ask("network_send_raw", {client, BufferOf("from the lobby"), 14});
        Network_Update();
        if (async) {
            Ask("network_connect_async", {socket, "127.0.0.1", port}); // changes its mind at once
            Ask("network_connect_raw_async", {socket, "127.0.0.1", match.Port()});
        } else {
            ASSERT_EQ(Ask("network_connect_raw", {socket, "127.0.0.1", match.Port()}), 0);
        }
        Peer there = match.Accept();
        there.Send("from the match");
        std::string lastWords, heard;
        RunUntil([&] {
            for (const NetworkEvent& event : std::exchange(events, {})) {
                if (event["id"] == std::to_string(socket)) heard += event["succeeded"] + event.data + "|";
                if (event["id"] == std::to_string(client)) lastWords += event.data;
            }
            return lastWords.size() == SIZE && heard.ends_with("match|");
        });
        EXPECT_TRUE(lastWords == Pattern(SIZE));
        EXPECT_EQ(heard, async ? "1|nonefrom the match|" : "nonefrom the match|");

        match.socket.Close();
        EXPECT_EQ(Ask("network_connect_raw", {socket, "127.0.0.1", ClosedPort()}), -1);
        EXPECT_EQ(there.ReadToEnd(), "");
        Call("network_destroy", {server});
        events.clear();
    }
}

TEST_F(Streams, AChosenPortIsKeptByWhoeverConnectsAgain) {
    Peer lobby = Bound(HostSocket::TCP), match = Bound(HostSocket::TCP);
    const int chosen = Bound(HostSocket::TCP).Port();
    int socket = Ask("network_create_socket_ext", {TCP, chosen});
    const auto join = [&](const Peer& server) {
        EXPECT_EQ(Ask("network_connect_raw", {socket, "127.0.0.1", server.Port()}), 0);
        return PortOf(socket);
    };
    const auto sayMuch = [&] {
        EXPECT_GT(Ask("network_send_raw", {socket, BufferOf(Pattern(6'000'000)), 6'000'000}), 0);
    };
    EXPECT_EQ(join(lobby), chosen);
    EXPECT_EQ(join(lobby), chosen);
    sayMuch();
    EXPECT_EQ(join(match), chosen) << "while the last words are on their way to the lobby";
    sayMuch();
    Call("network_destroy", {socket});
    socket = Ask("network_create_socket_ext", {TCP, chosen});
    EXPECT_NE(join(match), chosen) << "there can be but one connection between two ports";
    EXPECT_THAT(TakeLog(), HasSubstr("port " + std::to_string(chosen) + " is still in use"));
}

// Else the next one would hear what was meant for it.
TEST_F(Streams, ANumberRestsUntilNoEventTellsOfItsOwner) {
    const int socket = NewSocket();
    Network_PostConnectResult(*Socket_Get(socket), false);
    Call("network_destroy", {socket});
    const int next = NewSocket();
    EXPECT_NE(next, socket);
    EXPECT_EQ(AwaitOne().Number("id"), socket);
    EXPECT_EQ(NewSocket(), socket);

    for (int count = 2; count < SOCKET_SLOTS; ++count)
        EXPECT_GE(NewSocket(), 0);
    Network_PostConnectResult(*Socket_Get(socket), false);
    Call("network_destroy", {socket});
    EXPECT_EQ(NewSocket(), socket) << "no other is free";
    AwaitOne();
}

TEST_F(Streams, AClientGivesUpOnAStrangeServer) {
    const std::string greeting(GREETING);
    const std::pair<std::string, const char*> cases[] = {
        {"HTTP/1.1 400 Bad Request", "Handshake step 1 failed (format mismatch).\n"},
        {greeting + "twelve bytes", "Handshake step 2 failed (format mismatch).\n"},
        {greeting.substr(0, 9), "Handshake step 1 timed out"},
        {greeting, "Handshake step 2 timed out"},
    };
    HostFakeClock clock;
    Peer listener = Bound(HostSocket::TCP);
    for (const auto& [said, line] : cases) {
        Ask("network_connect_async", {NewSocket(), "127.0.0.1", listener.Port()});
        Peer peer = listener.Accept();
        peer.Send(said);
        if (said.starts_with(greeting)) peer.Read(16);
        Settle();
        clock.Advance(BEYOND_TIMEOUT);
        EXPECT_EQ(AwaitOne().Show({"type", "succeeded"}), "4 0");
        EXPECT_THAT(TakeLog(), HasSubstr(line));
    }
    clock.AdvanceAtEveryRead(1000);
    Call("network_set_config", {0, 20});
    EXPECT_EQ(Ask("network_connect", {NewSocket(), "127.0.0.1", listener.Port()}), -1);
}

TEST_F(Streams, PacketsAreWholeWhereverTheStreamIsCut) {
    HostFakeClock clock;
    for (const bool raw : {false, true}) {
        StartServer(raw);
        const std::string stream =
            (raw ? "" : Text(HANDSHAKE_REPLY)) + Packet("one") + Packet("") + Packet(Packet("inner"));
        for (size_t cut = 1; cut < stream.size(); ++cut) {
            Peer peer(this, port);
            if (!raw) peer.Read(GREETING.size());
            peer.Send(stream.substr(0, cut));
            Settle();
            peer.Send(stream.substr(cut));
            if (!raw) peer.Read(HANDSHAKE_ANSWER.size());
            peer.socket.Close();
            EXPECT_THAT(DataOf(Await(5)), ElementsAre("", "one", "", Packet("inner"), "")) << cut;
        }
    }
}

TEST_F(Streams, RawBytesAreNotHeldBack) {
    HostFakeClock clock;
    StartServer(true);
    Peer peer = Join();
    const std::string debuggerHeader = Text(BytesOfWords(0xBE11C0DE, 44, 0));
    for (const std::string& bytes : {"x"s, "\xDE\xC0\xAD\xDE!"s, Pattern(3000), debuggerHeader}) {
        peer.Send(bytes);
        EXPECT_EQ(AwaitOne().data, bytes);
    }
    peer.Send("\xDE\xC0\xAD"); // may be the beginning of a packet, but then the rest comes soon
    Settle();
    EXPECT_THAT(events, IsEmpty());
    clock.Advance(300'000);
    EXPECT_EQ(AwaitOne().data, "\xDE\xC0\xAD");
    for (const char* piece : {"\xDE\xC0\xAD\xDE", "\x0C"}) {
        peer.Send(piece);
        Settle();
    }
    peer.Send(Packet("whole").substr(5) + "raw rest");
    EXPECT_THAT(DataOf(Await(2)), ElementsAre("whole", "raw rest"));
}

TEST_F(Streams, AFullServerRefusesUntilSomebodyLeaves) {
    StartServer(false, 1);
    Peer first = Join();
    EXPECT_EQ(Peer(this, port).ReadToEnd(), "ZV:BYE");
    EXPECT_EQ(Ask("network_connect", {NewSocket(), "127.0.0.1", port}), -1);
    Call("network_destroy", {client});
    EXPECT_EQ(first.ReadToEnd(), "");

    while (Socket_HasFreeSlot())
        NewSocket();
    Check({{"network_create_socket", {TCP}, "error: Cannot allocate any more sockets"},
           {"network_create_server", {TCP, 0, 1}, "error: Cannot allocate anymore sockets"}});
    EXPECT_EQ(Peer(this, port).ReadToEnd(), "ZV:BYE");
    Call("network_destroy", {1023});
    Join();
    EXPECT_EQ(client, 1023);
}

TEST_F(Streams, ClientsThatMisbehaveLoseTheirPlace) {
    HostFakeClock clock;
    StartServer(false, 1);
    Peer stranger(this, port);
    stranger.Send("GET / HTTP/1.1\r\n\r\n");
    stranger.ReadToEnd();
    EXPECT_THAT(TakeLog(), HasSubstr("ERROR: login failed\n"));

    Peer silent(this, port);
    silent.Read(18);
    silent.Send(Text(HANDSHAKE_REPLY).substr(0, 8));
    clock.Advance(BEYOND_TIMEOUT);
    EXPECT_EQ(silent.ReadToEnd(), "");
    EXPECT_THAT(events, IsEmpty());

    for (const uint32_t length : {uint32_t(-12), uint32_t(INT32_MAX)}) {
        Peer giant = Join();
        clock.Advance(BEYOND_TIMEOUT); // no limit for those who are in
        giant.Send(Packet("fine") + Text(BytesOfWords(0xDEADC0DE, 12, length)));
        EXPECT_EQ(AwaitOne().data, "fine");
        EXPECT_EQ(AwaitOne()["type"], "2");
    }
}

TEST_F(Streams, AFloodIsSpreadOverFramesAndLeavesRoomForOthers) {
    constexpr size_t FLOOD = 40'000;
    StartServer(true);
    Peer flooder = Join(), other = Join();
    std::string flood;
    for (size_t count = 0; count < FLOOD; ++count)
        flood += Packet("");
    ByteQueue unsent;
    unsent.Append(BytesOfText(flood));
    unsent.SendTo(flooder.socket);
    other.Send(Packet("me too"));
    ASSERT_TRUE(Socket_Get(client)->handle.WaitReadable(60'000));
    RunFrame();
    EXPECT_EQ(events.back().data, "me too");
    size_t total = 0;
    RunUntil([&] {
        EXPECT_LE(events.size(), 10'300u);
        if (unsent.SendTo(flooder.socket) && unsent.IsEmpty()) flooder.socket.Close();
        const bool left = !events.empty() && events.back()["type"] == "2";
        total += std::exchange(events, {}).size();
        return left;
    });
    EXPECT_EQ(total, FLOOD + 2);
}

TEST_F(Streams, APeerThatDoesNotReadGetsWholePacketsOrNone) {
    StartServer(true);
    Peer peer = Join();
    const std::string payload = Pattern(700'001);
    const int buffer = BufferOf(payload);
    int taken = 0, answer;
    while ((answer = Ask("network_send_packet", {client, buffer, 700'001})) == 700'013 && taken < 200)
        ++taken;
    EXPECT_EQ(answer, -1);
    Call("network_destroy", {client}); // what was promised still goes out
    for (; taken > 0; --taken)
        ASSERT_TRUE(peer.Read(700'013) == Packet(payload)) << taken;
    EXPECT_EQ(peer.ReadToEnd(), "");
}

// Also while the peer talks on: to close with its words unread would reset the connection.
TEST_F(Streams, WhatIsSentLastArrivesWhenAGameEnds) {
    constexpr int SIZE = 8'000'000;
    const int buffer = BufferOf(std::string(SIZE, 'x'));
    for (const bool endsGame : {false, true}) {
        std::promise<size_t> received;
        std::binary_semaphore mayRead(0);
        const WebServer server([&](WebServer::Connection& connection) {
            mayRead.acquire();
            size_t count = 0;
            for (std::string piece; !(piece = connection.Read(65'536)).empty(); count += piece.size())
                connection.Write("and another thing");
            received.set_value(count);
        });
        const int socket = NewSocket();
        ASSERT_EQ(Ask("network_connect_raw", {socket, "127.0.0.1", server.Port()}), 0);
        ASSERT_EQ(Ask("network_send_raw", {socket, buffer, SIZE}), SIZE);
        Call("network_destroy", {socket});
        mayRead.release();
        if (endsGame) {
            FreeAllSockets();
            Socket_AwaitLeaving(60'000'000);
        }
        std::future<size_t> count = received.get_future();
        RunUntil([&] { return count.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
        EXPECT_EQ(count.get(), size_t(SIZE));
    }
}

TEST_F(Streams, WhoHasSentAllItHasToSayMayStillBeAnswered) {
    StartServer(true, 1);
    Peer peer = Join();
    peer.Send(Packet("a long") + Packet("question"));
    peer.socket.EndSending();
    EXPECT_THAT(DataOf(Await(2)), ElementsAre("a long", "question"));
    EXPECT_EQ(Ask("network_send_packet", {client, BufferOf("answer"), 6}), 18);
    Network_Update(); // the game may as well answer in its next step
    EXPECT_EQ(Ask("network_send_packet", {client, BufferOf("more"), 4}), 16);
    EXPECT_EQ(AwaitOne()["type"], "2");
    EXPECT_EQ(peer.ReadToEnd(), Packet("answer") + Packet("more"));

    // But it keeps nobody out.
    Peer other = Join();
    other.Send("bye");
    other.socket.EndSending();
    Peer next(this, port);
    std::string types;
    for (const NetworkEvent& event : Await(3))
        types += event["type"];
    EXPECT_EQ(types, "321");
}

TEST_F(Streams, AThousandClientsComeTalkAndLeave) {
    constexpr int CROWD = 1000;
    const long filesBefore = OpenFiles();
    StartServer(false, MOST_CLIENTS);
    std::vector<Peer> peers;
    for (int index = 0; index < CROWD; ++index)
        peers.emplace_back(this, port);
    for (Peer& peer : peers) {
        ASSERT_EQ(peer.Read(18), GREETING);
        peer.Send(Text(HANDSHAKE_REPLY));
    }
    std::map<int, int> socketOfPort;
    for (const NetworkEvent& event : Await(CROWD))
        socketOfPort[event.Number("other_port")] = event.Number("socket");

    std::mt19937 random(1);
    std::vector<std::string> streams, rests;
    for (int index = 0; index < CROWD; ++index) {
        const size_t large = index % 50 == 0 ? 60'000 + 150 * index : random() % 3000;
        streams.push_back(Packet(Pattern(index, index)) + Packet(Pattern(large, index + 1)));
        const size_t cut = index % 2 ? index % 13 : random() % streams.back().size();
        peers[index].Send(streams.back().substr(0, cut));
        rests.push_back(streams.back().substr(cut));
    }
    Settle();
    for (int index = 0; index < CROWD; ++index)
        peers[index].Send(rests[index]);
    std::map<int, std::string> heard;
    for (const NetworkEvent& event : Await(2 * CROWD)) {
        heard[event.Number("id")] += Packet(event.data);
        Ask("network_send_packet", {event.Number("id"), BufferOf(event.data), int(event.data.size())});
    }
    for (int index = 0; index < CROWD; ++index) {
        ASSERT_TRUE(heard[socketOfPort.at(peers[index].Port())] == streams[index]) << index;
        ASSERT_TRUE(peers[index].Read(12 + streams[index].size()) == Text(HANDSHAKE_ANSWER) + streams[index]);
    }

    peers.erase(peers.begin() + 10, peers.end());
    for (const NetworkEvent& event : Await(CROWD - 10))
        ASSERT_EQ(event["type"], "2");
    Call("network_destroy", {server}); // it closes first, which is what keeps a port taken
    EXPECT_EQ(Ask("network_create_server", {TCP, port, 1}), 0);
    EXPECT_EQ(Ask("network_create_server", {TCP, port, 1}), -1);
    peers.clear();
    FreeAllSockets();
    EXPECT_EQ(OpenFiles(), filesBefore);
}

TEST_F(Streams, TheDebuggersServerKeepsItsPacketsFromTheGame) {
    wzServer debugServer(true);
    ASSERT_EQ(debugServer.Start(TCP, 0, 1, true, HostAddress::LOOPBACK), 0);
    const HostAddress address = *debugServer.Listener()->handle.LocalAddress();
    EXPECT_EQ(address.Text(), "127.0.0.1");
    const auto serveUntilClients = [&](int count) {
        RunUntil([&] { return debugServer.Process(), debugServer.ClientCount() == count; });
    };
    Peer peer(this, address.port);
    serveUntilClients(1);
    EXPECT_EQ(Socket_Get(0), nullptr);
    peer.Send(Text(BytesOfWords(0xBE11C0DE, 44, 16, 9999)) + Packet("plain") +
              Text(BytesOfWords(0xBE11C0DE, 44, 0)));
    serveUntilClients(0);
    Settle();
    EXPECT_THAT(DataOf(events), ElementsAre("plain"));
}

TEST_F(Streams, TrafficIsDumpedWhenAskedFor) {
    StartServer(true);
    Peer peer = Join();
    TakeLog();
    NetworkDebug = true;
    Ask("network_send_packet", {client, BufferOf("0123456789abcdefA-\xFFz"), 20});
    peer.Send("hi");
    AwaitOne();
    NetworkDebug = false;
    EXPECT_EQ(TakeLog(), "WRI : 00000000 ::  30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66\t"
                         " 0 1 2 3 4 5 6 7 8 9 a b c d e f\n00000010 ::  41 2d ff 7a\t A . . z\n"
                         "RCV : 00000000 ::  68 69\t h i\n");
}

TEST_F(Streams, MistakesOfGameCode) {
    StartServer(true, MOST_CLIENTS);
    const int socket = NewSocket(), buffer = BufferOf("x");
    const std::string raw = "error: network_send_raw() - Invalid ";
    Check({
        {"network_create_socket", {2}, "error: Error: Bluetooth not yet implemented"},
        {"network_create_server", {7, 0, 1}, "error: Error: WSS not yet implemented"},
        {"network_create_server",
         {0, 0, 1015},
         "error: Maximum number of clients for server must be less than 1014 on this platform"},
        {"network_create_server_raw",
         {0, 0, 0},
         "error: Maximum number of clients for server cannot be less than 1"},
        {"network_create_server", {3, 0, 1}, "-1"},
        {"network_create_server", {8, 0, 1}, "-1"},
        {"network_create_socket_ext", {0, port}, "-1"},
        {"network_create_socket_ext", {3, port}, "2"},
        {"network_connect", {-1, "127.0.0.1", port}, "error: Illegal socket index"},
        {"network_connect_raw", {1024, "127.0.0.1", port}, "error: Illegal socket index"},
        {"network_connect_async", {500, "127.0.0.1", port}, "-1"},
        {"network_connect_raw_async", {server, "127.0.0.1", port}, "-1"},
        {"network_send_packet", {-1, buffer, 1}, "-1"},
        {"network_send_packet", {socket, buffer, 1}, "-1"},
        {"network_send_raw",
         {socket, buffer, 1, 1},
         raw + "use of network_send_binary option with non-WebSocket socket"},
        {"network_send_raw",
         {socket, buffer, 1, 2},
         raw + "use of network_send_text option with non-WebSocket socket"},
        {"network_send_raw",
         {socket, buffer, 1, 3},
         raw + "combined use of network_send_binary and network_send_text"},
        {"network_send_raw", {socket, buffer, 1, 4}, raw + "'options' parameter"},
        {"network_send_broadcast", {socket, port, 99, 1}, "error: Illegal Buffer ID"},
        {"network_resolve", {"localhost"}, "'127.0.0.1'"},
        {"network_resolve", {""}, "''"},
        {"network_set_config",
         {2, server},
         "error: unable to enable reliable UDP on a server it must be a socket"},
        {"network_set_config", {2, -1}, "0"},
        {"network_set_config", {4, server}, "0"},
        {"network_set_config", {5, 0}, "error: network_set_config : unknown parameter"},
    });
    TakeLog();
    Call("network_destroy", {1024});
    Call("network_destroy", {-1});
    EXPECT_EQ(TakeLog(),
              "FreeSocket: Specified socket 1024 invalid\nFreeSocket: Specified socket -1 invalid\n");
}

} // namespace

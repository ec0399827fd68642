// UDP, plain and reliable.
#include <cstring>
#include <random>
#include <set>
#include <zlib.h>

#include "network/network_test.h"
#include "network/sockets/socket.h"
#include "network/sockets/socket_table.h"
#include "support/fake_clock.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Behind its checksum, which is the usual one without the final inversion.
std::string Sealed(const std::string& rest) {
    return Text(BytesOfWords(~crc32(0, BytesOfText(rest).data(), uInt(rest.size())))) + rest;
}
std::string Reliable(int type, int id, const std::string& payload) {
    return Sealed(Text(BytesOfWords(type, id)) + payload);
}
int IdOf(const std::string& packet) {
    int id;
    std::memcpy(&id, &packet.at(8), sizeof id);
    return id;
}

class Datagrams : public NetworkTest {
  protected:
    static int ReliableSocket() {
        const int socket = Ask("network_create_socket_ext", {UDP, 0});
        Call("network_set_config", {2, socket});
        return socket;
    }
    static int Send(int socket, int port, const std::string& payload,
                    const char* function = "network_send_udp") {
        return Ask(function, {socket, "127.0.0.1", port, BufferOf(payload), int(payload.size())});
    }
    // What the peer gets from one frame, so many seconds later.
    std::vector<std::string> After(double seconds) {
        clock.Advance(int64_t(seconds * 1e6));
        RunFrame();
        std::vector<std::string> datagrams;
        while (const std::optional<std::string> datagram = peer.TakeDatagram())
            datagrams.push_back(*datagram);
        return datagrams;
    }

    HostFakeClock clock;
    Peer peer = Bound(HostSocket::UDP);
};

TEST_F(Datagrams, EachIsOneEventWithItsSender) {
    const int server = Ask("network_create_server", {UDP, 0, 1});
    const int socket = Ask("network_create_socket", {UDP});
    EXPECT_EQ(Send(socket, PortOf(server), "framed"), 18);
    const NetworkEvent event = AwaitOne();
    EXPECT_EQ(event.data + event.Show({"type", "id", "ip", "port"}),
              "framed3 0 127.0.0.1 " + std::to_string(PortOf(socket)));
    EXPECT_EQ(Send(server, event.Number("port"), "raw", "network_send_udp_raw"), 3);
    EXPECT_EQ(AwaitOne().Show({"id", "size", "port"}), "1 3 " + std::to_string(PortOf(server)));
    EXPECT_EQ(Send(socket, PortOf(server), Pattern(70'000)), -2);

    for (const std::string& datagram :
         {""s, Packet("one") + Packet("uncut"), Packet("too long").substr(0, 15), Pattern(65'000)})
        peer.SendTo(PortOf(server), datagram);
    EXPECT_THAT(DataOf(Await(3)), ElementsAre("one", "too", Pattern(65'000)));
}

TEST_F(Datagrams, WhoConnectsAgainSpeaksFromTheSamePort) {
    const int servers[] = {Ask("network_create_server", {UDP, 0, 1}),
                           Ask("network_create_server", {UDP, 0, 1})};
    for (const int socket :
         {Ask("network_create_socket", {UDP}), Ask("network_create_socket_ext", {UDP, 0})}) {
        int port = 0;
        for (const int server : servers) {
            EXPECT_EQ(Ask("network_connect_raw", {socket, "127.0.0.1", PortOf(server)}), 0);
            EXPECT_EQ(Ask("network_send_raw", {socket, BufferOf("hello"), 5}), 5);
            const NetworkEvent event = AwaitOne();
            EXPECT_EQ(event.Number("id"), server);
            EXPECT_TRUE(port == 0 || port == event.Number("port"));
            port = event.Number("port");
        }
    }
}

TEST_F(Datagrams, NobodyWaitsForAHandshake) {
    const int server = Ask("network_create_server", {UDP, 0, 1});
    const int socket = Ask("network_create_socket", {UDP});
    Call("network_set_config", {0, -1}); // so that waiting ends at once, which the log tells
    EXPECT_EQ(Ask("network_connect", {socket, "127.0.0.1", PortOf(server)}), -1);
    EXPECT_EQ(Ask("network_connect_async", {socket, "127.0.0.1", PortOf(server)}), socket);
    EXPECT_EQ(AwaitOne().Show({"type", "id", "succeeded"}), "4 " + std::to_string(socket) + " 0");
    EXPECT_THAT(TakeLog(), testing::Not(HasSubstr("timed out")));
}

TEST_F(Datagrams, ReliablePacketsAreSentAgainUntilTheyAreAcknowledged) {
    const int socket = ReliableSocket();
    EXPECT_EQ(Send(socket, peer.Port(), "a"), 1);
    EXPECT_EQ(Send(socket, peer.Port(), "b"), 1);
    const std::vector<std::string> sent = After(2.9);
    const int id = IdOf(sent.at(0));
    const std::string first = Reliable(1, id, "a"), second = Reliable(1, id + 1, "b");
    EXPECT_THAT(sent, ElementsAre(first, second));
    EXPECT_THAT(After(0.2), ElementsAre(first)); // one a frame
    EXPECT_THAT(After(0), ElementsAre(second));

    peer.SendTo(PortOf(socket), Reliable(2, 70, Text(BytesOfWords(id))));
    EXPECT_THAT(After(0), IsEmpty());
    EXPECT_THAT(After(1.1), ElementsAre(Reliable(2, id + 2, Text(BytesOfWords(70)))));
    EXPECT_THAT(After(2), ElementsAre(second));

    // The next socket of this number neither sends the old packets nor knows the old ids.
    Call("network_destroy", {socket});
    ASSERT_EQ(ReliableSocket(), socket);
    EXPECT_THAT(After(10), IsEmpty());
    peer.SendTo(PortOf(socket), Reliable(1, 70, "new"));
    EXPECT_EQ(AwaitOne().data, "new");
}

// Its peers may still know the ids of the game before it, in this run or in the last.
TEST_F(Datagrams, TheNextGameSendsUnderOtherIds) {
    std::set<int> ids{1};
    for (int game = 0; game < 2; ++game) {
        Send(ReliableSocket(), peer.Port(), "let me in");
        EXPECT_TRUE(ids.insert(IdOf(After(0).at(0))).second);
        FreeAllSockets();
    }
}

TEST_F(Datagrams, OnlySoundAndNewPacketsReachTheGame) {
    const int port = PortOf(ReliableSocket());
    for (const std::string& datagram :
         {Reliable(1, 5, "once"), Reliable(1, 5, "once"), Reliable(1, 6, "damaged") + "!",
          Reliable(9, 7, "odd"), "abc"s, Sealed("\1\0\0\0\7"s), Sealed("\0\0\0\0unreliable"s)})
        peer.SendTo(port, datagram);
    EXPECT_THAT(DataOf(Await(2)), ElementsAre("once", "unreliable"));
    const std::string sender = "127.0.0.1:" + std::to_string(peer.Port());
    EXPECT_EQ(TakeLog(), "Already received packet 5 from " + sender + "\nRELY: crc on incoming packet from " +
                             sender + " does not match, discarding!\nRELY: malformed packet from " + sender +
                             " (unknown type).  discarding!\n");

    // A full ring of ids is acknowledged at once.
    for (int id = 100; id < 100 + 253; ++id) {
        ASSERT_THAT(After(0), IsEmpty());
        peer.SendTo(port, Reliable(1, id, "x"));
    }
    EXPECT_THAT(After(0), ElementsAre(testing::SizeIs(12 + 254 * 4)));
}

TEST_F(Datagrams, DuplicatesAreKnownSecondsLater) {
    constexpr int PACKETS = 3000;
    const int port = PortOf(ReliableSocket());
    for (int id = 1; id <= PACKETS; ++id) {
        peer.SendTo(port, Reliable(1, id, "x"));
        After(0);
    }
    for (const std::string& datagram :
         {Reliable(1, 1, "x"), Reliable(1, PACKETS, "x"), Reliable(1, PACKETS + 1, "last")})
        peer.SendTo(port, datagram);
    RunUntil([&] { return !events.empty() && events.back().data == "last"; });
    EXPECT_EQ(events.size(), size_t(PACKETS + 1));

    // The peer's game is started anew, and counts from 1 again.
    events.clear();
    for (const std::string& datagram : {Reliable(1, 1, "new"), Reliable(1, 2, "x"), Reliable(1, 1, "new")})
        peer.SendTo(port, datagram);
    Settle();
    EXPECT_THAT(DataOf(events), ElementsAre("new", "x"));
}

TEST_F(Datagrams, EveryPacketComesOnceOverABadLine) {
    constexpr int PACKETS = 600, FRAMES_A_PACKET = 3;
    const int sender = ReliableSocket(), receiver = ReliableSocket();
    Peer back = Bound(HostSocket::UDP); // the line's other end: the receiver takes it for the sender
    std::mt19937 random(7);
    std::multimap<int, std::function<void()>> underWay; // by the frame of arrival
    const auto carry = [&](int frame, Peer& from, Peer& to, int port) {
        while (const std::optional<std::string> datagram = from.TakeDatagram()) {
            const auto arrive = [&to, port, datagram] { to.SendTo(port, *datagram); };
            const unsigned fate = random() % 15; // 0 dropped, 1 doubled, 2 late
            if (fate != 0 && fate != 2) underWay.emplace(frame, arrive);
            if (fate == 1 || fate == 2) underWay.emplace(frame + 1 + random() % 30, arrive);
        }
    };
    std::vector<std::string> sent;
    for (int frame = 0; frame < PACKETS * FRAMES_A_PACKET + 20 * 60; ++frame) {
        if (frame % FRAMES_A_PACKET == 0 && sent.size() < PACKETS)
            Send(sender, peer.Port(), sent.emplace_back(std::to_string(frame)));
        carry(frame, peer, back, PortOf(receiver));
        carry(frame, back, peer, PortOf(sender));
        for (auto [due, end] = underWay.equal_range(frame); due != end; ++due)
            due->second();
        clock.Advance(16'667);
        RunFrame();
    }
    std::vector<std::string> delivered = DataOf(events);
    std::ranges::sort(sent);
    std::ranges::sort(delivered);
    EXPECT_EQ(delivered, sent);
}

} // namespace

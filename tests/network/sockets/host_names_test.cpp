// Hosts by name, with a name server that answers when the test wants it.
#include <cstring>
#include <pthread.h>
#include <semaphore>

#include "network/network_test.h"
#include "network/sockets/socket_table.h"
#include "support/fake_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::atomic<int> Asked, Answered;
std::counting_semaphore MayAnswer(0);

// Knows all hosts but "nobody", and takes its time over those that are "slow".
std::optional<uint32_t> AnswerLate(const char* name) {
    ++Asked;
    if (std::strstr(name, "slow")) MayAnswer.acquire();
    ++Answered;
    if (std::strstr(name, "nobody")) return std::nullopt;
    return HostAddress::LOOPBACK;
}

class HostNames : public NetworkTest {
  protected:
    HostNames() {
        static int runs = 0;
        run = ++runs;
        Asked = Answered = 0;
        Host_ReplaceNameServer(AnswerLate);
    }
    ~HostNames() override {
        RunUntil([] { return Answered == Asked; }); // or the next test's answer would be theirs
        Host_ReplaceNameServer(nullptr);
    }

    // One for which nobody has asked yet, also when the tests are repeated.
    std::string Host(const char* name) const { return name + std::to_string(run); }
    int Send(const std::string& host, const std::string& payload) {
        return Ask("network_send_udp_raw",
                   {socket, host.c_str(), peer.Port(), BufferOf(payload), int(payload.size())});
    }
    std::string Receive() {
        std::optional<std::string> datagram;
        RunUntil([&] { return bool(datagram = peer.TakeDatagram()); });
        return *datagram;
    }

    int run;
    HostFakeClock clock;
    Peer peer = Bound(HostSocket::UDP);
    const int socket = Ask("network_create_socket", {UDP});
};

TEST_F(HostNames, DatagramsWaitForTheFirstAnswerAndTheGameDoesNot) {
    for (const char* payload : {"a", "b", "c"})
        EXPECT_EQ(Send(Host("slow.example"), payload), 1);
    Settle();
    EXPECT_EQ(peer.TakeDatagram(), std::nullopt);
    MayAnswer.release();
    for (const char* payload : {"a", "b", "c"})
        EXPECT_EQ(Receive(), payload);
    EXPECT_EQ(Send(Host("slow.example"), "d"), 1);
    EXPECT_EQ(Receive(), "d");
    EXPECT_EQ(Asked, 1);

    // The old address serves until there is a new one.
    clock.Advance(61'000'000);
    EXPECT_EQ(Send(Host("slow.example"), "e"), 1);
    EXPECT_EQ(Receive(), "e");
    RunUntil([] { return Asked == 2; });
    MayAnswer.release();

    RunUntil([&] { return Send(Host("nobody"), "f") == -1; });
    EXPECT_EQ(Asked, 3);
}

// Though the answer may come between the looks at two of them, or while the game sends the next one.
TEST_F(HostNames, NoDatagramOvertakesAnotherWhenTheAnswerComes) {
    constexpr int HOSTS = 20, WAITING = 150, IN_ALL = 200;
    for (int host = 0; host < HOSTS; ++host) {
        const std::string name = Host("slow.example") + "." + std::to_string(host);
        std::vector<std::string> sent, received;
        for (int count = 0; count < IN_ALL; ++count) {
            if (count == WAITING) MayAnswer.release();
            Send(name, sent.emplace_back(std::to_string(count)));
        }
        while (received.size() < IN_ALL)
            received.push_back(Receive());
        ASSERT_EQ(received, sent) << host;
    }
}

TEST_F(HostNames, ConnectsThatDoNotWaitLookUpInTheBackground) {
    const int server = Ask("network_create_server", {TCP, 0, 1});
    const int client = Ask("network_create_socket", {TCP});
    const auto connect = [&](const std::string& host) {
        EXPECT_EQ(Ask("network_connect_async", {client, host.c_str(), PortOf(server)}), client);
        Settle();
        EXPECT_THAT(events, IsEmpty());
        MayAnswer.release();
    };
    connect(Host("slow.nobody"));
    EXPECT_EQ(AwaitOne().Show({"type", "succeeded"}), "4 0");
    connect(Host("slow.server"));
    EXPECT_EQ(AwaitOne()["type"], "1");
    EXPECT_EQ(AwaitOne().Show({"type", "succeeded", "ip"}), "4 1 127.0.0.1");

    // Who changes his mind hears only of the last one.
    Ask("network_connect_async", {client, Host("slow.mistake").c_str(), 1});
    Ask("network_connect_async", {client, "127.0.0.1", PortOf(server)});
    std::string types;
    for (const NetworkEvent& event : Await(3))
        types += event["type"];
    EXPECT_EQ(types, "214");
    RunUntil([] { return Asked == 3; }); // threads may start late, and the next test counts its own
    MayAnswer.release();
    Settle();
    EXPECT_THAT(events, IsEmpty());

    Check({{"network_resolve", {Host("some.example").c_str()}, "'127.0.0.1'"},
           {"network_resolve", {Host("nobody").c_str()}, "''"}});
    EXPECT_EQ(
        Ask("network_connect", {Ask("network_create_socket", {TCP}), Host("another.nobody").c_str(), 1}), -1);
}

// A game that waits for the answer would wait for ever.
TEST_F(HostNames, NobodyIsKnownWhileTheSystemHasNoThreads) {
    constexpr size_t TOO_LARGE = size_t(1) << 47;
    pthread_attr_t usual, impossible;
    ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
    ASSERT_EQ(pthread_getattr_default_np(&impossible), 0);
    ASSERT_EQ(pthread_attr_setstacksize(&impossible, TOO_LARGE), 0);
    ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
    const std::string name = Host("some.example");
    Check({{"network_resolve", {name.c_str()}, "''"}});
    EXPECT_EQ(pthread_setattr_default_np(&usual), 0);
    EXPECT_EQ(Asked, 0);
}

TEST_F(HostNames, TheGameEndsWhileALookupHangs) {
    EXPECT_EQ(Send(Host("slow.for.ever"), "lost"), 4);
    Ask("network_connect_async", {Ask("network_create_socket", {TCP}), Host("slow.too").c_str(), 1});
    RunUntil([] { return Asked == 2; });
    FreeAllSockets();
    Socket_AwaitLeaving();
    MayAnswer.release(2);
}

} // namespace

// Packets over loopback, from ten clients up to the event of a game that sends each one back, beside a plain
// epoll server that cuts the same stream into packets and sends each one back. The clients' work is in both.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <benchmark/benchmark.h>

#include "network/protocol.h"
#include "network/sockets/socket_table.h"
#include "support/played_game.h"
#include "value/conversions.h"

namespace {

constexpr int CLIENTS = 10;

class Clients {
  public:
    Clients(uint16_t port, benchmark::State& state) : state(state), sockets(CLIENTS), unsent(CLIENTS) {
        for (HostSocket& socket : sockets)
            if (!socket.Open(HostSocket::TCP) || !socket.SetNoDelay() ||
                !socket.StartConnect({HostAddress::LOOPBACK, port}))
                state.SkipWithError("no connection");
        const std::vector<uint8_t> payload(state.range(1), 'x');
        for (int count = 0; count < state.range(0) / CLIENTS; ++count) {
            burst.Append(Packet_Header(payload.size()));
            burst.Append(payload);
        }
    }

    // Each round sends the packets of one frame, and serves until the server says that it has seen them.
    template<class Serve> void Measure(Serve serve) {
        for (auto _ : state) {
            for (ByteQueue& queue : unsent)
                queue.Append(burst.Bytes());
            for (int64_t seen = 0; seen < state.range(0); seen += serve())
                Exchange();
        }
        state.SetItemsProcessed(state.iterations() * state.range(0));
        state.SetBytesProcessed(state.iterations() * state.range(0) * state.range(1));
    }

  private:
    void Exchange() {
        static uint8_t block[1 << 20];
        for (int index = 0; index < CLIENTS; ++index) {
            unsent[index].SendTo(sockets[index]);
            while (sockets[index].Receive(block).count == sizeof block) {
            }
        }
    }

    benchmark::State& state;
    std::vector<HostSocket> sockets;
    std::vector<ByteQueue> unsent;
    ByteQueue burst;
};

std::string Loaded(const std::string& key) {
    return "push.s \"" + key + "\"\nconv.s.v\npush.v self.async_load\ncall.i ds_map_find_value 2\n";
}

packer::GameBuilder CountingGame(bool echo) {
    const std::string count = "push.v global.seen\npush.i 1\nadd.i.v\npop.v.v global.seen\n";
    const std::string sendBack = "push.v global.echo\nconv.v.b\nbf done\n" + Loaded("size") +
                                 Loaded("buffer") + Loaded("id") +
                                 "call.i network_send_packet 3\npopz.v\ndone:\n";
    packer::GameBuilder game;
    game.globalCode.push_back({"start", "push.i 0\npop.v.i global.seen\npush.i 0\npop.v.i global.echo"});
    game.objects.push_back({.name = "server", .events = {{"Other 68", echo ? count + sendBack : count}}});
    game.rooms.push_back(
        {.name = "room", .layers = {{.name = "layer", .instances = {{.object = "server"}}}}});
    return game;
}

template<bool Echo> void Game(benchmark::State& state) {
    PlayedGame played(CountingGame(Echo));
    auto server = std::make_unique<wzServer>(true);
    server->Start(SOCKET_TCP, 0, CLIENTS, false, HostAddress::LOOPBACK);
    Clients clients(server->Listener()->port, state);
    Socket_AddServer(std::move(server));
    played.Frames(3); // with the events of the connections, which have nothing to send back
    GlobalObject->GetVarByName("echo") = RValue::Real(1);
    const auto takeSeen = [] {
        return RValue_ToReal(std::exchange(GlobalObject->GetVarByName("seen"), RValue::Real(0)));
    };
    takeSeen();
    clients.Measure([&] {
        played.Frames(1);
        return int64_t(takeSeen());
    });
}

void Epoll(benchmark::State& state) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0), poller = epoll_create1(0), on = 1;
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    auto* record = reinterpret_cast<sockaddr*>(&address);
    setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (bind(listener, record, length) || listen(listener, CLIENTS) || getsockname(listener, record, &length))
        return state.SkipWithError("no server");
    Clients clients(ntohs(address.sin_port), state);
    int handles[CLIENTS];
    size_t begun[CLIENTS] = {}; // bytes of a packet whose end has not come
    for (uint32_t index = 0; index < CLIENTS; ++index) {
        epoll_event wish{EPOLLIN, {.u32 = index}};
        epoll_ctl(poller, EPOLL_CTL_ADD, handles[index] = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK),
                  &wish);
    }
    const size_t packetSize = PACKET_HEADER_SIZE + state.range(1);
    clients.Measure([&] {
        static uint8_t block[1 << 20];
        epoll_event ready[CLIENTS];
        int64_t seen = 0;
        for (const epoll_event& event :
             std::span(ready, std::max(epoll_wait(poller, ready, CLIENTS, 0), 0))) {
            const uint32_t index = event.data.u32;
            begun[index] += std::max<ssize_t>(recv(handles[index], block, sizeof block, 0), 0);
            for (; begun[index] >= packetSize; begun[index] -= packetSize, ++seen)
                send(handles[index], block, packetSize, 0);
        }
        return seen;
    });
    for (const int handle : handles)
        close(handle);
    close(poller);
    close(listener);
}

// Packets a frame, and bytes in each.
void Loads(benchmark::internal::Benchmark* benchmark) {
    benchmark->Args({100, 32})->Args({1000, 32})->Args({10'000, 32})->Args({100, 16'384});
}

BENCHMARK(Game<false>)->Name("Receive/Game")->Apply(Loads);
BENCHMARK(Game<true>)->Name("Echo/Game")->Apply(Loads);
BENCHMARK(Epoll)->Name("Echo/Epoll")->Apply(Loads);

} // namespace

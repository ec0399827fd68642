// A game that only has the network: it calls built-in functions, runs frames, and keeps the events that come.
// Everything here speaks to this machine only, on ports that the system chooses.
#pragma once

#include <functional>
#include <gmock/gmock.h>
#include <map>
#include <string>
#include <vector>

#include "builtins/library_calls.h"
#include "host/net/sockets.h"
#include "network/protocol.h"

using namespace std::string_literals;

constexpr int TCP = 0, UDP = 1, WEB = 6, WEB_SECURE = 7; // types of sockets, as game code writes them

struct NetworkEvent {
    std::map<std::string, std::string> values;  // of async_load, as texts
    std::map<std::string, std::string> headers; // of an HTTP answer
    std::string data;                           // of the buffer

    std::string operator[](const char* key) const { return values.contains(key) ? values.at(key) : "none"; }
    int Number(const char* key) const { return std::stoi(values.at(key)); }
    std::string Show(std::initializer_list<const char*> keys) const; // their values, with blanks between
};
using NetworkEvents = std::vector<NetworkEvent>;

std::string Pattern(size_t size, int seed = 0); // bytes that show when they are shifted or mixed up
std::string Packet(const std::string& payload);
std::string Frame(int firstByte, const std::string& payload, bool masked = true); // of a WebSocket
template<class Bytes> std::string Text(const Bytes& bytes) { return {bytes.begin(), bytes.end()}; }
std::vector<std::string> DataOf(const NetworkEvents& events);

class NetworkTest : public Library {
  protected:
    NetworkTest();
    ~NetworkTest() override;

    static int Ask(const char* function, const std::vector<Value>& arguments);
    static int BufferOf(const std::string& bytes);
    static int PortOf(int socket);
    static int ClosedPort();

    void RunFrame();
    void RunUntil(const std::function<bool()>& condition); // throws when it takes far too long
    void Settle();                                         // lets all that is under way arrive
    NetworkEvents Await(size_t count);                     // the next events
    NetworkEvent AwaitOne() { return Await(1)[0]; }
    std::string TakeLog(); // of the consoles, since the last call

    // The other end of a connection, or a UDP socket, in the hands of the test.
    class Peer {
      public:
        Peer(NetworkTest* test, int port); // connected to it
        Peer(NetworkTest* test, HostSocket socket) : socket(std::move(socket)), test(test) {}

        int Port() const { return socket.LocalAddress()->port; }
        void Send(const std::string& bytes);
        std::string Read(size_t count); // fewer when the connection ends
        std::string ReadToEnd() { return Read(SIZE_MAX); }
        void Greet(); // the client's side of the handshake
        Peer Accept();

        void SendTo(int port, const std::string& datagram);
        std::optional<std::string> TakeDatagram();

        HostSocket socket;

      private:
        NetworkTest* test;
    };
    Peer Bound(HostSocket::Kind kind); // listens, when it is TCP

    NetworkEvents events, progress; // the second: of HTTP requests under way
};

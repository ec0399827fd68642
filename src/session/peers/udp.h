// The one socket through which a session talks to all its peers, and the loop that gives it and the endpoints
// their turn. Nothing here waits or has a thread. A socket that cannot be opened only says so in the log: the
// session then never hears of its peers.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "host/net/sockets.h"

class IPollSink {
  public:
    virtual ~IPollSink() = default;
    virtual void OnLoopPoll() = 0;
};

class PollLoop {
  public:
    void Register(IPollSink& sink) { sinks.push_back(&sink); }
    void Pump(); // in the order in which they came

  private:
    std::vector<IPollSink*> sinks;
};

// What carries datagrams. Tests bring a network of their own.
class UdpBackend {
  public:
    virtual ~UdpBackend() = default;
    virtual void SendTo(std::span<const uint8_t> datagram, HostAddress destination) = 0;
    virtual int RecvFrom(std::span<uint8_t> room, HostAddress& sender) = 0; // the length; -1 for none
};

class UdpSocket final : public UdpBackend {
  public:
    explicit UdpSocket(uint16_t localPort); // 0 lets the system choose
    uint16_t Port() const { return port; }  // 0 when it could not be opened

    void SendTo(std::span<const uint8_t> datagram, HostAddress destination) override;
    int RecvFrom(std::span<uint8_t> room, HostAddress& sender) override;

  private:
    HostSocket socket;
    uint16_t port = 0;
};

// They run over after a while: only differences count.
struct UdpCounters {
    uint32_t datagramsSent = 0, datagramsReceived = 0;
    uint32_t bytesSent = 0, bytesReceived = 0;
};

class Udp final : public IPollSink {
  public:
    class Callbacks {
      public:
        virtual ~Callbacks() = default;
        virtual void OnDatagram(HostAddress sender, std::span<const uint8_t> datagram) = 0;
        virtual void OnRelayDatagram(HostAddress sender, std::span<const uint8_t> datagram) {}
    };

    // Before any endpoint joins the loop, so that each turn begins with what has arrived.
    void Open(std::unique_ptr<UdpBackend> carrier, PollLoop& loop, Callbacks& receiver);
    void SendTo(std::span<const uint8_t> datagram, HostAddress destination);
    void OnLoopPoll() override;
    const UdpCounters& Counters() const { return counters; }

  private:
    std::unique_ptr<UdpBackend> backend;
    Callbacks* callbacks = nullptr;
    UdpCounters counters;
};

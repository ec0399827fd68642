// TCP and UDP sockets over IPv4. None of them ever blocks: what cannot be done at once fails with an error
// for which WouldBlock is true, and whoever wants to wait says so. A peer that has gone is an error, not a
// signal.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "host/errors.h"

struct HostAddress {
    static constexpr uint32_t ANY = 0, LOOPBACK = 0x7F000001, BROADCAST = 0xFFFFFFFF;

    uint32_t address = ANY; // the first of the four numbers in the highest byte
    uint16_t port = 0;

    std::string Text() const; // "127.0.0.1", without the port
    auto operator<=>(const HostAddress&) const = default;
};

// Of a dotted address or "localhost"; nothing for any other name.
std::optional<uint32_t> Host_ReadAddress(const char* text);

// Asks the name servers, which may take ten seconds. Nothing when there is no such host.
using HostNameServer = std::optional<uint32_t> (*)(const char* name);
std::optional<uint32_t> Host_LookUpName(const char* name);
void Host_ReplaceNameServer(HostNameServer server); // for tests; null: the system's again

// How many bytes have moved. A stream that receives 0 bytes without an error was closed by its peer.
struct [[nodiscard]] HostMoved : HostResult {
    size_t count = 0;
    bool WouldBlock() const;
};

class HostSocket {
  public:
    enum Kind { TCP, UDP };
    enum Connection { CONNECTING, CONNECTED, FAILED };

    HostSocket() = default;
    ~HostSocket() { Close(); }
    HostSocket(HostSocket&& other) noexcept : handle(std::exchange(other.handle, -1)) {}
    HostSocket& operator=(HostSocket&& other) noexcept;

    HostResult Open(Kind kind);
    bool IsOpen() const { return handle >= 0; }
    void Close();

    HostResult SetNoDelay();
    HostResult SetAbortiveClose(bool on); // closing resets the connection, and drops what is not sent yet
    HostResult SetReuseAddress();
    HostResult AllowBroadcasts();
    HostResult SetTimeouts(int receiveMilliseconds, int sendMilliseconds);
    void EndSending();      // the peer hears of it when it has received the rest
    bool HasUnsent() const; // or not yet confirmed by the peer's system

    HostResult Bind(HostAddress address); // port 0 lets the system choose
    std::optional<HostAddress> LocalAddress() const;
    HostResult Listen(); // as many may wait as the system allows
    HostMoved Accept(HostSocket& client,
                     HostAddress& peer); // moves no bytes, but may have to wait as they do

    HostResult StartConnect(HostAddress address);
    void ForgetPeer(); // of a UDP socket, which keeps its port
    Connection PollConnected(int waitMilliseconds = 0);

    HostMoved Send(std::span<const uint8_t> bytes);
    HostMoved Receive(std::span<uint8_t> room);
    HostMoved SendTo(HostAddress address, std::span<const uint8_t> bytes);
    HostMoved ReceiveFrom(std::span<uint8_t> room, HostAddress& sender); // a datagram may be empty

    // Ready is a socket with bytes or a client to take, and one whose connection has ended.
    struct Watch {
        const HostSocket* socket;
        bool ready = false;
    };
    static HostResult FindReadable(std::span<Watch> watches, int waitMilliseconds = 0);
    bool WaitReadable(int milliseconds) const;

  private:
    int handle = -1;
};

bool Host_IsNetworkConnected(); // to anything but the machine itself

#include "session/peers/udp.h"

#include <algorithm>
#include <string_view>

#include "session/session_log.h"

void PollLoop::Pump() {
    for (IPollSink* sink : sinks)
        sink->OnLoopPoll();
}

// --- the socket --------------------------------------------------------------------------------------------

UdpSocket::UdpSocket(uint16_t localPort) {
    if (!socket.Open(HostSocket::UDP) || !socket.SetReuseAddress() || !socket.SetAbortiveClose(false) ||
        !socket.Bind({HostAddress::ANY, localPort})) {
        socket.Close();
        RollbackLog("UDP could not bind to port %d.\n", localPort);
    } else if (const std::optional<HostAddress> bound = socket.LocalAddress()) {
        port = bound->port;
        RollbackLog("UDP bound to port %d.\n", port);
    } else {
        socket.Close();
        RollbackLog("UDP failed to get sockname\n");
    }
}

void UdpSocket::SendTo(std::span<const uint8_t> datagram, HostAddress destination) {
    const HostMoved sent = socket.SendTo(destination, datagram);
    const int result = sent ? static_cast<int>(sent.count) : -1;
    if (!sent) RollbackLog("unknown error in sendto (erro: %d  wsaerr: %d).\n", result, sent.error);
    RollbackLog("sent packet length %zu to %s:%d (ret:%d).\n", datagram.size(), destination.Text().c_str(),
                destination.port, result);
}

int UdpSocket::RecvFrom(std::span<uint8_t> room, HostAddress& sender) {
    const HostMoved received = socket.ReceiveFrom(room, sender);
    if (!received) {
        if (!received.WouldBlock())
            RollbackLog("recvfrom WSAGetLastError returned %d (%x).\n", received.error, received.error);
        return -1;
    }
    RollbackLog("recvfrom returned (len:%zu  from:%s:%d).\n", received.count, sender.Text().c_str(),
                sender.port);
    return static_cast<int>(received.count);
}

// --- the traffic -------------------------------------------------------------------------------------------

void Udp::Open(std::unique_ptr<UdpBackend> carrier, PollLoop& loop, Callbacks& receiver) {
    backend = std::move(carrier);
    callbacks = &receiver;
    loop.Register(*this);
}

void Udp::SendTo(std::span<const uint8_t> datagram, HostAddress destination) {
    ++counters.datagramsSent;
    counters.bytesSent += static_cast<uint32_t>(datagram.size());
    backend->SendTo(datagram, destination);
}

namespace {

bool IsFromRelay(std::span<const uint8_t> datagram) {
    constexpr std::string_view MARKER = "tvrrelay";
    constexpr size_t SHORTEST = 20;
    return datagram.size() >= SHORTEST && std::ranges::equal(datagram.first(MARKER.size()), MARKER);
}

} // namespace

void Udp::OnLoopPoll() {
    uint8_t room[4096];
    HostAddress sender;
    for (int length; (length = backend->RecvFrom(room, sender)) >= 0;) {
        ++counters.datagramsReceived;
        counters.bytesReceived += length;
        const std::span<const uint8_t> datagram(room, length);
        if (IsFromRelay(datagram))
            callbacks->OnRelayDatagram(sender, datagram);
        else
            callbacks->OnDatagram(sender, datagram);
    }
}

#include "host/net/sockets.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <ifaddrs.h>
#include <linux/sockios.h>
#include <mutex>
#include <net/if.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr int OWN_FLAGS = SOCK_NONBLOCK | SOCK_CLOEXEC;

std::atomic<HostNameServer> NameServer = nullptr;

// A process usually starts with 1,024, which a full server would use up by itself.
void RaiseOpenFileLimit() {
    constexpr rlim_t NEEDED = 4096;
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= NEEDED) return;
    limit.rlim_cur = std::min(NEEDED, limit.rlim_max);
    setrlimit(RLIMIT_NOFILE, &limit);
}

// An address as the system's calls take and fill it.
struct SystemAddress {
    SystemAddress() = default;
    explicit SystemAddress(HostAddress address)
        : record{AF_INET, htons(address.port), {htonl(address.address)}} {}

    sockaddr* Pointer() { return reinterpret_cast<sockaddr*>(&record); }
    HostAddress Get() const { return {ntohl(record.sin_addr.s_addr), ntohs(record.sin_port)}; }

    sockaddr_in record{};
    socklen_t length = sizeof record;
};

HostResult ResultOf(int answer) { return {answer < 0 ? errno : 0}; }
HostMoved Moved(ssize_t answer) { return answer < 0 ? HostMoved{{errno}} : HostMoved{{}, size_t(answer)}; }

template<class Value> HostResult SetOption(int handle, int level, int option, const Value& value) {
    return ResultOf(setsockopt(handle, level, option, &value, sizeof value));
}

timeval TimeOf(int milliseconds) {
    milliseconds = std::max(milliseconds, 0);
    return {milliseconds / 1000, milliseconds % 1000 * 1000};
}

} // namespace

// --- addresses --------------------------------------------------------------------------------------------

std::string HostAddress::Text() const {
    std::string text = std::to_string(address >> 24);
    for (int shift = 16; shift >= 0; shift -= 8)
        (text += '.') += std::to_string(address >> shift & 0xFF);
    return text;
}

std::optional<uint32_t> Host_ReadAddress(const char* text) {
    if (std::strcmp(text, "localhost") == 0) return HostAddress::LOOPBACK;
    in_addr dotted;
    if (inet_pton(AF_INET, text, &dotted) != 1) return std::nullopt;
    return ntohl(dotted.s_addr);
}

std::optional<uint32_t> Host_LookUpName(const char* name) {
    if (const HostNameServer other = NameServer) return other(name);
    const addrinfo wish{.ai_family = AF_INET};
    addrinfo* found = nullptr;
    if (getaddrinfo(name, nullptr, &wish, &found) != 0) return std::nullopt;
    SystemAddress first;
    std::memcpy(&first.record, found->ai_addr, sizeof first.record);
    freeaddrinfo(found);
    return first.Get().address;
}

void Host_ReplaceNameServer(HostNameServer server) { NameServer = server; }

// --- the handle and its options ---------------------------------------------------------------------------

bool HostMoved::WouldBlock() const { return error == EAGAIN || error == EINTR; }

HostSocket& HostSocket::operator=(HostSocket&& other) noexcept {
    const int taken = std::exchange(other.handle, -1);
    Close();
    handle = taken;
    return *this;
}

HostResult HostSocket::Open(Kind kind) {
    static std::once_flag first;
    std::call_once(first, RaiseOpenFileLimit);
    Close();
    handle = socket(AF_INET, (kind == TCP ? SOCK_STREAM : SOCK_DGRAM) | OWN_FLAGS, 0);
    return ResultOf(handle);
}

void HostSocket::Close() {
    if (IsOpen()) close(std::exchange(handle, -1));
}

HostResult HostSocket::SetNoDelay() { return SetOption(handle, IPPROTO_TCP, TCP_NODELAY, 1); }
HostResult HostSocket::SetAbortiveClose(bool on) {
    return SetOption(handle, SOL_SOCKET, SO_LINGER, linger{on, 0});
}
HostResult HostSocket::SetReuseAddress() { return SetOption(handle, SOL_SOCKET, SO_REUSEADDR, 1); }
HostResult HostSocket::AllowBroadcasts() { return SetOption(handle, SOL_SOCKET, SO_BROADCAST, 1); }

HostResult HostSocket::SetTimeouts(int receiveMilliseconds, int sendMilliseconds) {
    const HostResult result = SetOption(handle, SOL_SOCKET, SO_RCVTIMEO, TimeOf(receiveMilliseconds));
    return result ? SetOption(handle, SOL_SOCKET, SO_SNDTIMEO, TimeOf(sendMilliseconds)) : result;
}

void HostSocket::EndSending() { shutdown(handle, SHUT_WR); }

bool HostSocket::HasUnsent() const {
    int count = 0;
    return ioctl(handle, SIOCOUTQ, &count) == 0 && count > 0;
}

// --- connections ------------------------------------------------------------------------------------------

HostResult HostSocket::Bind(HostAddress address) {
    SystemAddress local(address);
    return ResultOf(bind(handle, local.Pointer(), local.length));
}

std::optional<HostAddress> HostSocket::LocalAddress() const {
    SystemAddress local;
    if (getsockname(handle, local.Pointer(), &local.length) != 0) return std::nullopt;
    return local.Get();
}

HostResult HostSocket::Listen() { return ResultOf(listen(handle, SOMAXCONN)); }

HostMoved HostSocket::Accept(HostSocket& client, HostAddress& peer) {
    SystemAddress remote;
    client.Close();
    client.handle = accept4(handle, remote.Pointer(), &remote.length, OWN_FLAGS);
    const HostResult result = ResultOf(client.handle);
    peer = remote.Get();
    return {result};
}

HostResult HostSocket::StartConnect(HostAddress address) {
    SystemAddress remote(address);
    const HostResult result = ResultOf(connect(handle, remote.Pointer(), remote.length));
    // A port of this machine may refuse at once. That counts as started and failed, as it does for any other.
    return result.error == EINPROGRESS || result.error == ECONNREFUSED ? HostResult{} : result;
}

// Until then it also sends from the address that leads to this peer, and may reach no other from there.
void HostSocket::ForgetPeer() {
    const std::optional<HostAddress> before = LocalAddress();
    const sockaddr nobody{.sa_family = AF_UNSPEC};
    connect(handle, &nobody, sizeof nobody);
    // A port that the system has chosen is gone with the peer.
    if (before && LocalAddress().value_or(*before).port == 0) (void)Bind({HostAddress::ANY, before->port});
}

HostSocket::Connection HostSocket::PollConnected(int waitMilliseconds) {
    if (!IsOpen()) return FAILED;
    pollfd entry{handle, POLLOUT};
    if (poll(&entry, 1, waitMilliseconds) <= 0) return CONNECTING;
    SystemAddress remote;
    return getpeername(handle, remote.Pointer(), &remote.length) == 0 ? CONNECTED : FAILED;
}

// --- bytes ------------------------------------------------------------------------------------------------

HostMoved HostSocket::Send(std::span<const uint8_t> bytes) {
    return Moved(send(handle, bytes.data(), bytes.size(), MSG_NOSIGNAL));
}

HostMoved HostSocket::Receive(std::span<uint8_t> room) {
    return Moved(recv(handle, room.data(), room.size(), 0));
}

HostMoved HostSocket::SendTo(HostAddress address, std::span<const uint8_t> bytes) {
    SystemAddress remote(address);
    return Moved(sendto(handle, bytes.data(), bytes.size(), MSG_NOSIGNAL, remote.Pointer(), remote.length));
}

HostMoved HostSocket::ReceiveFrom(std::span<uint8_t> room, HostAddress& sender) {
    SystemAddress remote;
    const HostMoved moved =
        Moved(recvfrom(handle, room.data(), room.size(), 0, remote.Pointer(), &remote.length));
    sender = remote.Get();
    return moved;
}

HostResult HostSocket::FindReadable(std::span<Watch> watches, int waitMilliseconds) {
    thread_local std::vector<pollfd> entries;
    entries.clear();
    for (const Watch& watch : watches)
        entries.push_back({watch.socket->handle, POLLIN});
    const HostResult result = ResultOf(poll(entries.data(), entries.size(), waitMilliseconds));
    for (size_t index = 0; index < watches.size(); ++index)
        watches[index].ready = entries[index].revents != 0;
    return result;
}

bool HostSocket::WaitReadable(int milliseconds) const {
    Watch watch{this};
    return FindReadable({&watch, 1}, milliseconds) && watch.ready;
}

bool Host_IsNetworkConnected() {
    ifaddrs* all = nullptr;
    if (getifaddrs(&all) != 0) return false;
    bool connected = false;
    for (const ifaddrs* one = all; one && !connected; one = one->ifa_next) {
        const int family = one->ifa_addr ? one->ifa_addr->sa_family : AF_UNSPEC;
        connected = (family == AF_INET || family == AF_INET6) &&
                    (one->ifa_flags & (IFF_RUNNING | IFF_LOOPBACK)) == IFF_RUNNING;
    }
    freeifaddrs(all);
    return connected;
}

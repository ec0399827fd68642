// A socket's handle, and bytes as they are.
#include "network/sockets/socket.h"

#include <set>
#include <system_error>
#include <vector>

#include "core/consoles.h"
#include "core/time/timing.h"
#include "network/protocol.h"
#include "network/sockets/host_names.h"
#include "network/sockets/socket_table.h"
#include "network/websocket/client.h"

namespace {

constexpr size_t MOST_WAITING_DATAGRAMS = 256, LARGEST_DATAGRAM = 65'507;
constexpr size_t MOST_LEAVING = 1024;

// Never destroyed, as threads may go on while the process ends.
auto& Leaving = *new std::vector<std::unique_ptr<wzSocket>>;

int SendDatagram(HostSocket& handle, HostAddress destination, ByteSpan bytes) {
    const HostMoved sent = handle.SendTo(destination, bytes);
    if (sent) return sent.count == bytes.size() ? 0 : -3;
    Socket_LogLastError(sent);
    return -2;
}

} // namespace

void Socket_LogLastError(const HostResult& result) {
    using enum std::errc;
    static constexpr std::pair<std::errc, const char*> LINES[] = {
        {interrupted, "(WSAEINTR): interrupted system call"},
        {bad_file_descriptor, "(WSAEBADF): bad file number"},
        {permission_denied, "(WSAEACCES): permission denied"},
        {bad_address, "(WSAEFAULT): bad address"},
        {invalid_argument, "(WSAEINVAL): invalid argument"},
        {too_many_files_open, "(WSAEMFILE): too many open files"},
        {operation_would_block, "(WSAEWOULDBLOCK): operation would block"},
        {operation_in_progress, "(WSAEINPROGRESS): operation now in progress"},
        {connection_already_in_progress, "(WSAEALREADY): operation already in progress"},
        {not_a_socket, "(WSAENOTSOCK): socket operation on non-socket"},
        {destination_address_required, "(WSAEDESTADDRREQ): destination address required"},
        {wrong_protocol_type, "(WSAEPROTOTYPE): protocol wrong type for socket"},
        {protocol_not_supported, "(WSAEPROTONOSUPPORT): protocol not suppported"},
        {operation_not_supported, "(WSAEOPNOTSUPP): operation not supported on socket"},
        {timed_out, "(WSAETIMEDOUT): Connection timed out."},
        {connection_refused, "(WSAECONNREFUSED): Connection refused."},
    };
    for (const auto& [error, line] : LINES)
        if (result.error == static_cast<int>(error)) DebugConsole.Output("Error %s\n", line);
}

// --- the handle ---

wzSocket::wzSocket(int32_t type) : type(type) {}

wzSocket::~wzSocket() = default;

void wzSocket::CreateHandle() {
    Socket_LogLastError(handle.Open(type == SOCKET_UDP ? HostSocket::UDP : HostSocket::TCP));
}

void wzSocket::Configure() {
    if (type != SOCKET_TCP && type != SOCKET_UDP && !IsWebSocket()) return;
    CreateHandle();
    if (!handle.IsOpen()) return DebugConsole.Output("Error: Can't create socket\n");
    if (IsStream()) {
        // Before the first bind, or the port stays taken for a minute after the server has closed.
        Socket_LogLastError(handle.SetReuseAddress());
        if (!SetNoDelay() || (debugConnection && SetAbortiveClose() != 0)) return;
    }
    SetTimeouts(receiveTimeout, sendTimeout);
}

int wzSocket::Bind(HostAddress local) {
    chosenPort = local.port;
    HostResult result = handle.Bind(local);
    if (result) return 0;
    DebugConsole.Output("Error (0x%8x): Can't bind port\n", result.error);
    DebugConsole.Output("Setting SO_REUSEADDR and retrying...\n");
    if ((result = handle.SetReuseAddress())) result = handle.Bind(local);
    if (result) return 0;
    DebugConsole.Output("Error (0x%8x): Can't bind port even with SO_REUSEADDR\n", result.error);
    return -1;
}

int wzSocket::Listen() {
    if (handle.Listen()) return 0;
    DebugConsole.Output("Error: Can't listen to socket\n");
    return -1;
}

std::unique_ptr<wzSocket> wzSocket::Accept() {
    HostSocket accepted;
    HostAddress peer;
    if (const HostMoved result = handle.Accept(accepted, peer); !result) {
        if (!result.WouldBlock()) Socket_LogLastError(result);
        return nullptr;
    }
    auto client = std::make_unique<wzSocket>(type);
    client->handle = std::move(accepted);
    client->address = peer.Text();
    client->otherPort = peer.port;
    client->port = port;
    client->debugConnection = debugConnection;
    client->abortiveClose = abortiveClose; // the handle has inherited it
    client->connectStart = Timing_Time();
    return client;
}

bool wzSocket::SetNoDelay() {
    const HostResult result = handle.SetNoDelay();
    if (!result) DebugConsole.Output("Error (0x%8x): Could not set socket option\n", result.error);
    return bool(result);
}

int wzSocket::SetLinger(bool abortive) {
    const HostResult result = handle.SetAbortiveClose(abortive);
    if (!result) DebugConsole.Output("Error (0x%08x): Could not set socket option\n", result.error);
    return result ? 0 : -1;
}

int wzSocket::SetAbortiveClose() {
    const int result = SetLinger(true);
    abortiveClose = result == 0;
    return result;
}

int wzSocket::SetTimeouts(int receiveMilliseconds, int sendMilliseconds) {
    receiveTimeout = receiveMilliseconds;
    sendTimeout = sendMilliseconds;
    return handle.SetTimeouts(receiveTimeout, sendTimeout) ? 0 : -1;
}

// Nothing of this connection may reach the next one of the same socket.
void wzSocket::CloseHandle() {
    handle.Close();
    handleIsUsed = false;
    webClient.reset();
    connecting = NOT_CONNECTING;
    unsent.Clear();
    received.Clear();
    followsPacket = backlog = peerHasEnded = broken = false;
    doubtSince = -1;
}

// --- leaving ---

void wzSocket::StartLeaving() {
    if (speaksFrames) SendFrame(WEBSOCKET_CLOSE, NORMAL_CLOSURE);
    owner = nullptr;
    connectStart = Timing_Time();
    if (abortiveClose || IsConnecting()) return;
    hasLastWords = webClient || SendRest() || !waitingDatagrams.empty() || (IsStream() && handle.HasUnsent());
    if (!hasLastWords || !handle.IsOpen()) return;
    SetLinger(false);
    // The system keeps the port for a minute after the last word, and whoever has chosen it wants it again.
    Socket_LogLastError(handle.SetReuseAddress());
}

// What comes in is thrown away. To close with some of it unread would reset the connection, and the peer
// would lose what is on its way.
bool wzSocket::HasLeft() {
    if (!hasLastWords || ConnectTimedOut()) return true;
    if (webClient) return webClient->Leave();
    SendWaitingDatagrams();
    if (!IsStream()) return waitingDatagrams.empty();
    Receive(received);
    received.Clear();
    if (SendRest()) return false;
    handle.EndSending();
    return peerHasEnded || !handle.HasUnsent();
}

// The connection goes as that of a destroyed socket does, and this one is as new.
void wzSocket::LeaveConnection() {
    auto former = std::make_unique<wzSocket>(type);
    former->handle = std::move(handle);
    former->webClient = std::move(webClient);
    former->connecting = connecting;
    former->abortiveClose = abortiveClose;
    std::swap(former->unsent, unsent);
    Socket_LetGo(std::move(former));
    CloseHandle();
}

void Socket_LetGo(std::unique_ptr<wzSocket> socket) {
    socket->StartLeaving();
    if (!socket->HasLeft() && Leaving.size() < MOST_LEAVING) Leaving.push_back(std::move(socket));
}

void Socket_ServeLeaving() {
    std::erase_if(Leaving, [](const auto& socket) { return socket->HasLeft(); });
}

void Socket_AwaitLeaving(int64_t longest) {
    ScopedLock lock(SocketMutex);
    const int64_t deadline = Timing_Time() + longest;
    for (Socket_ServeLeaving(); !Leaving.empty() && Timing_Time() < deadline; Socket_ServeLeaving())
        Thread_Sleep(1);
    Leaving.clear();
}

// --- bytes ---

int wzSocket::Send(ByteSpan bytes) {
    if (connecting == LOOKING_UP || connecting == CONNECTING_TCP) return -1;
    const int count = static_cast<int>(bytes.size());
    if (SendRest()) {
        // A debugger waits for each of its answers, and a single picture can be more than a game's peer is
        // allowed.
        constexpr size_t MOST_UNSENT_ANSWERS = 1 << 30;
        const size_t most = debugConnection ? MOST_UNSENT_ANSWERS : MOST_UNSENT_BYTES;
        if (unsent.Size() + bytes.size() > most) return -1;
        unsent.Append(bytes);
        return count;
    }
    const HostMoved sent = handle.Send(bytes);
    if (!sent && !(sent.WouldBlock() && type != SOCKET_UDP)) return -1;
    if (sent.count < bytes.size()) unsent.Append(bytes.subspan(sent.count));
    return count;
}

bool wzSocket::SendRest() { return unsent.SendTo(handle) && !unsent.IsEmpty(); }

int wzSocket::SendToHost(const char* host, int remotePort, ByteSpan bytes) {
    // In this order: an answer that comes in between must not let this datagram overtake the waiting ones.
    const HostLookup remote = HostName_LookUp(host, remotePort);
    SendWaitingDatagrams();
    if (remote.state == HostLookup::FOUND) return SendDatagram(handle, remote.address, bytes);
    if (remote.state == HostLookup::NOT_FOUND) return -1;
    if (waitingDatagrams.size() == MOST_WAITING_DATAGRAMS || bytes.size() > LARGEST_DATAGRAM) return -2;
    waitingDatagrams.push_back({host, remotePort, {bytes.begin(), bytes.end()}});
    return 0;
}

void wzSocket::SendWaitingDatagrams() {
    std::set<std::string> unknown; // also for the rest of this walk, though the answer may come meanwhile
    std::erase_if(waitingDatagrams, [&](const Datagram& datagram) {
        if (unknown.contains(datagram.host)) return false;
        const HostLookup remote = HostName_LookUp(datagram.host, datagram.port);
        if (remote.state == HostLookup::FOUND) SendDatagram(handle, remote.address, datagram.bytes);
        if (remote.state == HostLookup::UNDER_WAY) unknown.insert(datagram.host);
        return remote.state != HostLookup::UNDER_WAY;
    });
}

int wzSocket::Broadcast(int remotePort, ByteSpan bytes) {
    if (!broadcastHandle.IsOpen()) {
        if (!broadcastHandle.Open(HostSocket::UDP)) return -1;
        Socket_LogLastError(broadcastHandle.AllowBroadcasts());
    }
    return SendDatagram(broadcastHandle, {HostAddress::BROADCAST, uint16_t(remotePort)}, bytes);
}

void wzSocket::Receive(ByteQueue& queue) { peerHasEnded = peerHasEnded || queue.ReceiveFrom(handle); }

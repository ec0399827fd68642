// How a socket of game code connects: first the connection itself, then the handshake where one is wanted.
// Either the caller waits for the end, or the frames bring it about and tell game code in an event.
#include <algorithm>
#include <cinttypes>
#include <system_error>

#include "core/byte_reader.h"
#include "core/consoles.h"
#include "core/start_value.h"
#include "core/time/timing.h"
#include "network/protocol.h"
#include "network/sockets/host_names.h"
#include "network/sockets/network_events.h"
#include "network/sockets/socket.h"
#include "network/sockets/socket_table.h"
#include "network/websocket/client.h"

int32_t g_network_connect_timeout = 50'000;
bool g_network_async_connect = false;
const StartValue ConnectingAtStart(g_network_connect_timeout, g_network_async_connect);

namespace {

// Between two looks at this game's own servers, one of which may be what the caller is waiting for.
constexpr int WAIT_MILLISECONDS = 2;

} // namespace

bool wzSocket::ConnectTimedOut() const {
    return Timing_Time() - connectStart > g_network_connect_timeout * int64_t(1000);
}

// --- starting, and waiting for the end ---

// Datagrams have no connection that would have to end, and go on from the same port.
void wzSocket::BeginConnection() {
    if (connection) connection->isOver = true;
    connection = std::make_shared<SocketConnection>();
    if (webClient || (handleIsUsed && type != SOCKET_UDP)) LeaveConnection();
    address.clear();
    connectStart = Timing_Time();
}

int wzSocket::Connect(const char* host, int remotePort) {
    BeginConnection();
    wantedHost = host;
    port = remotePort;
    handshakeWanted = peerHasEnded = false;
    connecting = LOOKING_UP;
    if (LookUpHost() == FAILED || !(g_network_async_connect || WaitForTcp())) {
        GiveUpConnecting();
        return -1;
    }
    if (!g_network_async_connect) connecting = NOT_CONNECTING;
    return 0;
}

// A name that nobody knows leaves the handle as it was, which may be in use for datagrams.
void wzSocket::GiveUpConnecting() {
    if (connecting != LOOKING_UP) CloseHandle();
    connecting = NOT_CONNECTING;
}

// Starts the connection when it has found the host.
wzSocket::Progress wzSocket::LookUpHost(int waitMilliseconds) {
    const HostLookup remote = HostName_LookUp(wantedHost, port, waitMilliseconds);
    if (remote.state != HostLookup::FOUND)
        return remote.state == HostLookup::UNDER_WAY ? IN_PROGRESS : FAILED;
    address = remote.address.Text();
    if (!handle.IsOpen()) {
        CreateHandle();
        if (chosenPort != 0) Bind({HostAddress::ANY, chosenPort});
    }
    connecting = CONNECTING_TCP;
    HostResult result = StartConnect(remote.address);
    if (result.error == int(std::errc::address_not_available) && chosenPort != 0) {
        // An earlier connection from there to the same server is not quite over.
        DebugConsole.Output("Socket(%d): port %d is still in use, connecting from another one\n", id,
                            chosenPort);
        CloseHandle();
        CreateHandle();
        connecting = CONNECTING_TCP;
        result = StartConnect(remote.address);
    }
    return result ? IN_PROGRESS : FAILED;
}

HostResult wzSocket::StartConnect(HostAddress remote) {
    if (type != SOCKET_UDP) SetNoDelay();
    SetLinger(true);
    if (std::exchange(handleIsUsed, true)) handle.ForgetPeer();
    return handle.StartConnect(remote);
}

int wzSocket::ConnectWrap(const char* host, int remotePort, bool handshake) {
    std::string webHost;
    if (IsWebSocket()) {
        if (!StartWebSocket(host, remotePort, webHost)) return -1;
    } else if (const int result = Connect(host, remotePort); result != 0) {
        DebugConsole.Output("Socket ConnectWrap failed error:%d\n", result);
        return result;
    }
    handshakeWanted = handshake;
    if (g_network_async_connect) {
        DebugConsole.Output("ConnectWrap with g_network_async_connect setting handshake state to %d %d\n",
                            handshake, id);
        return 0;
    }
    if (IsWebSocket())
        DebugConsole.Output("Socket(%d): Waiting for synchronous connection to %s to complete...\n", id,
                            webHost.c_str());
    if ((IsWebSocket() && !WaitForWebSocket()) || (handshake && !WaitForHandshake())) {
        CloseHandle();
        return -1;
    }
    connecting = NOT_CONNECTING;
    DebugConsole.Output("Socket(%d): Synchronous connection completed\n", id);
    return 0;
}

bool wzSocket::StartWebSocket(const char* text, int remotePort, std::string& host) {
    std::optional<WebSocketUrl> url = WebSocketUrl_Parse(text, type == SOCKET_WEB_SECURE);
    if (!url) {
        DebugConsole.Output("Unable to parse WebSocket URL '%s'\n", text);
        return false;
    }
    if (type == SOCKET_WEB_SECURE && !url->secure) {
        DebugConsole.Output(
            "Socket type is eSocketType_wss, but URL (%s) is insecure - upgrading to wss://\n", text);
        url->secure = true;
        if (url->port == 80) url->port = 443;
    }
    if (remotePort != 0) url->port = remotePort;
    host = url->host;
    BeginConnection();
    webClient = std::make_unique<WebSocketClient>(id, std::move(*url));
    connecting = CONNECTING_WEB;
    return true;
}

bool wzSocket::WaitForTcp() {
    while (connecting == LOOKING_UP) {
        if (ConnectTimedOut() || LookUpHost(WAIT_MILLISECONDS) == FAILED) return false;
        Network_ProcessServers();
    }
    HostSocket::Connection connection;
    while ((connection = handle.PollConnected(WAIT_MILLISECONDS)) == HostSocket::CONNECTING) {
        if (ConnectTimedOut()) {
            DebugConsole.Output("Socket timeout connecting\n");
            return false;
        }
        Network_ProcessServers();
    }
    if (connection == HostSocket::FAILED) DebugConsole.Output("Socket error connecting\n");
    return connection == HostSocket::CONNECTED;
}

bool wzSocket::WaitForWebSocket() {
    while (!ConnectTimedOut()) {
        const WebSocketClient::State status = webClient->WaitForConnection(WAIT_MILLISECONDS);
        Network_ProcessServers();
        if (status != WebSocketClient::CONNECTING) return status == WebSocketClient::OPEN;
    }
    return false;
}

bool wzSocket::WaitForHandshake() {
    StartHandshake();
    Progress progress;
    while ((progress = ProcessZVSHandshakeData2()) == IN_PROGRESS) {
        Network_ProcessServers();
        handle.WaitReadable(WAIT_MILLISECONDS); // a WebSocket has no handle, and simply waits
    }
    return progress == DONE;
}

// --- frame by frame ---

void wzSocket::UpdateConnection() {
    if (!IsConnecting()) return;
    const Progress progress = AdvanceConnection();
    if (progress == IN_PROGRESS) return;
    if (progress == FAILED) GiveUpConnecting();
    connecting = NOT_CONNECTING;
    Network_PostConnectResult(*this, progress == DONE);
}

wzSocket::Progress wzSocket::AdvanceConnection() {
    if (connecting == LOOKING_UP) {
        if (LookUpHost() == FAILED) return FAILED;
    } else if (connecting == CONNECTING_TCP) {
        const HostSocket::Connection connection = handle.PollConnected();
        if (connection != HostSocket::CONNECTING)
            return connection == HostSocket::CONNECTED ? AfterConnecting() : FAILED;
    } else if (connecting == CONNECTING_WEB) {
        const WebSocketClient::State status = webClient->Status();
        if (status != WebSocketClient::CONNECTING)
            return status == WebSocketClient::OPEN ? AfterConnecting() : FAILED;
    } else {
        return ProcessZVSHandshakeData2();
    }
    if (!ConnectTimedOut()) return IN_PROGRESS;
    DebugConsole.Output("Socket(%d): %s connection timed out (start=%" PRId64 ", now=%" PRId64 ")\n", id,
                        webClient ? "WebSocket" : "Socket", connectStart, Timing_Time());
    return FAILED;
}

wzSocket::Progress wzSocket::AfterConnecting() {
    if (!handshakeWanted) return DONE;
    StartHandshake();
    return IN_PROGRESS;
}

// --- the handshake ---

void wzSocket::StartHandshake() {
    connectStart = Timing_Time();
    connecting = AWAITING_GREETING;
    DebugConsole.Output("Starting ZVS handshake for socket(%d) at t=%" PRId64 "\n", id, connectStart);
}

wzSocket::Progress wzSocket::ProcessZVSHandshakeData2() {
    return connecting == AWAITING_GREETING ? AwaitGreeting() : AwaitAnswer();
}

wzSocket::Progress wzSocket::AwaitGreeting() {
    if (type == SOCKET_UDP) return FailHandshake(1); // no server of datagrams greets
    uint8_t greeting[GREETING.size()];
    const Progress read = ReadExact(greeting);
    if (read == IN_PROGRESS) return CheckHandshakeTime(1);
    if (read == FAILED || TextOfBytes(greeting) != GREETING) return FailHandshake(1);
    SendMessage(HANDSHAKE_REPLY);
    DebugConsole.Output("Socket(%d): Handshake step 1 completed.\n", id);
    connectStart = Timing_Time();
    connecting = AWAITING_ANSWER;
    return IN_PROGRESS;
}

wzSocket::Progress wzSocket::AwaitAnswer() {
    std::array<uint8_t, HANDSHAKE_ANSWER.size()> answer;
    const Progress read = ReadExact(answer);
    if (read == IN_PROGRESS) return CheckHandshakeTime(2);
    if (read == FAILED) return FailHandshake(2);
    if (answer != HANDSHAKE_ANSWER) {
        ByteReader reader(answer, "handshake");
        const int32_t words[] = {reader.ReadInt32(), reader.ReadInt32(), reader.ReadInt32()};
        DebugConsole.Output("ProcessZVSHandshakeData2 failed SIG1 %d SIG2 %d Size %d\n", words[0], words[1],
                            words[2]);
        return FailHandshake(2);
    }
    DebugConsole.Output("ProcessZVSHandshakeData2 returning true %d\n", id);
    DebugConsole.Output("Socket(%d): Handshake completed.\n", id);
    return DONE;
}

// What has come behind the block stays for Process. A server that refuses says less, and closes.
wzSocket::Progress wzSocket::ReadExact(std::span<uint8_t> block) {
    if (webClient) {
        webClient->Update();
        const std::optional<WebSocketFrame> message = webClient->Receive();
        if (!message) return webClient->IsClosed() ? FAILED : IN_PROGRESS;
        if (message->payload.size() != block.size()) return FAILED;
        std::ranges::copy(message->payload, block.begin());
        return DONE;
    }
    if (received.Size() < block.size()) Receive(received);
    if (received.Size() < block.size()) return peerHasEnded ? FAILED : IN_PROGRESS;
    std::ranges::copy(received.Bytes().first(block.size()), block.begin());
    received.Consume(block.size());
    return DONE;
}

wzSocket::Progress wzSocket::FailHandshake(int step) {
    DebugConsole.Output("Socket(%d): Handshake step %d failed (format mismatch).\n", id, step);
    return FAILED;
}

wzSocket::Progress wzSocket::CheckHandshakeTime(int step) {
    if (!ConnectTimedOut()) return IN_PROGRESS;
    DebugConsole.Output("Socket(%d): Handshake step %d timed out (start=%" PRId64 ", now=%" PRId64 ").\n", id,
                        step, connectStart, Timing_Time());
    return FAILED;
}

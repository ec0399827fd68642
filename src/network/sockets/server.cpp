#include "network/sockets/server.h"

#include <algorithm>

#include "core/consoles.h"
#include "core/scoped_change.h"
#include "network/async_events.h"
#include "network/protocol.h"
#include "network/sockets/network_events.h"
#include "network/sockets/socket_table.h"
#include "network/upcalls.h"
#include "network/websocket/upgrade.h"

namespace {

constexpr int MOST_ACCEPTS_A_FRAME = 256;
constexpr int PACKET_BUFFER_SIZE = 131'072;
constexpr size_t CHECKED_OF_REPLY = 12; // its last word means nothing

void Refuse(std::unique_ptr<wzSocket> client) {
    DebugConsole.Output("Client Refused: %s\n", client->address.c_str());
    if (client->Send(BytesOfText(REFUSAL)) < 0) DebugConsole.Output("send error\n");
    Socket_LetGo(std::move(client));
}

} // namespace

// --- starting and ending ---

int wzServer::Start(int32_t type, int port, int limit, bool forDebugger, uint32_t address) {
    Close();
    clientLimit = limit;
    if (type == SOCKET_BLUETOOTH || type > SOCKET_WEB_SECURE) return -1;
    auto socket = std::make_unique<wzSocket>(type);
    socket->debugConnection = forDebugger;
    socket->Configure();
    if (!socket->handle.IsOpen()) {
        DebugConsole.Output("Error: Can't open main server socket\n");
        return -1;
    }
    if (socket->Bind({address, uint16_t(port)}) < 0) {
        DebugConsole.Output("cannot bind port %d\n", port);
        return -1;
    }
    if (socket->IsStream() && socket->Listen() < 0) {
        DebugConsole.Output("cannot listen on selected port\n");
        return -1;
    }
    socket->port = socket->handle.LocalAddress().value_or(HostAddress{}).port; // the system's choice for 0
    listener = std::move(socket);
    return 0;
}

void wzServer::SetId(int32_t serverId) { id = listener->id = serverId; }

void wzServer::Close() {
    ScopedLock lock(SocketMutex);
    for (const auto& client : clients)
        client->state = CLIENT_CLOSED;
    LetClosedGo();
    listener.reset();
}

void wzServer::RemoveClient(wzSocket& client) {
    ScopedLock lock(SocketMutex);
    client.state = CLIENT_CLOSED;
    LetClosedGo();
}

void wzServer::LetClosedGo() {
    const auto closed = std::stable_partition(
        clients.begin(), clients.end(), [](const auto& client) { return client->state != CLIENT_CLOSED; });
    for (auto client = closed; client != clients.end(); ++client) {
        Socket_RemoveAccepted((*client)->id);
        Socket_LetGo(std::move(*client));
    }
    clients.erase(closed, clients.end());
}

// --- every frame ---

void wzServer::Process() {
    ScopedLock lock(SocketMutex);
    // A command of the debugger may run game code, which looks for further commands.
    if (!listener || processing) return;
    const ScopedChange busy(processing, true);
    if (listener->IsStream()) {
        ProcessTCP();
    } else {
        listener->ProcessUDP();
    }
}

// Those who leave go first, and make room for those who come.
void wzServer::ProcessTCP() {
    watches.clear();
    for (const auto& client : clients)
        watches.push_back({&client->handle});
    watches.push_back({&listener->handle});
    Socket_LogLastError(HostSocket::FindReadable(watches));

    for (size_t index = 0; index < clients.size(); ++index)
        Serve(*clients[index], watches[index].ready);
    LetClosedGo();
    if (watches.back().ready) AcceptWaiting();
}

void wzServer::Serve(wzSocket& client, bool readable) {
    client.SendRest();
    const bool ended = (readable || client.HasBacklog()) && !client.Process();
    if (client.state == CLIENT_CLOSED) return;
    if (ended || (client.state != CLIENT_CONNECTED && client.ConnectTimedOut())) {
        ReportLeaving(client);
        client.state = CLIENT_CLOSED;
    }
}

// Nobody hears of the end of a client of whom nobody has heard.
void wzServer::ReportLeaving(const wzSocket& client) {
    DebugConsole.Output("Client(%d) Disconnected: %s\n", client.id, client.address.c_str());
    if (client.state != CLIENT_CONNECTED) return;
    if (client.debugConnection) {
        Debug_OnDisconnected();
    } else {
        Network_PostConnectEvent(id, client, false);
    }
}

// --- new clients ---

void wzServer::AcceptWaiting() {
    for (int count = 0; count < MOST_ACCEPTS_A_FRAME; ++count) {
        std::unique_ptr<wzSocket> accepted = listener->Accept();
        if (!accepted) return;
        if (!FindPlace(*accepted)) {
            Refuse(std::move(accepted));
            continue;
        }
        wzSocket& client = *clients.emplace_back(std::move(accepted));
        client.owner = this;
        DebugConsole.Output("Client(%d) Connected: %s\n", client.id, client.address.c_str());
        if (client.IsWebSocket()) {
            client.state = CLIENT_UPGRADE_AWAITED;
        } else {
            Welcome(client);
        }
        if (client.state == CLIENT_CLOSED) RemoveClient(client);
    }
}

bool wzServer::FindPlace(wzSocket& client) {
    if (ClientCount() >= clientLimit && !MakeRoom()) return false;
    if (!client.debugConnection) return Socket_AddAccepted(client);
    client.packetBuffer = std::make_unique<Buffer_Standard>(PACKET_BUFFER_SIZE, buffer_grow, 1);
    return true;
}

// One who is only here for an answer goes first: it may be the newcomer, who joins again.
bool wzServer::MakeRoom() {
    const auto done = std::ranges::find_if(clients, [](const auto& client) { return client->PeerIsDone(); });
    if (done == clients.end()) return false;
    ReportLeaving(**done);
    RemoveClient(**done);
    return true;
}

void wzServer::Welcome(wzSocket& client) {
    if (raw) return Admit(client);
    client.state = CLIENT_GREETED;
    if (client.SendMessage(BytesOfText(GREETING)) >= 0) return;
    DebugConsole.Output("send error\n");
    client.state = CLIENT_CLOSED;
}

void wzServer::Admit(wzSocket& client) {
    client.state = CLIENT_CONNECTED;
    if (client.debugConnection) {
        Debug_OnConnected();
    } else {
        Network_PostConnectEvent(id, client, true);
        client.lastEvent = AsyncEventsPosted;
    }
}

// --- what clients send ---

size_t wzServer::AcceptWebSocket(wzSocket& client, ByteSpan bytes) {
    const WebSocketUpgrade upgrade = WebSocket_ReadRequest(TextOfBytes(bytes));
    if (upgrade.refusal) {
        DebugConsole.Output("Socket(%d): WS handshake failed (%s).\n", client.id, upgrade.refusal);
        if (upgrade.refusal == NOT_A_REQUEST)
            DebugConsole.Output("Request data:%s\n", WebSocket_ShowRequest(bytes).c_str());
        client.state = CLIENT_CLOSED;
    } else if (upgrade.length > 0) {
        client.Send(BytesOfText(upgrade.answer));
        client.speaksFrames = true;
        DebugConsole.Output("Socket(%d): WebSocket handshake completed, switching to WS protocol.\n",
                            client.id);
        Welcome(client);
    }
    return upgrade.length;
}

size_t wzServer::AcceptReply(wzSocket& client, ByteSpan bytes) {
    if (!Bytes_BeginAlike(bytes, ByteSpan(HANDSHAKE_REPLY).first(CHECKED_OF_REPLY))) {
        DebugConsole.Output("ERROR: login failed\n");
        client.state = CLIENT_CLOSED;
        return 0;
    }
    if (bytes.size() < HANDSHAKE_REPLY.size()) return 0;
    client.SendMessage(HANDSHAKE_ANSWER);
    Admit(client);
    return HANDSHAKE_REPLY.size();
}

void wzServer::HandleData(wzSocket& client, ByteSpan packet, MessageType message) {
    if (!client.debugConnection || !Packet_IsForDebugger(packet)) {
        client.Deliver(packet, message);
        // A game that the debugger has stopped runs no events, and has to notice when its debugger is gone.
        if (!client.debugConnection) client.lastEvent = AsyncEventsPosted;
        return;
    }
    client.packetBuffer->Seek(BUFFER_SEEK_START, 0);
    ProcessDebugPacket(client, packet);
}

// The network_* functions. Mistakes of game code are runtime errors; failures of the network are answers.
#include <algorithm>
#include <optional>

#include "data/buffers/buffer_table.h"
#include "network/builtin_tables.h"
#include "network/sockets/host_names.h"
#include "network/sockets/reliable_udp.h"
#include "network/sockets/socket_table.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"

namespace {

using Text = std::string_view; // of an argument, which ends in a zero byte

int Refuse(const char* message) {
    Error_Raise("%s", message);
    return -1;
}

// --- making and destroying ---

int CreateSocket(int32_t type) {
    if (type == SOCKET_BLUETOOTH) return Refuse("Error: Bluetooth not yet implemented");
    if (!Socket_HasFreeSlot()) return Refuse("Cannot allocate any more sockets");
    auto socket = std::make_unique<wzSocket>(type);
    if (socket->ReadsDatagrams()) socket->CreateHandle();
    return Socket_Add(std::move(socket));
}

int CreateSocketWithPort(int32_t type, int32_t port) {
    ScopedLock lock(SocketMutex);
    const int index = CreateSocket(type);
    wzSocket* socket = Socket_Get(index);
    if (!socket) return -1;
    if (!socket->handle.IsOpen()) socket->CreateHandle();
    if (type == SOCKET_TCP_UNBOUND || socket->Bind({HostAddress::ANY, uint16_t(port)}) == 0) return index;
    FreeSocket(index);
    return -1;
}

template<bool Raw> int Network_CreateServer(int32_t type, int32_t port, int32_t limit) {
    if (limit > MOST_CLIENTS) {
        Error_Raise("Maximum number of clients for server must be less than %d on this platform",
                    MOST_CLIENTS);
        return -1;
    }
    if (limit < 1) return Refuse("Maximum number of clients for server cannot be less than 1");
    if (type == SOCKET_BLUETOOTH) return Refuse("Error: Bluetooth not yet implemented");
    if (type == SOCKET_WEB_SECURE) return Refuse("Error: WSS not yet implemented");
    if (!Socket_HasFreeSlot()) return Refuse("Cannot allocate anymore sockets");
    auto server = std::make_unique<wzServer>(Raw);
    return server->Start(type, port, limit) == 0 ? Socket_AddServer(std::move(server)) : -1;
}

// --- connecting ---

// Null for a server's client too: its connection is the server's business.
wzSocket* SocketToConnect(int32_t index) {
    if (index < 0 || index >= SOCKET_SLOTS) Error_Raise("Illegal socket index");
    wzSocket* socket = Socket_Get(index);
    return socket && !socket->owner ? socket : nullptr;
}

int Connect(int32_t index, Text url, int32_t port) {
    ScopedLock lock(SocketMutex);
    wzSocket* socket = SocketToConnect(index);
    return socket ? socket->ConnectWrap(url.data(), port, true) : -1;
}

int ConnectRaw(int32_t index, Text url, int32_t port) {
    ScopedLock lock(SocketMutex);
    wzSocket* socket = SocketToConnect(index);
    if (!socket) return -1;
    return socket->IsWebSocket() ? socket->ConnectWrap(url.data(), port, false)
                                 : socket->Connect(url.data(), port);
}

template<bool Handshake> int ConnectAsync(int32_t index, Text url, int32_t port) {
    ScopedLock lock(SocketMutex);
    wzSocket* socket = SocketToConnect(index);
    if (!socket) return -1;
    const bool before = std::exchange(g_network_async_connect, true);
    const int result = socket->ConnectWrap(url.data(), port, Handshake);
    g_network_async_connect = before;
    return result < 0 ? -1 : index;
}

template<auto Function>
void WithThreeArguments(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc == 3) return PlainRoutine<Function>(result, nullptr, nullptr, argc, args);
    result = RValue::Real(Refuse("Illegal argument count"));
}

// --- sending ---

// Answers what `send` answers, or -1 when there is nothing to send or nothing to send it with.
template<class Send> int SendBuffer(int32_t index, int32_t bufferIndex, int32_t size, Send send) {
    ScopedLock lock(SocketMutex);
    wzSocket* socket = Socket_GetSender(index);
    const IBuffer* buffer = Buffer_Get(bufferIndex);
    if (!socket || !buffer || size < 0) return -1;
    return send(*socket, ByteSpan(buffer->data, std::min(size, buffer->size)));
}

int SendPacket(int32_t index, int32_t buffer, int32_t size) {
    return SendBuffer(index, buffer, size, [](wzSocket& socket, ByteSpan bytes) {
        if (socket.IsConnecting()) return -1; // the server takes nothing but the handshake yet
        return socket.IsWebSocket() ? socket.SendWebSocket(bytes, true, false) : socket.SendPacket(bytes);
    });
}

enum SendOption { network_send_binary = 1, network_send_text = 2 };

void F_SendRaw(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const int32_t index = Arg_GetInt32(args, 0), buffer = Arg_GetInt32(args, 1), size = Arg_GetInt32(args, 2);
    const int32_t options = argc > 3 ? Arg_GetInt32(args, 3) : 0;
    const bool binary = options & network_send_binary, text = options & network_send_text;
    if (binary && text)
        Error_Raise("network_send_raw() - Invalid combined use of network_send_binary and network_send_text");
    if (options > (network_send_binary | network_send_text))
        Error_Raise("network_send_raw() - Invalid 'options' parameter");
    result = RValue::Real(SendBuffer(index, buffer, size, [=](wzSocket& socket, ByteSpan bytes) {
        if (socket.IsConnecting()) return -1;
        if (socket.IsWebSocket()) return socket.SendWebSocket(bytes, false, text);
        if (binary || text)
            Error_Raise("network_send_raw() - Invalid use of %s option with non-WebSocket socket",
                        binary ? "network_send_binary" : "network_send_text");
        return socket.Send(bytes);
    }));
}

int SendBroadcast(int32_t index, int32_t port, int32_t buffer, int32_t size) {
    if (!Buffer_Get(buffer)) return Refuse("Illegal Buffer ID");
    return SendBuffer(index, buffer, size, [=](wzSocket& socket, ByteSpan bytes) {
        const int result = socket.Broadcast(port, bytes);
        return result < 0 ? result : static_cast<int>(bytes.size());
    });
}

template<bool Framed>
int Network_SendUDP(int32_t index, Text url, int32_t port, int32_t buffer, int32_t size) {
    return SendBuffer(index, buffer, size, [=](wzSocket& socket, ByteSpan bytes) {
        if (Framed && socket.reliable) return Rely_Send(index, url.data(), port, bytes);
        return socket.SendTo(url.data(), port, bytes, Framed);
    });
}

// --- names and settings ---

std::string Socket_ResolveText(Text host) {
    ScopedLock lock(SocketMutex);
    HostLookup found{HostLookup::UNDER_WAY};
    while (found.state == HostLookup::UNDER_WAY)
        found = HostName_LookUp(host.data(), 0, -1);
    return found.state == HostLookup::FOUND ? found.address.Text() : "";
}

int SetTimeout(int32_t index, int32_t readMilliseconds, int32_t writeMilliseconds) {
    ScopedLock lock(SocketMutex);
    wzSocket* socket = Socket_GetSender(index);
    return socket ? socket->SetTimeouts(readMilliseconds, writeMilliseconds) : 0;
}

void SetReliable(int32_t index, bool on) {
    if (Socket_GetServer(index))
        Error_Raise("unable to %s reliable UDP on a server it must be a socket", on ? "enable" : "disable");
    if (wzSocket* socket = Socket_Get(index)) socket->reliable = on;
}

enum ConfigOption { CONNECT_TIMEOUT, ASYNC_CONNECT, ENABLE_RELIABLE, DISABLE_RELIABLE, ABORTIVE_CLOSE };

void F_SetConfig(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    ScopedLock lock(SocketMutex);
    result = RValue::Real(0);
    switch (const int32_t option = Arg_GetInt32(args, 0)) {
    case CONNECT_TIMEOUT:
        g_network_connect_timeout = Arg_GetInt32(args, 1);
        break;
    case ASYNC_CONNECT:
        g_network_async_connect = Arg_GetBool(args, 1);
        break;
    case ENABLE_RELIABLE:
    case DISABLE_RELIABLE:
        SetReliable(Arg_GetInt32(args, 1), option == ENABLE_RELIABLE);
        break;
    case ABORTIVE_CLOSE:
        if (wzSocket* socket = Socket_GetSender(Arg_GetInt32(args, 1)))
            result = RValue::Real(socket->SetAbortiveClose());
        break;
    default:
        result = RValue::Real(Refuse("network_set_config : unknown parameter"));
    }
}

constexpr BuiltinRow TABLE[] = {
    {"network_create_socket", PlainRoutine<CreateSocket>, 1},
    {"network_create_socket_ext", PlainRoutine<CreateSocketWithPort>, 2},
    {"network_create_server", PlainRoutine<Network_CreateServer<false>>, 3},
    {"network_create_server_raw", PlainRoutine<Network_CreateServer<true>>, 3},
    {"network_connect", WithThreeArguments<Connect>, 3},
    {"network_connect_raw", PlainRoutine<ConnectRaw>, 3},
    {"network_connect_async", WithThreeArguments<ConnectAsync<true>>, 3},
    {"network_connect_raw_async", PlainRoutine<ConnectAsync<false>>, 3},
    {"network_send_packet", PlainRoutine<SendPacket>, 3},
    {"network_send_raw", F_SendRaw, -1},
    {"network_send_broadcast", PlainRoutine<SendBroadcast>, 4},
    {"network_send_udp", PlainRoutine<Network_SendUDP<true>>, 5},
    {"network_send_udp_raw", PlainRoutine<Network_SendUDP<false>>, 5},
    {"network_resolve", PlainRoutine<Socket_ResolveText>, 1},
    {"network_destroy", PlainRoutine<FreeSocket>, 1},
    {"network_set_timeout", PlainRoutine<SetTimeout>, 3},
    {"network_set_config", F_SetConfig, 2},
};

} // namespace

BuiltinTable Network_Builtins() { return TABLE; }

#include "network/sockets/network_events.h"

#include <algorithm>
#include <atomic>

#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "network/async_events.h"

namespace {

constexpr int PACKETS_A_FRAME = 10'240; // of all sockets together
constexpr int LEAST_SHARE = 16;
// Events pile up only while none are run, as during a blocking connect.
constexpr int MOST_WAITING_PACKETS = 50'000;
constexpr int64_t MOST_WAITING_BYTES = 64 << 20;

std::atomic<int> WaitingPackets = 0;
std::atomic<int64_t> WaitingBytes = 0;

// Tells of a connection, and comes to nothing when the socket has another one by then, which game code would
// take it for. Its map is made only when its turn has come. Thousands wait in a busy frame, and a map takes
// 4 KB.
class ConnectionEvent : public HTTP_REQ_CONTEXT {
  protected:
    ConnectionEvent(const wzSocket& socket, SharedConnection connection)
        : HTTP_REQ_CONTEXT(nullptr, 0, Complete, nullptr, nullptr, true), socketId(socket.id),
          port(socket.port), address(socket.address), connection(std::move(connection)) {}

    virtual int MakeMap() = 0;

    const int32_t socketId;
    const int32_t port;
    const std::string address;

  private:
    static int Complete(HTTP_REQ_CONTEXT* request, void*, int32_t& map) {
        auto& event = *static_cast<ConnectionEvent*>(request);
        if (event.connection && event.connection->isOver) return 0;
        map = event.MakeMap();
        return ASYNC_NETWORKING;
    }

    const SharedConnection connection; // null: the event holds whatever the socket does
};

class ConnectResultEvent final : public ConnectionEvent {
  public:
    ConnectResultEvent(const wzSocket& socket, bool succeeded)
        : ConnectionEvent(socket, socket.connection), succeeded(succeeded) {
        status = REQUEST_FINISHED; // from here on the main thread may delete it
    }

  private:
    int MakeMap() override {
        return DsMap_CreateWithValues({{"type", int(NETWORK_CONNECT_RESULT)},
                                       {"socket", socketId},
                                       {"id", socketId},
                                       {"succeeded", succeeded},
                                       {"ip", address.c_str()},
                                       {"port", port}});
    }

    const bool succeeded;
};

class DataEvent final : public ConnectionEvent {
  public:
    DataEvent(const wzSocket& socket, ByteSpan bytes, MessageType message)
        : ConnectionEvent(socket, socket.type == SOCKET_UDP ? nullptr : socket.connection), message(message),
          payload(std::make_unique<Buffer_Standard>(int(bytes.size()), buffer_fixed, 1)),
          size(payload->size) {
        std::copy_n(bytes.data(), size, payload->data);
        payload->usedSize = size;
        payload->belongsToEvent = true;
        ++WaitingPackets;
        WaitingBytes += size;
        status = REQUEST_FINISHED;
    }
    ~DataEvent() override {
        --WaitingPackets;
        WaitingBytes -= size;
        AsyncEvent_FreeBuffer(buffer);
    }

  private:
    int MakeMap() override {
        buffer = Buffer_Add(std::move(payload));
        const int map = DsMap_CreateWithValues({{"type", int(NETWORK_DATA)},
                                                {"id", socketId},
                                                {"buffer", buffer},
                                                {"size", size},
                                                {"ip", address.c_str()},
                                                {"port", port}});
        if (message != MESSAGE_NONE) DsMap_AddReal(map, "message_type", message);
        return map;
    }

    const MessageType message;
    std::unique_ptr<IBuffer> payload;
    const int32_t size;
    int32_t buffer = -1;
};

} // namespace

void Network_PostConnectEvent(int serverId, const wzSocket& client, bool connected) {
    AsyncEvent_Post(DsMap_CreateWithValues({{"type", int(connected ? NETWORK_CONNECT : NETWORK_DISCONNECT)},
                                            {"id", serverId},
                                            {"socket", client.id},
                                            {"port", client.port},
                                            {"other_port", client.otherPort},
                                            {"ip", client.address.c_str()}}),
                    ASYNC_NETWORKING);
}

void Network_PostConnectResult(const wzSocket& socket, bool succeeded) {
    new ConnectResultEvent(socket, succeeded); // the list owns it
}

void Network_PostDataEvent(const wzSocket& socket, ByteSpan payload, MessageType message) {
    new DataEvent(socket, payload, message);
}

int Network_EventAllowance() {
    if (WaitingPackets >= MOST_WAITING_PACKETS || WaitingBytes >= MOST_WAITING_BYTES) return 0;
    return std::max(PACKETS_A_FRAME - WaitingPackets, LEAST_SHARE);
}

#include "network/network_test.h"

#include <chrono>
#include <thread>

#include "core/consoles.h"
#include "core/start_value.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "network/async_events.h"
#include "network/game_event.h"
#include "network/http/http_requests.h"
#include "network/sockets/socket_table.h"
#include "network/upcalls.h"

void Run_DispatchAsyncEvent(int kind) { GameEvent(kind); }

namespace {

std::map<std::string, std::string> TextsOf(int map) {
    std::map<std::string, std::string> texts;
    for (const CDS_MapEntry& entry : *DsMap_Get(map))
        texts[RValue_GetText(entry.key)] =
            RValue_GetKind(entry.value) == VALUE_STRING ? RValue_GetText(entry.value) : Show(entry.value);
    return texts;
}

NetworkEvent LoadedEvent() {
    NetworkEvent event{TextsOf(AsyncLoadMap)};
    if (event.values.contains("response_headers")) event.headers = TextsOf(event.Number("response_headers"));
    if (event.values.contains("buffer")) {
        const IBuffer* buffer = Buffer_Get(event.Number("buffer"));
        EXPECT_EQ(buffer->size, event.Number("size"));
        event.data = TextOfBytes({buffer->data, size_t(buffer->size)});
    }
    return event;
}

} // namespace

std::string NetworkEvent::Show(std::initializer_list<const char*> keys) const {
    std::string text;
    for (const char* key : keys)
        text += " " + (*this)[key];
    return text.substr(1);
}

std::string Pattern(size_t size, int seed) {
    std::string period(251, '\0'), bytes;
    for (size_t index = 0; index < period.size(); ++index)
        period[index] = char(1 + (index * 7 + seed) % 251);
    while (bytes.size() < size)
        bytes += period;
    return bytes.substr(0, size);
}

std::string Packet(const std::string& payload) {
    return Text(BytesOfWords(0xDEADC0DE, 12, payload.size())) + payload;
}

std::string Frame(int firstByte, const std::string& payload, bool masked) {
    const size_t size = payload.size();
    std::string frame{char(firstByte), char((masked ? 0x80 : 0) | (size < 126     ? size
                                                                   : size < 65536 ? 126
                                                                                  : 127))};
    for (int byte = size < 126 ? 0 : size < 65536 ? 2 : 8; byte-- > 0;)
        frame += char(size >> 8 * byte);
    if (!masked) return frame + payload;
    frame += "mask";
    for (size_t index = 0; index < size; ++index)
        frame += char(payload[index] ^ "mask"[index % 4]);
    return frame;
}

std::vector<std::string> DataOf(const NetworkEvents& events) {
    std::vector<std::string> data;
    for (const NetworkEvent& event : events)
        data.push_back(event.data);
    return data;
}

// --- the game ---

NetworkTest::NetworkTest() {
    setenv("no_proxy", "*", 1);
    Debug_SetConsoleForwarding(true);
    TakeLog();
    GameEvent = [this](int kind) {
        const NetworkEvent event = LoadedEvent();
        EXPECT_EQ(kind, event.values.contains("filename") ? ASYNC_IMAGE_LOADED
                        : event.values.contains("url")    ? ASYNC_HTTP
                                                          : ASYNC_NETWORKING);
        (event["status"] == "1" ? progress : events).push_back(event);
    };
}

NetworkTest::~NetworkTest() {
    Http_StopAll();
    FreeAllSockets();
    Socket_AwaitLeaving();
    AsyncEvent_FreeAll();
    Buffer_FreeAll();
    DS_FreeAll();
    StartValue::PutAllBack();
    Debug_SetConsoleForwarding(false);
}

int NetworkTest::Ask(const char* function, const std::vector<Value>& arguments) {
    return static_cast<int>(Call(function, arguments).real);
}

int NetworkTest::BufferOf(const std::string& bytes) {
    const int buffer = Buffer_Create(int(bytes.size()), buffer_grow, 1);
    Buffer_Get(buffer)->WriteBlock(bytes.data(), 1, int64_t(bytes.size()));
    return buffer;
}

int NetworkTest::PortOf(int socket) { return Socket_GetSender(socket)->handle.LocalAddress()->port; }

// Bound, so that nobody else gets it, and never listening.
int NetworkTest::ClosedPort() {
    static HostSocket socket;
    if (!socket.IsOpen()) {
        EXPECT_TRUE(socket.Open(HostSocket::TCP) && socket.Bind({HostAddress::LOOPBACK}));
    }
    return socket.LocalAddress()->port;
}

void NetworkTest::RunFrame() {
    Network_Update();
    AsyncEvent_Process();
}

void NetworkTest::RunUntil(const std::function<bool()>& condition) {
    using namespace std::chrono;
    for (const auto deadline = steady_clock::now() + 90s; !condition(); std::this_thread::sleep_for(100us)) {
        if (steady_clock::now() > deadline) throw std::runtime_error("waited in vain");
        RunFrame();
    }
}

void NetworkTest::Settle() {
    RunUntil([frames = 0]() mutable { return ++frames > 10; });
}

NetworkEvents NetworkTest::Await(size_t count) {
    RunUntil([&] { return events.size() >= count; });
    NetworkEvents first(events.begin(), events.begin() + count);
    events.erase(events.begin(), events.begin() + count);
    return first;
}

std::string NetworkTest::TakeLog() { return Debug_TakeConsoleText(); }

// --- peers ---

NetworkTest::Peer NetworkTest::Bound(HostSocket::Kind kind) {
    HostSocket socket;
    EXPECT_TRUE(socket.Open(kind) && socket.Bind({HostAddress::LOOPBACK}));
    EXPECT_TRUE(kind == HostSocket::UDP || socket.Listen());
    return {this, std::move(socket)};
}

NetworkTest::Peer::Peer(NetworkTest* test, int port) : test(test) {
    EXPECT_TRUE(socket.Open(HostSocket::TCP) && socket.SetNoDelay() &&
                socket.StartConnect({HostAddress::LOOPBACK, uint16_t(port)}));
    EXPECT_EQ(socket.PollConnected(60'000), HostSocket::CONNECTED);
}

NetworkTest::Peer NetworkTest::Peer::Accept() {
    HostSocket client;
    HostAddress address;
    test->RunUntil([&] { return bool(socket.Accept(client, address)); });
    return {test, std::move(client)};
}

void NetworkTest::Peer::Send(const std::string& bytes) {
    ByteQueue unsent;
    unsent.Append(BytesOfText(bytes));
    test->RunUntil([&] { return !unsent.SendTo(socket) || unsent.IsEmpty(); });
}

std::string NetworkTest::Peer::Read(size_t count) {
    std::string bytes;
    test->RunUntil([&] {
        uint8_t block[65536];
        while (bytes.size() < count) {
            const HostMoved got = socket.Receive({block, std::min(sizeof block, count - bytes.size())});
            if (got.count == 0) return !got.WouldBlock();
            bytes += TextOfBytes({block, got.count});
        }
        return true;
    });
    return bytes;
}

void NetworkTest::Peer::Greet() {
    EXPECT_EQ(Read(18), GREETING);
    Send(Text(HANDSHAKE_REPLY));
    EXPECT_EQ(Read(12), Text(HANDSHAKE_ANSWER));
}

void NetworkTest::Peer::SendTo(int port, const std::string& datagram) {
    EXPECT_TRUE(socket.SendTo({HostAddress::LOOPBACK, uint16_t(port)}, BytesOfText(datagram)));
}

std::optional<std::string> NetworkTest::Peer::TakeDatagram() {
    uint8_t block[65536];
    HostAddress sender;
    const HostMoved got = socket.ReceiveFrom(block, sender);
    if (!got) return std::nullopt;
    return std::string(TextOfBytes({block, got.count}));
}

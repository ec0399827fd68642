#include "network/sockets/reliable_udp.h"

#include <algorithm>
#include <list>
#include <map>
#include <unordered_map>

#include "core/byte_reader.h"
#include "core/consoles.h"
#include "core/hashes.h"
#include "core/time/timing.h"
#include "network/protocol.h"
#include "network/sockets/socket_table.h"

namespace {

// A packet: the checksum of all that follows it, the type in a word of its own, the id, the payload.
enum RelyType : uint8_t { RELY_UNRELIABLE = 0, RELY_DATA = 1, RELY_ACKNOWLEDGEMENT = 2 };
constexpr size_t CHECKSUM_SIZE = 4, UNRELIABLE_HEADER_SIZE = 8;
constexpr int HEADER_SIZE = 12;

constexpr int REMEMBERED_IDS = 255;
constexpr int64_t ACKNOWLEDGE_AFTER = 1'000'000, RESEND_AFTER = 3'000'000; // microseconds

// Anybody can pose as ever new senders, and a peer that has gone never acknowledges anything. Beyond these,
// what has waited longest is given up.
constexpr size_t MOST_PEERS = 4096;
constexpr size_t MOST_RESENDS = 65'536, MOST_RESEND_BYTES = 32 << 20;

uint32_t NextPacketId = 1;

uint32_t ChecksumOf(ByteSpan packet) {
    return CRC32_Buffer(packet.data() + CHECKSUM_SIZE, int32_t(packet.size() - CHECKSUM_SIZE));
}

// --- packets that wait for their acknowledgement ---

struct RelyResend {
    uint32_t id;
    int socket;
    std::string host;
    int port;
    std::vector<uint8_t> packet;
    int64_t lastSent;
};

int Rely_SendRaw(const RelyResend& resend) {
    wzSocket* socket = Socket_Get(resend.socket);
    return socket ? socket->SendTo(resend.host.c_str(), resend.port, resend.packet, false) : -1;
}

class ResendQueue {
  public:
    void Add(RelyResend resend) {
        bytes += resend.packet.size();
        const uint32_t id = resend.id;
        places[id] = queue.insert(queue.end(), std::move(resend));
        while (queue.size() > MOST_RESENDS || bytes > MOST_RESEND_BYTES)
            Free(queue.begin());
    }

    void Acknowledge(int socket, uint32_t id) {
        const auto found = places.find(id);
        if (found != places.end() && found->second->socket == socket) Free(found->second);
    }

    void ResendOne(int64_t now) {
        while (!queue.empty() && now - queue.front().lastSent > RESEND_AFTER) {
            if (Rely_SendRaw(queue.front()) >= 0) {
                queue.front().lastSent = now;
                return queue.splice(queue.end(), queue, queue.begin());
            }
            Free(queue.begin());
        }
    }

    void Forget(int socket) {
        for (auto place = queue.begin(); place != queue.end();)
            place = place->socket == socket ? Free(place) : std::next(place);
    }

  private:
    using Place = std::list<RelyResend>::iterator;

    Place Free(Place place) {
        bytes -= place->packet.size();
        places.erase(place->id);
        return queue.erase(place);
    }

    std::list<RelyResend> queue; // the one sent longest ago first
    std::unordered_map<uint32_t, Place> places;
    size_t bytes = 0;
};
auto& Resends = *new ResendQueue;

int SendReliably(int socket, std::string host, int port, RelyType type, ByteSpan payload) {
    RelyResend resend{NextPacketId++, socket, std::move(host), port, {}, Timing_Time()};
    std::vector<uint8_t>& packet = resend.packet;
    packet.resize(HEADER_SIZE + payload.size());
    std::ranges::copy(BytesOfWords(0, type, resend.id), packet.begin());
    std::ranges::copy(payload, packet.begin() + HEADER_SIZE);
    std::ranges::copy(BytesOfWords(ChecksumOf(packet)), packet.begin());
    const int result = Rely_SendRaw(resend);
    if (packet.size() <= UINT16_MAX) Resends.Add(std::move(resend)); // no datagram will ever hold more
    return result;
}

// --- senders ---

struct PeerKey {
    int socket;
    HostAddress address;
    auto operator<=>(const PeerKey&) const = default;
};

struct RelyPeer {
    std::array<uint32_t, REMEMBERED_IDS> ids{}; // a ring
    int firstWaiting = 0;                       // for its acknowledgement
    int next = 0;
    int64_t lastAcknowledgement = Timing_Time();

    int Waiting() const { return (next - firstWaiting + REMEMBERED_IDS) % REMEMBERED_IDS; }

    void SendAcks(const PeerKey& key) {
        if (Waiting() == 0) return;
        ByteQueue waiting;
        for (; firstWaiting != next; firstWaiting = (firstWaiting + 1) % REMEMBERED_IDS)
            waiting.Append(BytesOfWords(ids[firstWaiting]));
        SendReliably(key.socket, key.address.Text(), key.address.port, RELY_ACKNOWLEDGEMENT, waiting.Bytes());
        lastAcknowledgement = Timing_Time();
    }
};
auto& Peers = *new std::map<PeerKey, RelyPeer>;

void ForgetQuietestPeer() {
    Peers.erase(
        std::ranges::min_element(Peers, {}, [](auto& peer) { return peer.second.lastAcknowledgement; }));
}

// False for a duplicate.
bool Rely_RecordReceived(const PeerKey& key, uint32_t id) {
    const bool known = Peers.contains(key);
    if (!known && Peers.size() == MOST_PEERS) ForgetQuietestPeer();
    RelyPeer& peer = Peers[key];
    if (known && std::ranges::find(peer.ids, id) != peer.ids.end()) {
        DebugConsole.Output("Already received packet %d from %s:%d\n", id, key.address.Text().c_str(),
                            key.address.port);
        return false;
    }
    peer.ids[peer.next] = id;
    peer.next = (peer.next + 1) % REMEMBERED_IDS;
    if (peer.Waiting() == REMEMBERED_IDS - 1) peer.SendAcks(key);
    return true;
}

} // namespace

int Rely_Send(int socket, const char* host, int port, ByteSpan payload) {
    const int sent = SendReliably(socket, host, port, RELY_DATA, payload);
    return sent >= 0 && sent <= HEADER_SIZE ? -4 : sent - HEADER_SIZE;
}

std::optional<ByteSpan> Rely_Unwrap(int socket, ByteSpan datagram, HostAddress sender) {
    if (datagram.size() < UNRELIABLE_HEADER_SIZE) return std::nullopt;
    ByteReader reader(datagram, "reliable packet");
    if (reader.ReadUInt32() != ChecksumOf(datagram)) {
        DebugConsole.Output("RELY: crc on incoming packet from %s:%d does not match, discarding!\n",
                            sender.Text().c_str(), sender.port);
        return std::nullopt;
    }
    const auto type = static_cast<uint8_t>(reader.ReadUInt32());
    if (type == RELY_UNRELIABLE) return datagram.subspan(reader.Position());
    if (type != RELY_DATA && type != RELY_ACKNOWLEDGEMENT) {
        DebugConsole.Output("RELY: malformed packet from %s:%d (unknown type).  discarding!\n",
                            sender.Text().c_str(), sender.port);
        return std::nullopt;
    }
    if (datagram.size() < HEADER_SIZE || !Rely_RecordReceived({socket, sender}, reader.ReadUInt32()))
        return std::nullopt;
    if (type == RELY_DATA) return datagram.subspan(reader.Position());
    while (reader.Remaining() >= sizeof(uint32_t))
        Resends.Acknowledge(socket, reader.ReadUInt32());
    return std::nullopt;
}

void Rely_RunTimers() {
    const int64_t now = Timing_Time();
    for (auto& [key, peer] : Peers)
        if (now - peer.lastAcknowledgement > ACKNOWLEDGE_AFTER) peer.SendAcks(key);
    Resends.ResendOne(now);
}

void Rely_ForgetSocket(int socket) {
    Peers.erase(Peers.lower_bound({socket}), Peers.lower_bound({socket + 1}));
    Resends.Forget(socket);
}

void Rely_Reset() { NextPacketId = 1; }

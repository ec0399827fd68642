#include "network/sockets/reliable_udp.h"

#include <algorithm>
#include <deque>
#include <list>
#include <map>
#include <random>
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

// For a dozen seconds of ten packets a frame. A packet whose acknowledgement is lost comes again after three,
// and when hundreds do, the last of them some seconds later still.
constexpr size_t REMEMBERED_PACKETS = 8192;
constexpr size_t MOST_IN_ACKNOWLEDGEMENT = 254;
constexpr int64_t ACKNOWLEDGE_AFTER = 1'000'000, RESEND_AFTER = 3'000'000; // microseconds

// Anybody can pose as ever new senders, and a peer that has gone never acknowledges anything. Beyond these,
// what has waited longest is given up.
constexpr size_t MOST_PEERS = 512;
constexpr size_t MOST_RESENDS = 65'536, MOST_RESEND_BYTES = 32 << 20;

// Every run begins elsewhere. Its peers may still know the last run's ids, and would drop as duplicates what
// comes from the same port under the same ones.
uint32_t NextPacketId() {
    static uint32_t next = 1 + std::random_device()() % (1U << 30);
    return next++;
}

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
    RelyResend resend{NextPacketId(), socket, std::move(host), port, {}, Timing_Time()};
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

class RelyPeer {
  public:
    // False for a duplicate. A packet that comes again is the same to the last byte: another one of the same
    // id is from a game that was started anew, and counts its packets from 1 again, as older ones do.
    bool Remember(uint32_t id, uint32_t checksum) {
        const auto [place, isNew] = checksums.try_emplace(id, checksum);
        if (!isNew && place->second == checksum) return false;
        if (!isNew) {
            checksums = {{id, checksum}};
            ids.clear();
            waiting.clear();
        }
        ids.push_back(id);
        waiting.push_back(id);
        if (ids.size() > REMEMBERED_PACKETS) {
            checksums.erase(ids.front());
            ids.pop_front();
        }
        return true;
    }

    bool IsFull() const { return waiting.size() == MOST_IN_ACKNOWLEDGEMENT; }

    void SendAcks(const PeerKey& key) {
        if (waiting.empty()) return;
        ByteQueue payload;
        for (const uint32_t id : std::exchange(waiting, {}))
            payload.Append(BytesOfWords(id));
        SendReliably(key.socket, key.address.Text(), key.address.port, RELY_ACKNOWLEDGEMENT, payload.Bytes());
        lastAcknowledgement = Timing_Time();
    }

    int64_t lastAcknowledgement = Timing_Time();

  private:
    std::unordered_map<uint32_t, uint32_t> checksums; // of the packets that it has sent last, by their ids
    std::deque<uint32_t> ids;                         // the same, oldest first
    std::vector<uint32_t> waiting;                    // for their acknowledgement
};
auto& Peers = *new std::map<PeerKey, RelyPeer>;

void ForgetQuietestPeer() {
    Peers.erase(
        std::ranges::min_element(Peers, {}, [](auto& peer) { return peer.second.lastAcknowledgement; }));
}

// False for a duplicate.
bool Rely_RecordReceived(const PeerKey& key, uint32_t id, uint32_t checksum) {
    if (Peers.size() == MOST_PEERS && !Peers.contains(key)) ForgetQuietestPeer();
    RelyPeer& peer = Peers[key];
    if (!peer.Remember(id, checksum)) {
        DebugConsole.Output("Already received packet %d from %s:%d\n", id, key.address.Text().c_str(),
                            key.address.port);
        return false;
    }
    if (peer.IsFull()) peer.SendAcks(key);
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
    const uint32_t checksum = reader.ReadUInt32();
    if (checksum != ChecksumOf(datagram)) {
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
    if (datagram.size() < HEADER_SIZE ||
        !Rely_RecordReceived({socket, sender}, reader.ReadUInt32(), checksum))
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

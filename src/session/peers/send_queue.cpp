#include "session/peers/send_queue.h"

#include <algorithm>
#include <cstdlib>

#include "host/os/clock.h"
#include "session/session_log.h"

namespace {

constexpr int LONGEST_LATENCY = 3'600'000; // so that ten times as much is still a number

} // namespace

SendQueue::SendQueue()
    : latency(std::clamp(Env_GetInt("rollback_network_delay"), 0, LONGEST_LATENCY)),
      outOfOrderPercent(Env_GetInt("rollback_oop_percent")) {}

void SendQueue::Add(std::vector<uint8_t> datagram, uint16_t sequence) {
    entries.push_back({Host_Milliseconds(), std::move(datagram), sequence});
}

bool SendQueue::IsDue(const Entry& entry, uint32_t now) const {
    return latency == 0 || now - entry.since >= uint32_t(2 * latency / 3 + std::rand() % latency / 3);
}

void SendQueue::Drain(Udp& udp, HostAddress destination) {
    const uint32_t now = Host_Milliseconds();
    for (; !entries.empty() && IsDue(entries.front(), now); entries.pop_front()) {
        const Entry& entry = entries.front();
        if (outOfOrderPercent > 0 && !rogue && std::rand() % 100 < outOfOrderPercent) {
            rogueDelay = std::rand() % (10 * latency + 1000);
            RollbackLog("creating rogue oop (seq: %d  delay: %u)\n", entry.sequence, rogueDelay);
            rogue = Entry{now, entry.datagram, entry.sequence};
        } else {
            ROLLBACK_ASSERT(destination.address != HostAddress::ANY);
            udp.SendTo(entry.datagram, destination);
        }
    }
    if (rogue && now - rogue->since > rogueDelay) {
        RollbackLog("sending rogue oop!");
        udp.SendTo(rogue->datagram, destination);
        rogue.reset();
    }
}

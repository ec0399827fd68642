// The way out for one peer's datagrams, which as a rule leave at once. To try a game on a worse network, the
// environment can hold them all back ("rollback_network_delay", in milliseconds) and let some be overtaken
// ("rollback_oop_percent").
#pragma once

#include <deque>
#include <optional>

#include "session/peers/udp.h"

class SendQueue {
  public:
    SendQueue();

    void Add(std::vector<uint8_t> datagram, uint16_t sequence);
    void Drain(Udp& udp, HostAddress destination); // sends what is due

  private:
    struct Entry {
        uint32_t since;
        std::vector<uint8_t> datagram;
        uint16_t sequence; // for the log
    };
    bool IsDue(const Entry& entry, uint32_t now) const;

    const int latency, outOfOrderPercent;
    std::deque<Entry> entries;
    std::optional<Entry> rogue; // the one that is being overtaken
    uint32_t rogueDelay = 0;
};

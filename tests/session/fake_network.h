// Machines that play over a network in memory, which delays, loses and reorders as a test wishes. Their game
// is one number that every frame's inputs are stirred into: two machines have the same one only when they
// have played the same inputs in every frame so far.
#pragma once

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "host/os/clock.h"
#include "session/peers/peer_backend.h"
#include "support/fake_clock.h"

using Bytes = std::vector<uint8_t>;

inline HostAddress AddressOf(int machine) { return {HostAddress::LOOPBACK, uint16_t(7000 + machine)}; }

class FakeNetwork {
  public:
    struct Datagram {
        HostAddress from, to;
        Bytes bytes;
    };

    int delay = 0, jitter = 0; // milliseconds; datagrams overtake each other by the jitter
    int lossPercent = 0;
    std::minstd_rand chance;
    std::vector<Datagram>* recording = nullptr;

    std::unique_ptr<UdpBackend> Socket(int machine) {
        return std::make_unique<Plug>(*this, AddressOf(machine));
    }
    void Deliver(const Datagram& datagram, int after = 0) {
        waiting[datagram.to].emplace(Host_Microseconds() + 1000 * after, datagram);
    }
    void Pass(int milliseconds) { clock.Advance(1000 * int64_t(milliseconds)); }

  private:
    struct Plug : UdpBackend {
        Plug(FakeNetwork& network, HostAddress address) : network(network), address(address) {}
        void SendTo(std::span<const uint8_t> bytes, HostAddress to) override {
            const Datagram datagram{address, to, {bytes.begin(), bytes.end()}};
            if (network.recording) network.recording->push_back(datagram);
            if (int(network.chance() % 100) >= network.lossPercent)
                network.Deliver(datagram, network.delay + int(network.chance() % (network.jitter + 1)));
        }
        int RecvFrom(std::span<uint8_t> room, HostAddress& sender) override {
            auto& waiting = network.waiting[address];
            if (waiting.empty() || waiting.begin()->first > Host_Microseconds()) return -1;
            const Datagram datagram = std::move(waiting.extract(waiting.begin()).mapped());
            const size_t length = std::min(room.size(), datagram.bytes.size());
            std::copy_n(datagram.bytes.begin(), length, room.begin());
            sender = datagram.from;
            return int(length);
        }
        FakeNetwork& network;
        HostAddress address;
    };

    HostFakeClock clock;
    std::map<HostAddress, std::multimap<int64_t, Datagram>> waiting;
};

inline uint64_t Stirred(uint64_t value, std::span<const uint8_t> inputs) {
    for (uint8_t byte : inputs)
        value = (value ^ byte) * 0x100000001B3;
    return value;
}

class StirringGame : public SessionListener {
  public:
    StirringGame(int playerCount, int inputSize) : inputs(playerCount * inputSize) {}

    bool SaveState(StateBlock& saved, StateBlock&) override {
        auto* bytes = new uint8_t[sizeof state];
        std::memcpy(bytes, &state, sizeof state);
        saved = {bytes, sizeof state};
        ++blocksOut;
        return true;
    }
    bool LoadState(StateBlock saved, StateBlock) override {
        std::memcpy(&state, saved.data(), sizeof state);
        ++loads;
        return true;
    }
    bool LogState(const char* name, StateBlock) override { return Note(name); }
    bool CompareStates(StateBlock, StateBlock) override { return Note("compared"); }
    void FreeState(StateBlock block) override {
        delete[] block.data();
        --blocksOut;
    }
    bool AdvanceFrame() override {
        RollbackSession_ReadInputs(session, inputs, disconnectFlags);
        state = {state.frame + 1, Stirred(state.value, inputs) + (isFickle ? loads : 0)};
        history.resize(state.frame);
        history.back() = state.value;
        RollbackSession_FrameDone(session);
        return true;
    }
    bool HandleEvent(const SessionEvent& event) override {
        if (event.code == SessionEvent::TimeSyncAdvice) advice.push_back(event.player);
        if (event.code == SessionEvent::TimeSyncAdvice || event.code == SessionEvent::PeerSynchronizing)
            return true;
        return Note(std::to_string(event.code) + ":" + std::to_string(event.player) +
                    (event.a ? ":" + std::to_string(event.a) : ""));
    }

    RollbackResult Step(int player, const Bytes& input) {
        RollbackSession_Service(session);
        const RollbackResult result = RollbackSession_SubmitInput(session, player, input);
        if (result == RollbackResult::Ok) AdvanceFrame();
        return result;
    }
    std::string TakeNotes() { return std::exchange(notes, ""); }

    struct {
        int64_t frame = 0;
        uint64_t value = 1;
    } state;
    std::vector<uint64_t> history; // the value after each frame
    Bytes inputs;                  // of the last one
    int disconnectFlags = 0, loads = 0, blocksOut = 0;
    bool isFickle = false; // remembers something that is not saved
    std::vector<int> advice;
    RollbackSession session; // the last, so that it gives its blocks back to a whole game

  private:
    bool Note(const std::string& text) {
        (notes += notes.empty() ? "" : " ") += text;
        return true;
    }
    std::string notes;
};

// A player who holds each input for a few frames.
class Machine : public StirringGame {
  public:
    Machine(FakeNetwork& network, int player, int playerCount, int inputSize = 2)
        : StirringGame(playerCount, inputSize), player(player), held(inputSize), whim(player + 1) {
        session.backend =
            std::make_unique<Peer2PeerBackend>(*this, network.Socket(player), playerCount, inputSize);
        for (int other = 0, handle; other < playerCount; ++other) {
            const auto kind = other == player ? RollbackPlayerKind::Local : RollbackPlayerKind::Remote;
            RollbackSession_RegisterPlayer(session, {kind, other + 1, AddressOf(other)}, handle);
        }
    }
    RollbackResult Step() {
        if (whim() % 5 == 0) held[whim() % held.size()] = uint8_t(whim());
        return StirringGame::Step(player, held);
    }
    RollbackResult AddSpectator(int machine) {
        int handle;
        return RollbackSession_RegisterPlayer(session, {RollbackPlayerKind::Spectator, 0, AddressOf(machine)},
                                              handle);
    }

  private:
    const int player;
    Bytes held;
    std::minstd_rand whim;
};

// An endpoint without a session: a spectator, or a peer that says what a test wants it to.
class BareEndpoint : Udp::Callbacks {
  public:
    BareEndpoint(FakeNetwork& network, int machine, int peer) {
        udp.Open(network.Socket(machine), loop, *this);
        endpoint.Attach(udp, loop, peer, AddressOf(peer), &statuses);
        endpoint.BeginSync();
    }
    void Poll() {
        loop.Pump();
        for (EndpointEvent event{}; endpoint.PopEvent(event);)
            event.kind == EndpointEvent::InputArrived ? inputs.push_back(event.input)
                                                      : events.push_back(event);
    }

    UdpProtocol endpoint;
    ConnectStatuses statuses;
    std::vector<GameInput> inputs;
    std::vector<EndpointEvent> events; // all others

  private:
    void OnDatagram(HostAddress, std::span<const uint8_t> datagram) override { endpoint.Receive(datagram); }
    PollLoop loop;
    Udp udp;
};

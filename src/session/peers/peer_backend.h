// The session between machines: up to four players, and spectators who only get the inputs that everybody has
// confirmed. Each poll hands the peers' inputs to Sync, lets it go back where it guessed wrong, and works out
// the last frame that no news can change any more. A player who is lost stays so, and does nothing from the
// last frame on that all the others have of it.
#pragma once

#include <deque>
#include <optional>

#include "session/peers/udp_protocol.h"
#include "session/sync.h"

constexpr int MAX_SPECTATORS = 32;

class Peer2PeerBackend final : public Backend, private Udp::Callbacks {
  public:
    Peer2PeerBackend(SessionListener& listener, std::unique_ptr<UdpBackend> socket, int playerCount,
                     int inputSize);

    RollbackResult Poll() override;
    RollbackResult RegisterPlayer(const RollbackPlayer& player, int& handle) override;
    RollbackResult SubmitInput(int handle, std::span<const uint8_t> bytes) override;
    RollbackResult ReadInputs(std::span<uint8_t> values, int& disconnectFlags) override;
    RollbackResult FrameDone() override;
    RollbackResult DropPlayer(int handle) override; // the local one: all the others
    RollbackResult PeerStats(::PeerStats& stats, int handle) override;
    RollbackResult SetInputDelay(int handle, int frames) override;
    RollbackResult SetPeerTimeout(int milliseconds) override;
    RollbackResult SetInterruptNotice(int milliseconds) override;
    void SampleStats(SessionStats& stats) override;

  private:
    bool IsPlayer(int handle) const { return handle >= 0 && handle < playerCount; }
    RollbackResult RegisterSpectator(HostAddress address);
    void Greet(UdpProtocol& endpoint, int queue, HostAddress address);
    void CheckAllSynchronized();

    void OnDatagram(HostAddress sender, std::span<const uint8_t> datagram) override;
    void TakeEndpointEvents();
    void OnEndpointEvent(const EndpointEvent& event, int handle);
    void OnPlayerEndpointEvent(const EndpointEvent& event, int handle);
    void OnSpectatorEndpointEvent(const EndpointEvent& event, int index);

    int ConfirmedFrameTwoPlayers();
    int ConfirmedFrameManyPlayers();
    int ConfirmedFrameOf(int queue);
    bool PeersAgreeOnLosses() const;
    void FollowDisconnections(int queue);
    void DisconnectQueue(int queue, int frame);
    void FeedSpectators(int confirmedFrame);
    void AdviseSleep();

    SessionListener& listener;
    const int playerCount, inputSize;
    ConnectStatuses statuses; // what this machine knows
    Sync sync;
    PollLoop loop;
    Udp udp;
    std::deque<UdpProtocol> players; // the local one's stays unattached
    std::deque<UdpProtocol> spectators;
    int localPlayer = -1;
    bool synchronizing = true;
    int disconnectTimeout = 5000, noticeStart = 750; // milliseconds
    int nextSpectatorFrame = 0;
    int nextAdviceFrame = 0, advisedSleepFrames = 0;

    struct Sample {
        uint32_t time;
        UdpCounters counters;
        int frame;
    };
    std::optional<Sample> lastSample;
};

// This machine's end of the conversation with one remote player or spectator. After a greeting of five round
// trips it sends the local inputs over and over until they are acknowledged, takes the peer's, measures the
// way between the two and notices silence. Its owner learns of all that from a queue of events. A datagram is
// checked as a whole before it changes anything.
#pragma once

#include <climits>
#include <deque>
#include <optional>

#include "session/peers/advantage_tracker.h"
#include "session/peers/send_queue.h"
#include "session/peers/udp_message.h"
#include "session/session.h"

enum class EndpointState { Syncing, Running, Disconnected };

struct EndpointEvent {
    enum Kind { Linked, Handshaking, Handshaken, InputArrived, Lost, Interrupted, Resumed } kind;
    int done = 0, total = 0;  // Handshaking: round trips
    int millisecondsLeft = 0; // Interrupted: until the peer is lost
    GameInput input;          // InputArrived
};

class UdpProtocol final : public IPollSink {
  public:
    UdpProtocol() = default;
    UdpProtocol(const UdpProtocol&) = delete; // the loop knows where it is
    UdpProtocol& operator=(const UdpProtocol&) = delete;

    // Until then it ignores everything. The statuses, if any, go to the peer with every input.
    void Attach(Udp& socket, PollLoop& loop, int queueNumber, HostAddress address,
                const ConnectStatuses* statuses);
    void BeginSync();
    void Shutdown(); // goes on telling the peer for five seconds
    bool IsAttached() const { return udp; }
    bool IsGreeting() const { return udp && state == EndpointState::Syncing; }
    bool IsRunning() const { return state == EndpointState::Running; }

    // How long a silence may last, in milliseconds; 0 for ever.
    void SetTimeout(int milliseconds) { disconnectTimeout = milliseconds; }
    void SetNoticeStart(int milliseconds) { noticeStart = milliseconds; }
    // What the owner has room for. Datagrams with other inputs are dropped.
    void ExpectInputs(int size, int newestFrame);

    void QueueInput(const GameInput& input);
    void SendPendingInputs();
    bool AcceptsFrom(HostAddress sender) const { return udp && sender == peerAddress; }
    void Receive(std::span<const uint8_t> datagram);
    void OnLoopPoll() override;
    bool PopEvent(EndpointEvent& event);

    const ConnectStatus& PeerConnectStatus(int player) const { return peerStatuses[player]; } // its view
    void SetLocalFrame(int frame);
    int AdviseSleep() const { return advantages.AdviseSleep(); }
    PeerStats ReadStats() const { return {int(pendingInputs.size()), kilobytesPerSecondSent, timing}; }

  private:
    // When something last happened. The clock starts again at 0 now and then, so only differences count.
    class Moment {
      public:
        void SetToNow();
        void Forget() { time.reset(); }
        bool IsSet() const { return time.has_value(); }
        uint32_t Age() const;
        bool IsOlderThan(uint32_t milliseconds) const { return !time || Age() > milliseconds; }

      private:
        std::optional<uint32_t> time;
    };

    void SendMessage(UdpMsg message);
    void SendSyncRequest();

    // These answer whether the message was sound.
    bool Handle(const UdpMsg& message);
    bool HandleSyncRequest(const UdpMsg& message);
    bool HandleSyncReply(const UdpMsg& message);
    bool HandleInput(const UdpMsg& message);
    bool AreStatusesSound(const ConnectStatuses& statuses) const;
    bool AreExpected(const std::vector<GameInput>& inputs) const;
    void TakeStatuses(const ConnectStatuses& statuses);
    void TakeAcknowledgement(int frame);
    void ForgetOldestPendingInput();

    void PollWhileSyncing();
    void PollWhileRunning();
    void UpdateStats();
    void WatchSilence();

    Udp* udp = nullptr;
    HostAddress peerAddress;
    int queue = -1;
    EndpointState state = EndpointState::Syncing;
    SendQueue sendQueue;
    std::deque<EndpointEvent> events;

    // --- who is speaking ---
    uint16_t magic = 0, remoteMagic = 0; // the peer's is known at the end of the greeting
    uint16_t nextSequence = 0, lastSequenceReceived = 0;
    int roundTripsLeft = 0;
    uint16_t syncRandom = 0;
    bool syncRequestSeen = false;
    Moment lastSyncRequest;

    // --- inputs ---
    std::deque<GameInput> pendingInputs; // oldest first
    GameInput lastReceivedInput, lastAckedInput;
    int lastSentFrame = GameInput::NullFrame, ackedFrame = GameInput::NullFrame;
    int expectedInputSize = 0, newestExpectedFrame = INT_MAX; // 0: any
    const ConnectStatuses* localStatuses = nullptr;
    ConnectStatuses peerStatuses;
    Moment lastInputOrResend;

    // --- silence ---
    Moment lastSend, lastReceive, shutDown;
    int disconnectTimeout = 0, noticeStart = 0;
    bool noticeSent = false, lossReported = false;

    // --- figures ---
    PeerTiming timing;
    AdvantageTracker advantages;
    Moment lastQualityReport, lastStats, statsStart;
    int64_t datagramsSent = 0, bytesSent = 0;
    int kilobytesPerSecondSent = 0;
};

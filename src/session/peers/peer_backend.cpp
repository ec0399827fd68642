#include "session/peers/peer_backend.h"

#include <algorithm>

#include "host/os/clock.h"
#include "session/session_log.h"

using enum RollbackResult;

namespace {

constexpr int NO_LIMIT = 0x0EFFFFFF; // as a frame

} // namespace

Peer2PeerBackend::Peer2PeerBackend(SessionListener& listener, std::unique_ptr<UdpBackend> socket,
                                   int playerCount, int inputSize)
    : listener(listener), playerCount(playerCount), inputSize(inputSize),
      sync({listener, playerCount, inputSize, &statuses}), players(playerCount) {
    udp.Open(std::move(socket), loop, *this);
}

// --- who takes part ----------------------------------------------------------------------------------------

RollbackResult Peer2PeerBackend::RegisterPlayer(const RollbackPlayer& player, int& handle) {
    if (player.kind == RollbackPlayerKind::Spectator) return RegisterSpectator(player.address);
    if (player.number < 1 || player.number > playerCount) return PlayerOutOfRange;
    handle = player.number - 1;
    if (player.kind == RollbackPlayerKind::Local) {
        localPlayer = handle;
    } else {
        synchronizing = true;
        Greet(players[handle], handle, player.address);
    }
    return Ok;
}

RollbackResult Peer2PeerBackend::RegisterSpectator(HostAddress address) {
    const int index = static_cast<int>(spectators.size());
    if (index == MAX_SPECTATORS) return TooManySpectators;
    if (!synchronizing) return SpectatorTooLate;
    if (playerCount * inputSize > GAMEINPUT_MAX_BYTES) return Unsupported; // it gets all inputs as one
    Greet(spectators.emplace_back(), FIRST_SPECTATOR_HANDLE + index, address);
    return Ok;
}

void Peer2PeerBackend::Greet(UdpProtocol& endpoint, int queue, HostAddress address) {
    endpoint.Attach(udp, loop, queue, address, &statuses);
    endpoint.SetTimeout(disconnectTimeout);
    endpoint.SetNoticeStart(noticeStart);
    endpoint.BeginSync();
}

// Nobody waits for a player or spectator that was lost in the meantime.
void Peer2PeerBackend::CheckAllSynchronized() {
    if (!synchronizing || std::ranges::any_of(players, &UdpProtocol::IsGreeting) ||
        std::ranges::any_of(spectators, &UdpProtocol::IsGreeting))
        return;
    synchronizing = false;
    listener.HandleEvent({SessionEvent::SessionRunning});
}

// --- a frame -----------------------------------------------------------------------------------------------

RollbackResult Peer2PeerBackend::SubmitInput(int handle, std::span<const uint8_t> bytes) {
    if (sync.IsRollingBack()) return InRollback;
    if (synchronizing) return NotSynchronized;
    if (!IsPlayer(handle)) return PlayerOutOfRange;
    GameInput input;
    input.Init(GameInput::NullFrame, bytes.data(), static_cast<int>(bytes.size()));
    if (!sync.QueueLocalInput(handle, input)) return PredictionBarrier;

    // The peers count the frames that they get, so those that a raised delay has put in between go out too.
    for (int& frame = statuses[handle].last_frame; frame < input.frame;) {
        ++frame;
        RollbackLog("setting local connect status for local queue %d to %d", handle, frame);
        for (UdpProtocol& endpoint : players)
            endpoint.QueueInput(sync.StoredInput(handle, frame));
    }
    return Ok;
}

RollbackResult Peer2PeerBackend::ReadInputs(std::span<uint8_t> values, int& disconnectFlags) {
    if (synchronizing) return NotSynchronized;
    disconnectFlags = sync.ReadInputs(values);
    return Ok;
}

RollbackResult Peer2PeerBackend::FrameDone() {
    RollbackLog("End of frame (%d)...\n", sync.FrameCount());
    sync.AdvanceFrame();
    return Poll();
}

RollbackResult Peer2PeerBackend::Poll() {
    if (sync.IsRollingBack()) return Ok;
    for (UdpProtocol& endpoint : players)
        endpoint.ExpectInputs(inputSize, sync.NewestFrameWithRoom());
    loop.Pump();
    TakeEndpointEvents();
    // A greeting has no time limit, but one that the others have given up is not waited for.
    for (int queue = 0; synchronizing && queue < playerCount; ++queue)
        FollowDisconnections(queue);
    if (synchronizing) return Ok;

    sync.VerifyPredictions();
    for (UdpProtocol& endpoint : players)
        endpoint.SetLocalFrame(sync.FrameCount());
    const int confirmed = playerCount <= 2 ? ConfirmedFrameTwoPlayers() : ConfirmedFrameManyPlayers();
    RollbackLog("last confirmed frame in p2p backend is %d.\n", confirmed);
    if (confirmed >= std::max(sync.LastConfirmedFrame(), 0)) {
        ROLLBACK_ASSERT(confirmed != NO_LIMIT);
        FeedSpectators(confirmed);
        RollbackLog("setting confirmed frame in sync to %d.\n", confirmed);
        sync.ConfirmFrame(confirmed);
    }
    AdviseSleep();
    return Ok;
}

void Peer2PeerBackend::FeedSpectators(int confirmedFrame) {
    if (spectators.empty()) return;
    for (; nextSpectatorFrame <= confirmedFrame; ++nextSpectatorFrame) {
        RollbackLog("pushing frame %d to spectators.\n", nextSpectatorFrame);
        GameInput all{nextSpectatorFrame, playerCount * inputSize};
        sync.ReadConfirmedInputs(all.bits, all.frame);
        for (UdpProtocol& spectator : spectators)
            spectator.QueueInput(all);
    }
}

void Peer2PeerBackend::AdviseSleep() {
    constexpr int FRAMES_BETWEEN_ADVICE = 240;
    if (sync.FrameCount() <= nextAdviceFrame) return;
    int frames = 0;
    for (const UdpProtocol& endpoint : players)
        if (endpoint.IsRunning()) frames = std::max(frames, endpoint.AdviseSleep());
    if (frames == 0) return;
    advisedSleepFrames += frames;
    nextAdviceFrame = sync.FrameCount() + FRAMES_BETWEEN_ADVICE;
    listener.HandleEvent({SessionEvent::TimeSyncAdvice, frames});
}

// --- what the peers say ------------------------------------------------------------------------------------

void Peer2PeerBackend::OnDatagram(HostAddress sender, std::span<const uint8_t> datagram) {
    for (std::deque<UdpProtocol>* endpoints : {&players, &spectators})
        for (UdpProtocol& endpoint : *endpoints)
            if (endpoint.AcceptsFrom(sender)) return endpoint.Receive(datagram);
}

void Peer2PeerBackend::TakeEndpointEvents() {
    EndpointEvent event{};
    for (int handle = 0; handle < playerCount; ++handle)
        while (players[handle].PopEvent(event))
            OnPlayerEndpointEvent(event, handle);
    for (int index = 0; index < std::ssize(spectators); ++index)
        while (spectators[index].PopEvent(event))
            OnSpectatorEndpointEvent(event, index);
}

void Peer2PeerBackend::OnEndpointEvent(const EndpointEvent& event, int handle) {
    switch (event.kind) {
    case EndpointEvent::Linked:
        listener.HandleEvent({SessionEvent::PeerConnected, handle});
        break;
    case EndpointEvent::Handshaking:
        listener.HandleEvent({SessionEvent::PeerSynchronizing, handle, event.done, event.total});
        break;
    case EndpointEvent::Handshaken:
        listener.HandleEvent({SessionEvent::PeerSynchronized, handle});
        CheckAllSynchronized();
        break;
    case EndpointEvent::Interrupted:
        listener.HandleEvent({SessionEvent::PeerInterrupted, handle, event.millisecondsLeft});
        break;
    case EndpointEvent::Resumed:
        listener.HandleEvent({SessionEvent::PeerResumed, handle});
        break;
    case EndpointEvent::InputArrived:
    case EndpointEvent::Lost:
        break;
    }
}

void Peer2PeerBackend::OnPlayerEndpointEvent(const EndpointEvent& event, int handle) {
    OnEndpointEvent(event, handle);
    if (event.kind == EndpointEvent::Lost) DropPlayer(handle);
    ConnectStatus& status = statuses[handle];
    if (event.kind != EndpointEvent::InputArrived || status.disconnected) return;
    ROLLBACK_ASSERT(status.last_frame == GameInput::NullFrame || event.input.frame == status.last_frame + 1);
    sync.QueueRemoteInput(handle, event.input);
    RollbackLog("setting remote connect status for queue %d to %d\n", handle, event.input.frame);
    status.last_frame = event.input.frame;
}

void Peer2PeerBackend::OnSpectatorEndpointEvent(const EndpointEvent& event, int index) {
    OnEndpointEvent(event, FIRST_SPECTATOR_HANDLE + index);
    if (event.kind != EndpointEvent::Lost) return;
    spectators[index].Shutdown();
    listener.HandleEvent({SessionEvent::PeerDisconnected, FIRST_SPECTATOR_HANDLE + index});
}

// --- the confirmed frame -----------------------------------------------------------------------------------

// Of two, each needs only the other's inputs.
int Peer2PeerBackend::ConfirmedFrameTwoPlayers() {
    int confirmed = NO_LIMIT;
    for (int queue = 0; queue < playerCount; ++queue) {
        const ConnectStatus& status = statuses[queue];
        const bool connected =
            !players[queue].IsRunning() || !players[queue].PeerConnectStatus(queue).disconnected;
        if (!status.disconnected) confirmed = std::min(confirmed, status.last_frame);
        RollbackLog("  local endp: connected = %d, last_received = %d, total_min_confirmed = %d.\n",
                    !status.disconnected, status.last_frame, confirmed);
        if (!connected && !status.disconnected) {
            RollbackLog("disconnecting i %d by remote request.\n", queue);
            DisconnectQueue(queue, confirmed);
        }
        RollbackLog("  total_min_confirmed = %d.\n", confirmed);
    }
    return confirmed;
}

// Of more, everybody must have a frame: should its player be lost, all end it at the same one.
int Peer2PeerBackend::ConfirmedFrameManyPlayers() {
    int confirmed = NO_LIMIT;
    for (int queue = 0; queue < playerCount; ++queue) {
        RollbackLog("considering queue %d.\n", queue);
        FollowDisconnections(queue);
        confirmed = std::min(confirmed, ConfirmedFrameOf(queue));
        RollbackLog("  total_min_confirmed = %d.\n", confirmed);
    }
    return PeersAgreeOnLosses() ? confirmed : sync.LastConfirmedFrame();
}

// While they differ the end of a lost player can still move back, and a confirmed frame could not follow.
bool Peer2PeerBackend::PeersAgreeOnLosses() const {
    for (const UdpProtocol& peer : players) {
        if (!peer.IsRunning()) continue;
        for (int queue = 0; queue < playerCount; ++queue) {
            const ConnectStatus &view = peer.PeerConnectStatus(queue), &status = statuses[queue];
            if (queue == localPlayer || (!view.disconnected && !status.disconnected)) continue;
            if (view.disconnected != status.disconnected || view.last_frame != status.last_frame)
                return false;
        }
    }
    return true;
}

// The last frame of a player that all have who still listen to it.
int Peer2PeerBackend::ConfirmedFrameOf(int queue) {
    int frame = NO_LIMIT;
    for (int peer = 0; peer < playerCount; ++peer) {
        if (!players[peer].IsRunning()) {
            RollbackLog("  endpoint %d: ignoring... not running.\n", peer);
            continue;
        }
        const ConnectStatus& view = players[peer].PeerConnectStatus(queue);
        if (!view.disconnected) frame = std::min(frame, view.last_frame);
        RollbackLog("  endpoint %d: connected = %d, last_received = %d, queue_min_confirmed = %d.\n", peer,
                    !view.disconnected, view.last_frame, frame);
    }
    const ConnectStatus& status = statuses[queue];
    if (!status.disconnected) frame = std::min(frame, status.last_frame);
    RollbackLog("  local endp: connected = %d, last_received = %d, queue_min_confirmed = %d.\n",
                !status.disconnected, status.last_frame, frame);
    return frame;
}

// A player that any peer has given up ends at the earliest frame at which one did. What the others last said
// does not count yet: it may be old news here, and they would come to another end.
void Peer2PeerBackend::FollowDisconnections(int queue) {
    if (queue == localPlayer) return;
    int end = NO_LIMIT;
    bool givenUp = false;
    for (const UdpProtocol& peer : players) {
        if (!peer.IsRunning() || !peer.PeerConnectStatus(queue).disconnected) continue;
        givenUp = true;
        end = std::min(end, peer.PeerConnectStatus(queue).last_frame);
    }
    const ConnectStatus& status = statuses[queue];
    end = std::min(std::max(end, sync.LastConfirmedFrame()), status.last_frame); // the past is gone
    if (!givenUp || (status.disconnected && status.last_frame == end)) return;
    RollbackLog("disconnecting queue %d by remote request.\n", queue);
    DisconnectQueue(queue, end);
}

// --- players that leave ------------------------------------------------------------------------------------

RollbackResult Peer2PeerBackend::DropPlayer(int handle) {
    if (!IsPlayer(handle)) return PlayerOutOfRange;
    if (sync.IsRollingBack()) return InRollback;
    const ConnectStatus& status = statuses[handle];
    if (status.disconnected) return AlreadyDisconnected;
    if (players[handle].IsAttached()) {
        RollbackLog("Disconnecting queue %d at frame %d by user request.\n", handle, status.last_frame);
        DisconnectQueue(handle, status.last_frame);
        return Ok;
    }
    RollbackLog("Disconnecting local player %d at frame %d by user request.\n", handle, status.last_frame);
    for (int queue = 0; queue < playerCount; ++queue)
        if (players[queue].IsAttached() && !statuses[queue].disconnected)
            DisconnectQueue(queue, sync.FrameCount());
    return Ok;
}

void Peer2PeerBackend::DisconnectQueue(int queue, int frame) {
    players[queue].Shutdown();
    RollbackLog("Changing queue %d local connect status for last frame from %d to %d on disconnect request "
                "(current: %d).\n",
                queue, statuses[queue].last_frame, frame, sync.FrameCount());
    statuses[queue] = {true, frame};
    if (frame < sync.FrameCount()) {
        RollbackLog("adjusting simulation to account for the fact that %d disconnected @ %d.\n", queue,
                    frame);
        sync.Resimulate(std::max(frame, 0)); // it may have sent nothing at all
        RollbackLog("finished adjusting simulation.\n");
    }
    listener.HandleEvent({SessionEvent::PeerDisconnected, queue});
    CheckAllSynchronized();
}

// --- settings and figures ----------------------------------------------------------------------------------

RollbackResult Peer2PeerBackend::SetInputDelay(int handle, int frames) {
    if (!IsPlayer(handle)) return PlayerOutOfRange;
    sync.SetInputDelay(handle, frames);
    return Ok;
}

RollbackResult Peer2PeerBackend::SetPeerTimeout(int milliseconds) {
    disconnectTimeout = milliseconds;
    for (UdpProtocol& endpoint : players)
        endpoint.SetTimeout(milliseconds);
    return Ok;
}

RollbackResult Peer2PeerBackend::SetInterruptNotice(int milliseconds) {
    noticeStart = milliseconds;
    for (UdpProtocol& endpoint : players)
        endpoint.SetNoticeStart(milliseconds);
    return Ok;
}

RollbackResult Peer2PeerBackend::PeerStats(::PeerStats& stats, int handle) {
    if (!IsPlayer(handle)) return PlayerOutOfRange;
    stats = players[handle].ReadStats();
    return Ok;
}

void Peer2PeerBackend::SampleStats(SessionStats& stats) {
    constexpr uint32_t SHORTEST_SAMPLE = 500; // milliseconds
    const Sample now{Host_Milliseconds(), udp.Counters(), sync.FrameCount()};
    if (!lastSample) lastSample = now;
    const uint32_t elapsed = now.time - lastSample->time;
    if (elapsed < SHORTEST_SAMPLE) return;

    const auto rate = [&](uint32_t UdpCounters::*counter, int64_t factor) {
        return static_cast<int>((now.counters.*counter - lastSample->counters.*counter) * factor / elapsed);
    };
    stats.kilobitsPerSecondSent = rate(&UdpCounters::bytesSent, 8);
    stats.kilobitsPerSecondReceived = rate(&UdpCounters::bytesReceived, 8);
    stats.datagramsPerSecondSent = rate(&UdpCounters::datagramsSent, 1000);
    stats.datagramsPerSecondReceived = rate(&UdpCounters::datagramsReceived, 1000);
    stats.framesPerSecond = static_cast<int>(int64_t(now.frame - lastSample->frame) * 1000 / elapsed);
    stats.resimulatedFrames = sync.ResimulatedFrames();
    stats.inputDelay = localPlayer >= 0 ? sync.InputDelay(localPlayer) : 0;
    stats.sleepFrames = advisedSleepFrames;
    stats.peers.clear();
    for (const UdpProtocol& endpoint : players)
        if (endpoint.IsAttached()) stats.peers.push_back(endpoint.ReadStats().timing);
    stats.peers.resize(playerCount - 1);
    lastSample = now;
}

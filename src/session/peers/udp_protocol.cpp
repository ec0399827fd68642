#include "session/peers/udp_protocol.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "host/os/clock.h"
#include "session/session_log.h"

namespace {

constexpr int SYNC_ROUND_TRIPS = 5;

// In milliseconds.
constexpr int FIRST_SYNC_RETRY = 500, SYNC_RETRY = 2000;
constexpr int RESEND_INTERVAL = 200, KEEP_ALIVE_INTERVAL = 200;
constexpr int QUALITY_INTERVAL = 1000, STATS_INTERVAL = 1000;
constexpr int SHUTDOWN_TIME = 5000;

} // namespace

void UdpProtocol::Moment::SetToNow() { time = Host_Milliseconds(); }
uint32_t UdpProtocol::Moment::Age() const { return Host_Milliseconds() - time.value_or(0); }

// --- beginning and end -------------------------------------------------------------------------------------

void UdpProtocol::Attach(Udp& socket, PollLoop& loop, int queueNumber, HostAddress address,
                         const ConnectStatuses* statuses) {
    udp = &socket;
    queue = queueNumber;
    peerAddress = address;
    localStatuses = statuses;
    do
        magic = static_cast<uint16_t>(std::rand());
    while (magic == 0);
    loop.Register(*this);
}

void UdpProtocol::BeginSync() {
    if (!udp) return;
    state = EndpointState::Syncing;
    roundTripsLeft = SYNC_ROUND_TRIPS;
    syncRequestSeen = false;
    SendSyncRequest();
}

void UdpProtocol::Shutdown() {
    state = EndpointState::Disconnected;
    shutDown.SetToNow();
}

// --- what the owner says and asks --------------------------------------------------------------------------

void UdpProtocol::ExpectInputs(int size, int newestFrame) {
    expectedInputSize = size;
    newestExpectedFrame = newestFrame;
}

bool UdpProtocol::PopEvent(EndpointEvent& event) {
    if (events.empty()) return false;
    event = events.front();
    events.pop_front();
    return true;
}

// The peer's last input is half a round trip old, at sixty frames a second.
void UdpProtocol::SetLocalFrame(int frame) {
    const int64_t framesOnTheWay = int64_t(timing.roundTripTime / 2) * 60 / 1000;
    timing.localAdvantage = static_cast<int>(framesOnTheWay + lastReceivedInput.frame - frame);
}

// --- sending -----------------------------------------------------------------------------------------------

void UdpProtocol::SendMessage(UdpMsg message) {
    message.Log("send");
    message.queue = static_cast<uint8_t>(queue);
    message.magic = magic;
    message.sequence = nextSequence++;
    std::vector<uint8_t> datagram = message.Encode();
    ++datagramsSent;
    bytesSent += std::ssize(datagram);
    lastSend.SetToNow();
    sendQueue.Add(std::move(datagram), message.sequence);
    sendQueue.Drain(*udp, peerAddress);
}

void UdpProtocol::SendSyncRequest() {
    syncRandom = static_cast<uint16_t>(std::rand());
    lastSyncRequest.SetToNow();
    SendMessage({.type = UdpMsgType::SyncRequest, .token = syncRandom});
}

void UdpProtocol::QueueInput(const GameInput& input) {
    if (!udp) return;
    if (IsRunning()) {
        advantages.Record(input.frame, timing.localAdvantage, timing.remoteAdvantage);
        pendingInputs.push_back(input);
    }
    SendPendingInputs();
}

void UdpProtocol::SendPendingInputs() {
    if (!udp) return;
    UdpMsg message{.type = UdpMsgType::Input,
                   .ackFrame = lastReceivedInput.frame,
                   .disconnectRequested = state == EndpointState::Disconnected};
    message.peer_connect_status.fill({.last_frame = 0});
    if (localStatuses) message.peer_connect_status = *localStatuses;

    size_t count = Inputs_Compress(pendingInputs, lastAckedInput, message.inputs);
    // The last frame that the peer has acknowledged is sent again, unless it leaves no room for the next.
    if (count == 1 && pendingInputs.size() > 1 && pendingInputs.front().frame <= ackedFrame) {
        ForgetOldestPendingInput();
        count = Inputs_Compress(pendingInputs, lastAckedInput, message.inputs);
    }
    if (count > 0) lastSentFrame = pendingInputs[count - 1].frame;
    SendMessage(std::move(message));
}

// --- receiving ---------------------------------------------------------------------------------------------

void UdpProtocol::Receive(std::span<const uint8_t> datagram) {
    const std::optional<UdpMsg> message = udp ? UdpMsg::Decode(datagram) : std::nullopt;
    if (!message) return;
    const bool isGreeting =
        message->type == UdpMsgType::SyncRequest || message->type == UdpMsgType::SyncReply;
    const uint16_t advance = message->sequence - lastSequenceReceived;
    const bool isNew = remoteMagic == 0 || (advance > 0 && advance <= 0x8000);
    if (!isGreeting && message->magic != remoteMagic) return message->Log("recv rejecting");
    if (!isGreeting && !isNew)
        return RollbackLog("dropping out of order packet (seq: %d, last seq:%d)\n", message->sequence,
                           lastSequenceReceived);

    message->Log("recv");
    // A late request gets its reply, but does not show that the peer is still there.
    if (!Handle(*message) || !isNew) return;
    lastSequenceReceived = message->sequence;
    lastReceive.SetToNow();
    if (IsRunning() && std::exchange(noticeSent, false)) events.push_back({EndpointEvent::Resumed});
}

bool UdpProtocol::Handle(const UdpMsg& message) {
    switch (message.type) {
    case UdpMsgType::SyncRequest:
        return HandleSyncRequest(message);
    case UdpMsgType::SyncReply:
        return HandleSyncReply(message);
    case UdpMsgType::Input:
        return HandleInput(message);
    case UdpMsgType::QualityReport:
        SendMessage({.type = UdpMsgType::QualityReply, .token = message.token});
        timing.remoteAdvantage = message.frameAdvantage;
        break;
    case UdpMsgType::QualityReply:
        timing.roundTripTime = static_cast<int>(Host_Milliseconds() - message.token);
        break;
    case UdpMsgType::InputAck:
        TakeAcknowledgement(message.ackFrame);
        break;
    case UdpMsgType::KeepAlive:
        break;
    }
    return true;
}

bool UdpProtocol::HandleSyncRequest(const UdpMsg& message) {
    if (remoteMagic != 0 && message.magic != remoteMagic) {
        RollbackLog("Ignoring sync request from unknown endpoint (%d != %d).\n", message.magic, remoteMagic);
        return false;
    }
    SendMessage({.type = UdpMsgType::SyncReply, .token = message.token});
    if (!std::exchange(syncRequestSeen, true)) lastSyncRequest.Forget(); // it is there now: ask at once
    return true;
}

bool UdpProtocol::HandleSyncReply(const UdpMsg& message) {
    if (state != EndpointState::Syncing) {
        RollbackLog("Ignoring SyncReply while not synching.\n");
        return message.magic == remoteMagic;
    }
    if (message.token != syncRandom) {
        RollbackLog("sync reply %u != %d.  Keep looking...\n", message.token, syncRandom);
        return false;
    }
    if (roundTripsLeft == SYNC_ROUND_TRIPS) events.push_back({EndpointEvent::Linked});
    RollbackLog("Checking sync state (%d round trips remaining).\n", roundTripsLeft);
    if (--roundTripsLeft > 0) {
        events.push_back({EndpointEvent::Handshaking, SYNC_ROUND_TRIPS - roundTripsLeft, SYNC_ROUND_TRIPS});
        SendSyncRequest();
        return true;
    }
    RollbackLog("Synchronized!\n");
    RollbackLog("Queuing event (event: Synchronized).\n");
    events.push_back({EndpointEvent::Handshaken});
    state = EndpointState::Running;
    remoteMagic = message.magic;
    return true;
}

// Only the frame of a disconnected player may go back: the peers settle on the last one that all of them
// have.
bool UdpProtocol::AreStatusesSound(const ConnectStatuses& statuses) const {
    return std::ranges::equal(statuses, peerStatuses, [](ConnectStatus received, ConnectStatus known) {
        return received.disconnected || received.last_frame >= known.last_frame;
    });
}

bool UdpProtocol::AreExpected(const std::vector<GameInput>& inputs) const {
    if (inputs.empty()) return true;
    const GameInput& newest = inputs.back();
    return newest.frame <= newestExpectedFrame &&
           (expectedInputSize == 0 || newest.size == expectedInputSize);
}

bool UdpProtocol::HandleInput(const UdpMsg& message) {
    const std::optional<std::vector<GameInput>> inputs = Inputs_Expand(message.inputs, lastReceivedInput);
    if (!inputs || !AreExpected(*inputs) ||
        !(message.disconnectRequested || AreStatusesSound(message.peer_connect_status))) {
        RollbackLog("dropping inconsistent input packet (seq: %d)\n", message.sequence);
        return false;
    }
    if (!message.disconnectRequested) {
        TakeStatuses(message.peer_connect_status);
    } else if (state != EndpointState::Disconnected && !std::exchange(lossReported, true)) {
        RollbackLog("Disconnecting endpoint on remote request.\n");
        events.push_back({EndpointEvent::Lost});
    }
    for (const GameInput& input : *inputs) {
        lastReceivedInput = input;
        events.push_back({.kind = EndpointEvent::InputArrived, .input = input});
        lastInputOrResend.SetToNow();
        RollbackLog("Sending frame %d to emu queue %d (%s).\n", input.frame, queue,
                    input.Describe(true).c_str());
    }
    TakeAcknowledgement(message.ackFrame);
    return true;
}

void UdpProtocol::TakeStatuses(const ConnectStatuses& statuses) {
    for (int player = 0; player < MAX_PLAYERS; ++player) {
        ConnectStatus& known = peerStatuses[player];
        const ConnectStatus& told = statuses[player];
        if (told.disconnected) // its end may have moved back
            known = told;
        else if (!known.disconnected)
            known.last_frame = std::max(known.last_frame, told.last_frame);
    }
}

void UdpProtocol::TakeAcknowledgement(int frame) {
    ackedFrame = frame;
    while (!pendingInputs.empty() && pendingInputs.front().frame < frame)
        ForgetOldestPendingInput();
}

void UdpProtocol::ForgetOldestPendingInput() {
    lastAckedInput = pendingInputs.front();
    pendingInputs.pop_front();
    RollbackLog("Throwing away pending output frame %d\n", lastAckedInput.frame);
}

// --- as time goes by ---------------------------------------------------------------------------------------

void UdpProtocol::OnLoopPoll() {
    if (!udp) return;
    sendQueue.Drain(*udp, peerAddress);
    if (state == EndpointState::Syncing) {
        PollWhileSyncing();
    } else if (state == EndpointState::Running) {
        PollWhileRunning();
    } else if (shutDown.IsOlderThan(SHUTDOWN_TIME)) {
        RollbackLog("Shutting down udp connection.\n");
        udp = nullptr;
    }
}

void UdpProtocol::PollWhileSyncing() {
    const int interval = roundTripsLeft == SYNC_ROUND_TRIPS ? FIRST_SYNC_RETRY : SYNC_RETRY;
    if (!lastSyncRequest.IsOlderThan(interval)) return;
    RollbackLog("No luck syncing after %d ms... Re-queueing sync packet.\n", interval);
    SendSyncRequest();
}

void UdpProtocol::PollWhileRunning() {
    if (lastInputOrResend.IsOlderThan(RESEND_INTERVAL)) {
        RollbackLog("Haven't exchanged packets in a while (last received:%d  last sent:%d).  Resending.\n",
                    lastReceivedInput.frame, lastSentFrame);
        SendPendingInputs();
        lastInputOrResend.SetToNow();
    }
    if (lastQualityReport.IsOlderThan(QUALITY_INTERVAL)) {
        SendMessage({.type = UdpMsgType::QualityReport,
                     .token = Host_Milliseconds(),
                     .frameAdvantage = static_cast<int8_t>(timing.localAdvantage)});
        lastQualityReport.SetToNow();
    }
    if (lastStats.IsOlderThan(STATS_INTERVAL)) UpdateStats();
    if (lastSend.IsOlderThan(KEEP_ALIVE_INTERVAL)) {
        RollbackLog("Sending keep alive packet\n");
        SendMessage({.type = UdpMsgType::KeepAlive});
    }
    WatchSilence();
}

void UdpProtocol::UpdateStats() {
    constexpr int IP_AND_UDP_HEADER = 28;
    if (!statsStart.IsSet()) statsStart.SetToNow();
    lastStats.SetToNow();
    const float seconds = static_cast<float>(statsStart.Age()) / 1000;
    const auto perSecond = [=](float amount) { return seconds > 0 ? amount / seconds : 0; };
    const auto overhead = static_cast<float>(IP_AND_UDP_HEADER * datagramsSent);
    const float kilobytes = (static_cast<float>(bytesSent) + overhead) / 1024;
    kilobytesPerSecondSent = static_cast<int>(perSecond(kilobytes));
    RollbackLog("Network Stats -- Bandwidth: %.2f KBps   Packets Sent: %5d (%.2f pps)   KB Sent: %.2f    "
                "UDP Overhead: %.2f %%.\n",
                perSecond(kilobytes), int(datagramsSent), perSecond(float(datagramsSent)), kilobytes,
                100 * overhead / float(bytesSent));
}

void UdpProtocol::WatchSilence() {
    if (disconnectTimeout == 0) return;
    if (noticeStart != 0 && !noticeSent && lastReceive.IsOlderThan(noticeStart)) {
        RollbackLog("Endpoint has stopped receiving packets for %d ms.  Sending notification.\n",
                    noticeStart);
        events.push_back(
            {.kind = EndpointEvent::Interrupted, .millisecondsLeft = disconnectTimeout - noticeStart});
        noticeSent = true;
    }
    if (!lossReported && lastReceive.IsOlderThan(disconnectTimeout)) {
        RollbackLog("Endpoint has stopped receiving packets for %d ms.  Disconnecting.\n", disconnectTimeout);
        events.push_back({EndpointEvent::Lost});
        lossReported = true;
    }
}

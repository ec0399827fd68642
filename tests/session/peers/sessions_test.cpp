// Whole sessions between machines, on networks that are as bad as real ones get.
#include <gmock/gmock.h>

#include "session/fake_network.h"

using enum RollbackResult;
using testing::HasSubstr;

namespace {

constexpr int SPECTATOR = 10;

class Match {
  public:
    explicit Match(int playerCount, bool badNetwork = true) {
        if (badNetwork) {
            network.delay = 20;
            network.jitter = 60;
            network.lossPercent = 10;
        }
        for (int player = 0; player < playerCount; ++player)
            machines.emplace_back(network, player, playerCount);
    }
    void AddSpectator() {
        EXPECT_EQ(machines[0].AddSpectator(SPECTATOR), Ok);
        spectator.emplace(network, SPECTATOR, 0);
    }

    void Tick(int count = 1) {
        for (; count > 0; --count) {
            network.Pass(16);
            for (int player = 0; player < std::ssize(machines); ++player)
                if (!(silent >> player & 1)) machines[player].Step();
            if (spectator && !(silent >> SPECTATOR & 1)) spectator->Poll();
        }
    }
    // Until nothing before that frame can change any more on any machine that still plays.
    void PlayTo(int frame) {
        const auto isBehind = [&] {
            for (int player = 0; player < std::ssize(machines); ++player)
                if (!(silent >> player & 1) && machines[player].state.frame <= frame + MAX_PREDICTION_FRAMES)
                    return true;
            return false;
        };
        for (int ticks = 0; isBehind(); ++ticks, Tick())
            ASSERT_LT(ticks, 10 * frame + 5000) << "the match is stuck";
    }
    void ExpectAgreementUpTo(int frame) {
        ASSERT_NO_FATAL_FAILURE(PlayTo(frame));
        const std::vector<uint64_t>& first = machines[0].history;
        for (int player = 1; player < std::ssize(machines); ++player) {
            if (silent >> player & 1) continue;
            const auto end =
                std::mismatch(first.begin(), first.begin() + frame, machines[player].history.begin());
            EXPECT_EQ(end.first - first.begin(), frame) << "player " << player;
        }
    }
    void ExpectSpectatorToHaveSeen(int frames) {
        ASSERT_GE(std::ssize(spectator->inputs), frames);
        uint64_t value = 1;
        for (const GameInput& input : std::span(spectator->inputs).first(frames))
            value = Stirred(value, std::span(input.bits).first(input.size));
        EXPECT_EQ(value, machines[0].history[frames - 1]);
    }

    FakeNetwork network;
    std::deque<Machine> machines;
    std::optional<BareEndpoint> spectator;
    unsigned silent = 0; // a bit for each machine that does nothing any more
};

TEST(Peers, AgreeOnTenThousandFramesAndSoDoesASpectator) {
    for (int playerCount : {2, 3, 4}) {
        SCOPED_TRACE(playerCount);
        Match match(playerCount);
        match.AddSpectator();
        for (int frame = 100; frame <= 10'000; frame += 100) {
            match.PlayTo(frame);
            match.spectator->endpoint.SendPendingInputs(); // its acknowledgement
        }
        match.ExpectAgreementUpTo(10'000);
        match.Tick(300);
        match.ExpectSpectatorToHaveSeen(10'000);
        for (Machine& machine : match.machines) {
            EXPECT_GT(machine.loads, 500);
            EXPECT_THAT(machine.TakeNotes(), testing::Not(HasSubstr("1004")));
            EXPECT_GT(machine.session.stats.resimulatedFrames, machine.loads);
            EXPECT_GT(machine.session.stats.datagramsPerSecondReceived, 0);
            EXPECT_EQ(std::ssize(machine.session.stats.peers), playerCount - 1);
            RollbackSession_Close(machine.session);
            EXPECT_EQ(machine.blocksOut, 0);
        }
    }
}

TEST(Peers, DelaysMayChangeInTheMiddleOfAMatch) {
    Match match(3);
    int frame = 0;
    for (int delay : {2, 5, 0, 3, 12, 1}) {
        RollbackSession_SetInputDelay(match.machines[1].session, 1, delay);
        match.ExpectAgreementUpTo(frame += 100);
    }
}

TEST(Peers, WaitAtTheBarrierForASilentOneAndThenDropIt) {
    Match match(2, false);
    Machine& machine = match.machines[0];
    EXPECT_EQ(machine.Step(), NotSynchronized);
    while (machine.state.frame == 0) { // the peer greets, but never plays
        machine.Step();
        RollbackSession_Service(match.machines[1].session);
    }
    match.silent = 2;
    match.Tick(100);
    EXPECT_EQ(machine.state.frame, 8);
    EXPECT_EQ(machine.Step(), PredictionBarrier);
    EXPECT_EQ(machine.TakeNotes(), "1000:1 1002:1 1003:0 1006:1:4250");
    EXPECT_EQ(machine.AddSpectator(SPECTATOR), SpectatorTooLate);
    match.PlayTo(500);
    EXPECT_EQ(machine.TakeNotes(), "1004:1");
    EXPECT_EQ(machine.disconnectFlags, 2);
    EXPECT_EQ(machine.session.backend->DropPlayer(1), AlreadyDisconnected);
}

// Each has got another number of the last inputs, and they notice the loss at different times.
TEST(Peers, TheOthersEndALostPlayerAtTheSameFrame) {
    for (int lostAt = 1; lostAt < 120; ++lostAt) {
        SCOPED_TRACE(lostAt);
        const int playerCount = 3 + lostAt % 2;
        Match match(playerCount);
        match.network.lossPercent = 0; // while they greet each other
        match.AddSpectator();
        for (int player = 0; player < playerCount; ++player)
            match.machines[player].session.backend->SetPeerTimeout(3000 + 40 * player * (lostAt % 5));
        for (int ticks = 0; match.machines[0].state.frame < lostAt; ++ticks, match.Tick()) {
            ASSERT_LT(ticks, 5000);
            if (ticks == 70) match.network.lossPercent = 30;
        }
        if (lostAt % 3 == 0)
            match.machines[2].session.backend->DropPlayer(1); // while its last inputs are on their way
        match.silent = 2;
        match.ExpectAgreementUpTo(400);
        match.ExpectSpectatorToHaveSeen(200);
        EXPECT_EQ(match.machines[0].disconnectFlags, 2);
    }
}

TEST(Peers, APlayerWhoLeavesGoesOnAlone) {
    Match match(3);
    match.PlayTo(50);
    EXPECT_EQ(match.machines[2].session.backend->DropPlayer(2), Ok);
    match.PlayTo(300);
    EXPECT_EQ(match.machines[2].disconnectFlags, 3);
    match.silent = 4;
    match.ExpectAgreementUpTo(300);
    EXPECT_EQ(match.machines[1].disconnectFlags, 4);
}

// What each of those who stay hears last of the two differs, and the second loss moves the end of the first.
TEST(Peers, TwoWhoLeaveOneAfterTheOtherDoNotDivideTheRest) {
    for (int seed = 1; seed <= 300; ++seed) {
        SCOPED_TRACE(seed);
        Match match(4);
        match.network.chance.seed(seed);
        match.network.delay = 40;
        match.network.jitter = 60;
        match.network.lossPercent = 0; // while they greet each other
        match.PlayTo(60);
        match.network.lossPercent = 15;
        match.Tick(seed % 7);
        match.machines[0].session.backend->DropPlayer(0);
        match.Tick(seed % 61);
        match.machines[2].session.backend->DropPlayer(2);
        const auto &one = match.machines[1].history, &other = match.machines[3].history;
        constexpr size_t FRAMES = 150;
        for (int ticks = 0; std::min(one.size(), other.size()) < FRAMES + MAX_PREDICTION_FRAMES; ++ticks) {
            ASSERT_LT(ticks, 3000) << "the match is stuck";
            match.Tick();
        }
        ASSERT_TRUE(std::equal(one.begin(), one.begin() + FRAMES, other.begin()));
    }
}

TEST(Peers, ASilentSpectatorIsDroppedAndHoldsNobodyUp) {
    Match match(4);
    match.AddSpectator();
    match.PlayTo(1);
    match.silent = 1 << SPECTATOR;
    match.ExpectAgreementUpTo(1000);
    EXPECT_THAT(match.machines[0].TakeNotes(), HasSubstr("1004:1000"));
}

TEST(Peers, SpectatorsAreRefusedWhenThereIsNoRoomForThem) {
    FakeNetwork network;
    EXPECT_EQ(Machine(network, 0, 4, 8).AddSpectator(SPECTATOR), Unsupported);
    Machine host(network, 0, 2, 15);
    for (int count = 0; count < MAX_SPECTATORS; ++count)
        EXPECT_EQ(host.AddSpectator(SPECTATOR + count), Ok);
    EXPECT_EQ(host.AddSpectator(99), TooManySpectators);
}

TEST(Peers, TheOneThatIsAheadIsToldToWaitNowAndThen) {
    Match match(2, false);
    match.PlayTo(10);
    for (int tick = 0; tick < 1000; ++tick) {
        match.silent = tick % 10 == 0 ? 2 : 0;
        match.Tick();
    }
    EXPECT_THAT(match.machines[0].advice, testing::SizeIs(testing::AllOf(testing::Ge(2), testing::Le(4))));
    EXPECT_THAT(match.machines[1].advice, testing::IsEmpty());
}

TEST(Peers, NoiseReplaysAndStrangersChangeNothing) {
    const auto play = [](bool disturbed) {
        Match match(3, false);
        std::vector<FakeNetwork::Datagram> heard;
        match.network.recording = &heard;
        match.network.delay = 40;
        match.PlayTo(1);
        std::minstd_rand chance;
        for (int tick = 0; tick < 1000; ++tick, match.Tick()) {
            if (!disturbed) continue;
            FakeNetwork::Datagram replayed = heard[chance() % (heard.size() - 50)], noise = replayed;
            noise.bytes.resize(chance() % 80);
            std::ranges::generate(noise.bytes, std::ref(chance));
            FakeNetwork::Datagram stranger = heard.back();
            stranger.from = AddressOf(99);
            stranger.bytes[8] += 9; // a sequence number that would leave the real ones behind
            for (const FakeNetwork::Datagram& datagram : {replayed, noise, stranger})
                match.network.Deliver(datagram);
        }
        return std::pair(match.machines[0].history, match.machines[0].TakeNotes());
    };
    EXPECT_EQ(play(true), play(false));
}

TEST(Peers, InputsThatTheQueuesCannotTakeAreDropped) {
    for (const GameInput& input : {GameInput{0, 3}, GameInput{5000, 2}}) {
        FakeNetwork network;
        Machine machine(network, 0, 2);
        BareEndpoint peer(network, 1, 0);
        for (int tick = 0; tick < 50; ++tick) {
            if (tick == 30) peer.endpoint.QueueInput(input);
            machine.Step();
            peer.Poll();
        }
        EXPECT_EQ(machine.state.frame, 8);
    }
}

TEST(UdpSocket, CarriesDatagramsOverLoopbackButThoseOfARelayGoElsewhere) {
    struct Receiver : Udp::Callbacks {
        void OnDatagram(HostAddress, std::span<const uint8_t> datagram) override {
            sizes.push_back(datagram.size());
        }
        std::vector<size_t> sizes;
    } receiver;
    auto socket = std::make_unique<UdpSocket>(0);
    const HostAddress address{HostAddress::LOOPBACK, socket->Port()};
    PollLoop loop;
    Udp udp;
    udp.Open(std::move(socket), loop, receiver);
    Bytes relayed(25);
    std::memcpy(relayed.data(), "tvrrelay", 8);
    udp.SendTo(relayed, address);
    udp.SendTo(std::span(relayed).first(19), address);
    for (int waited = 0; udp.Counters().datagramsReceived < 2 && waited < 30'000; ++waited, Host_Sleep(1000))
        loop.Pump();
    EXPECT_THAT(receiver.sizes, testing::ElementsAre(19));
    EXPECT_EQ(udp.Counters().bytesReceived, 44u);
}

} // namespace

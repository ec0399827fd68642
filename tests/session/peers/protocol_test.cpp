// The bytes between two machines, and one endpoint talking to another.
#include <cstdlib>

#include <gmock/gmock.h>

#include "session/fake_network.h"

namespace {

CompressedInputs Compressed(const std::deque<GameInput>& inputs) {
    CompressedInputs compressed;
    Inputs_Compress(inputs, {}, compressed);
    return compressed;
}

TEST(Wire, EveryMessageHasItsBytes) {
    UdpMsg input{.type = UdpMsgType::Input, .ackFrame = -1, .disconnectRequested = true};
    input.peer_connect_status[1] = {true, 3};
    input.inputs = Compressed({{9, 1, {0}}, {10, 1, {0}}, {11, 1, {5}}});
    const std::pair<UdpMsg, Bytes> cases[] = {
        {{.type = UdpMsgType::SyncRequest, .token = 0x0102}, {1, 2, 1, 0, 0, 0, 0, 0}},
        {{.type = UdpMsgType::SyncReply, .token = 0x0102}, {2, 2, 1, 0, 0}},
        {{.type = UdpMsgType::QualityReport, .token = 7, .frameAdvantage = -2}, {4, 0xFE, 7, 0, 0, 0}},
        {{.type = UdpMsgType::QualityReply, .token = 7}, {5, 7, 0, 0, 0}},
        {{.type = UdpMsgType::KeepAlive}, {6}},
        {{.type = UdpMsgType::InputAck, .ackFrame = -1}, {7, 0xFF, 0xFF, 0xFF, 0x7F}},
        {input,
         {3,    0xFE, 0xFF, 0xFF, 0xFF, 7,    0,    0,    0,    0xFE, 0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0xFF,
          0xFF, 9,    0,    0,    0,    0xFF, 0xFF, 0xFF, 0xFF, 23,   0,    1,    0x0C, 0xB0, 0x00}},
    };
    for (auto [message, body] : cases) {
        message.queue = 2;
        message.magic = 0xBEEF;
        message.sequence = 0x0304;
        body.insert(body.begin(), {0, 0, 0, 0, 2, 0xEF, 0xBE, 4, 3});
        EXPECT_EQ(message.Encode(), body);
        EXPECT_EQ(UdpMsg::Decode(body).value().Encode(), body);
        EXPECT_EQ(UdpMsg::Decode(body).value().ackFrame, message.ackFrame);
        EXPECT_FALSE(UdpMsg::Decode(std::span(body).first(body.size() - 1)));
    }
}

TEST(Wire, InputsAreExpandedOnlyWhenTheyMakeSense) {
    const CompressedInputs sound = Compressed({{4, 1, {1}}, {5, 1, {3}}, {6, 1, {0x82}}});
    const GameInput last{4, 1, {1}};
    const std::vector<GameInput> news = Inputs_Expand(sound, last).value();
    ASSERT_EQ(news.size(), 2u);
    EXPECT_EQ(news[0].Describe(true) + news[1].Describe(false), "(frame:5 size:1  0  1 )(size:1  1  7 )");

    const auto isRefused = [&](auto spoil) {
        CompressedInputs spoilt = sound;
        spoil(spoilt);
        return !Inputs_Expand(spoilt, last);
    };
    EXPECT_TRUE(isRefused([](CompressedInputs& inputs) { inputs.start_frame = 6; }));
    EXPECT_TRUE(isRefused([](CompressedInputs& inputs) { inputs.start_frame = -3; }));
    EXPECT_TRUE(isRefused([](CompressedInputs& inputs) { inputs.input_size = 2; }));
    EXPECT_TRUE(isRefused([](CompressedInputs& inputs) { --inputs.num_bits; }));
    EXPECT_TRUE(isRefused([](CompressedInputs& inputs) { inputs.bits[1] |= 2; })); // bit 128 of one byte
}

TEST(Advantages, WhoeverIsAheadWaitsForHalfOfIt) {
    for (const auto& [remote, advice] : {std::pair{-8, 0}, {4, 0}, {5, 3}, {8, 4}, {30, 9}}) {
        AdvantageTracker tracker;
        for (int frame = 0; frame < 50; ++frame)
            tracker.Record(frame, 0, remote);
        EXPECT_EQ(tracker.AdviseSleep(), advice) << remote;
    }
}

struct Endpoints : testing::Test {
    Endpoints() { network.recording = &sent; }
    void Pass(int milliseconds, bool both = true) {
        for (; milliseconds > 0; milliseconds -= 10) {
            network.Pass(10);
            here.Poll();
            if (both) there.Poll();
        }
    }
    // Of the peer, as if it had sent so many since its last one.
    Bytes Forged(UdpMsg message, int later) {
        const auto last =
            std::ranges::find(sent.rbegin(), sent.rend(), AddressOf(1), &FakeNetwork::Datagram::from);
        const UdpMsg real = UdpMsg::Decode(last->bytes).value();
        if (!message.magic) message.magic = real.magic;
        message.sequence = uint16_t(real.sequence + later);
        return message.Encode();
    }
    std::string TakeEvents() {
        const char* names[] = {"linked", "step", "greeted", "", "lost", "interrupted", "resumed"};
        std::string text;
        for (const EndpointEvent& event : std::exchange(here.events, {})) {
            const int number = event.done + event.millisecondsLeft;
            text += names[event.kind] + (number ? std::to_string(number) : "") + " ";
        }
        return text;
    }

    FakeNetwork network;
    std::vector<FakeNetwork::Datagram> sent;
    BareEndpoint here{network, 0, 1}, there{network, 1, 0};
};

TEST_F(Endpoints, GreetMeasureAndNoticeSilence) {
    here.endpoint.SetTimeout(5000);
    here.endpoint.SetNoticeStart(750);
    network.delay = 50;
    Pass(2500);
    EXPECT_EQ(TakeEvents(), "linked step1 step2 step3 step4 greeted ");
    there.endpoint.QueueInput({20});
    Pass(100);
    here.endpoint.SetLocalFrame(19);
    EXPECT_EQ(here.endpoint.ReadStats().timing.roundTripTime, 100);
    EXPECT_EQ(here.endpoint.ReadStats().timing.localAdvantage, 4);

    Pass(500, false);
    EXPECT_EQ(TakeEvents(), "");
    Pass(500, false);
    Pass(100);
    EXPECT_EQ(TakeEvents(), "interrupted4250 resumed ");
    Pass(4700, false);
    EXPECT_EQ(TakeEvents(), "interrupted4250 ");
    Pass(3000, false);
    EXPECT_EQ(TakeEvents(), "lost ");
}

TEST_F(Endpoints, AnUnansweredGreetingIsRepeatedAndAStaleReplyDoesNotCount) {
    network.lossPercent = 100;
    Pass(20, false); // the peer's first request was on its way already
    sent.clear();
    Pass(2100, false);
    EXPECT_EQ(sent.size(), 4u);
    here.endpoint.Receive(UdpMsg{.type = UdpMsgType::SyncReply, .magic = 5, .token = 0x10000}.Encode());
    here.Poll();
    EXPECT_EQ(TakeEvents(), "");
}

TEST_F(Endpoints, OnlyNewDatagramsOfThePeerCount) {
    Pass(500);
    const auto report = [&](int8_t advantage, int later, uint16_t magic = 0) {
        here.endpoint.Receive(
            Forged({.type = UdpMsgType::QualityReport, .magic = magic, .frameAdvantage = advantage}, later));
        return here.endpoint.ReadStats().timing.remoteAdvantage;
    };
    const uint16_t stranger = UdpMsg::Decode(Forged({}, 0))->magic ^ 0x5555;
    EXPECT_EQ(report(1, 10), 1);
    EXPECT_EQ(report(2, 5), 1);
    EXPECT_EQ(report(3, 10), 1);
    EXPECT_EQ(report(4, 11, stranger), 1);
    for (UdpMsgType type : {UdpMsgType::SyncRequest, UdpMsgType::SyncReply}) {
        here.endpoint.Receive(Forged({.type = type, .magic = stranger}, 20000));
        here.endpoint.Receive(Forged({.type = type}, -5));
    }
    EXPECT_EQ(report(5, 9), 1);
    EXPECT_EQ(report(6, 11), 6);
    EXPECT_EQ(report(7, 30000), 7);
    EXPECT_EQ(report(8, 60000), 8);
    EXPECT_EQ(report(9, 65540), 9);
}

TEST_F(Endpoints, MoreInputsThanADatagramHoldsAllArrive) {
    Pass(500);
    std::vector<GameInput> inputs;
    for (int frame = 0; frame < 40; ++frame) {
        inputs.push_back({frame, GAMEINPUT_MAX_BYTES});
        inputs.back().bits.fill(frame % 2 ? 0 : 0xFF); // each takes more than half a datagram
        here.endpoint.QueueInput(inputs.back());
    }
    Pass(20'000);
    ASSERT_EQ(there.inputs.size(), inputs.size());
    for (const GameInput& input : inputs)
        EXPECT_TRUE(there.inputs[input.frame].Equal(input, false)) << input.frame;
    for (const FakeNetwork::Datagram& datagram : sent)
        ASSERT_LE(datagram.bytes.size(), 549u);
}

TEST_F(Endpoints, OneThatShutsDownTellsItsPeerAndThenFallsSilent) {
    Pass(500);
    TakeEvents();
    there.endpoint.Shutdown();
    there.endpoint.SendPendingInputs();
    there.endpoint.SendPendingInputs();
    Pass(4900);
    EXPECT_EQ(TakeEvents(), "lost ");
    EXPECT_TRUE(there.endpoint.IsAttached());
    Pass(200);
    EXPECT_FALSE(there.endpoint.IsAttached());
}

TEST(SendQueue, TheEnvironmentMakesTheNetworkWorse) {
    FakeNetwork network;
    std::vector<FakeNetwork::Datagram> sent;
    network.recording = &sent;
    setenv("rollback_network_delay", "100", 1);
    setenv("rollback_oop_percent", "100", 1);
    BareEndpoint here(network, 0, 1);
    unsetenv("rollback_network_delay");
    unsetenv("rollback_oop_percent");
    here.endpoint.SendPendingInputs();
    const auto sequencesAfter = [&](int milliseconds) {
        network.Pass(milliseconds);
        here.Poll();
        std::vector<int> sequences;
        for (const FakeNetwork::Datagram& datagram : sent)
            sequences.push_back(UdpMsg::Decode(datagram.bytes)->sequence);
        return sequences;
    };
    EXPECT_THAT(sequencesAfter(65), testing::IsEmpty());
    EXPECT_THAT(sequencesAfter(34), testing::ElementsAre(1));
    EXPECT_THAT(sequencesAfter(2001), testing::ElementsAre(1, 0));
}

} // namespace

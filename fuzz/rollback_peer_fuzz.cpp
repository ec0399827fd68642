// Two to four machines and a spectator play a session, and the input meddles: it holds machines up, loses
// and repeats what they send, and forges datagrams, mostly from real ones so that they get past the header.
// The machines need not agree afterwards, but no invariant of the library may break.
#include "core/byte_reader.h"
#include "session/fake_network.h"

namespace {

using Datagram = FakeNetwork::Datagram;

class Meddler {
  public:
    explicit Meddler(ByteReader& input) : input(input), playerCount(2 + input.ReadUInt8() % 3) {
        std::srand(1); // the magic numbers
        network.recording = &sent;
        const int inputSize = 1 + input.ReadUInt8() % 4;
        for (int player = 0; player < playerCount; ++player)
            machines.emplace_back(network, player, playerCount, inputSize);
        machines[0].AddSpectator(playerCount);
        spectator.emplace(network, playerCount, 0);
        Play(input.ReadUInt8() % 16, 0, 16); // the greeting takes about half of that
    }

    void Meddle() {
        const uint8_t action = input.ReadUInt8(), detail = input.ReadUInt8();
        switch (action % 8) {
        case 0:
        case 1:
            return Play(1 + detail % 8, detail >> 3, action & 128 ? 800 : 16);
        case 2:
            network.lossPercent = detail % 4 * 33;
            network.jitter = detail / 4;
            return;
        case 3:
            return network.Deliver(sent[detail * sent.size() / 256]);
        case 4:
            return ForgeBytes(Recent(detail));
        default:
            return ForgeField(Recent(detail), action / 8);
        }
    }

  private:
    // `standing` has a bit for each machine that does nothing.
    void Play(int frames, int standing, int milliseconds) {
        for (; frames > 0; --frames) {
            network.Pass(milliseconds);
            for (int player = 0; player < playerCount; ++player)
                if (!(standing >> player & 1)) machines[player].Step();
            if (!(standing >> MAX_PLAYERS)) spectator->Poll();
        }
    }

    // Under the number that its sender will use next.
    Datagram Recent(size_t age) {
        Datagram datagram = sent[sent.size() - 1 - age % 32 % sent.size()];
        const auto last = std::find_if(sent.rbegin(), sent.rend(), [&](const Datagram& other) {
            return other.from == datagram.from && other.to == datagram.to;
        });
        UdpMsg message = *UdpMsg::Decode(datagram.bytes);
        message.sequence = UdpMsg::Decode(last->bytes)->sequence + 1 + age / 64;
        datagram.bytes = message.Encode();
        return datagram;
    }

    void ForgeBytes(Datagram datagram) {
        const size_t place = input.ReadUInt8() % datagram.bytes.size(), length = input.ReadUInt8();
        datagram.bytes.resize(std::max(place + length / 2, length % 2 * datagram.bytes.size()));
        std::copy_n(input.ReadBytes(length / 2), length / 2, datagram.bytes.begin() + place);
        network.Deliver(datagram);
    }

    // Near what it was, or anything.
    int Changed(int number) {
        const int8_t step = input.ReadInt8();
        return step % 2 ? int(unsigned(number) + step / 2) : step % 4 ? step / 32 : input.ReadInt32();
    }

    void ForgeField(Datagram datagram, int field) {
        UdpMsg message = *UdpMsg::Decode(datagram.bytes);
        ConnectStatus& status = message.peer_connect_status[field / 8];
        CompressedInputs& inputs = message.inputs;
        switch (field % 8) {
        case 0:
            status.disconnected = true;
            [[fallthrough]];
        case 1:
            status.last_frame = Changed(status.last_frame);
            break;
        case 2:
            message.disconnectRequested = true;
            break;
        case 3:
            inputs.start_frame = Changed(inputs.start_frame);
            break;
        case 4: // further frames, in which nothing changes
            inputs.num_bits += input.ReadUInt8();
            inputs.bits.resize((inputs.num_bits + 7) / 8);
            break;
        case 5:
            message.ackFrame = Changed(message.ackFrame);
            break;
        default:
            message.type = UdpMsgType(1 + input.ReadUInt8() % 7);
            message.frameAdvantage = int8_t(message.token = Changed(int(message.token)));
        }
        datagram.bytes = message.Encode();
        network.Deliver(datagram);
    }

    ByteReader& input;
    const int playerCount;
    std::vector<Datagram> sent;
    FakeNetwork network;
    std::deque<Machine> machines;
    std::optional<BareEndpoint> spectator;
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) try {
    constexpr size_t LONGEST = 256;
    ByteReader input(data, std::min(size, LONGEST), "meddling");
    for (Meddler meddler(input);;)
        meddler.Meddle();
} catch (const DamagedData&) {
    return 0; // the input is used up
}

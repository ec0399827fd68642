// Whatever the peers of a running session may send. The input is a row of datagrams, each behind a byte that
// tells its length and one that tells who sends it, whether its header is made to pass, and how much time
// goes by. No invariant of the library may break.
#include "core/byte_reader.h"
#include "session/fake_network.h"

namespace {

// Gives the datagram the magic number of one that the peer has sent, and a later sequence number.
void Disguise(Bytes& bytes, const Bytes& real, int later) {
    const UdpMsg model = *UdpMsg::Decode(real);
    const Bytes header = UdpMsg{.magic = model.magic, .sequence = uint16_t(model.sequence + later)}.Encode();
    bytes.insert(bytes.begin(), header.begin(), header.end() - 1); // its type is the fuzzer's
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) try {
    ByteReader input(data, size, "datagrams");
    const int playerCount = 2 + input.ReadUInt8() % 3;
    FakeNetwork network;
    std::vector<FakeNetwork::Datagram> greetings;
    network.recording = &greetings;
    Machine machine(network, 0, playerCount, 1);
    machine.AddSpectator(playerCount);
    std::deque<BareEndpoint> peers;
    for (int peer = 1; peer <= playerCount; ++peer)
        peers.emplace_back(network, peer, 0);
    while (machine.Step() != RollbackResult::Ok)
        for (BareEndpoint& peer : peers)
            peer.Poll();
    network.recording = nullptr;

    for (int later = 1;; ++later) {
        const uint8_t length = input.ReadUInt8(), how = input.ReadUInt8();
        const uint8_t* start = input.ReadBytes(length);
        FakeNetwork::Datagram datagram{AddressOf(1 + how % 4), AddressOf(0), {start, start + length}};
        const auto real = std::ranges::find(greetings.rbegin(), greetings.rend(), datagram.from,
                                            &FakeNetwork::Datagram::from);
        if (!(how & 4) && real != greetings.rend()) Disguise(datagram.bytes, real->bytes, later);
        network.Deliver(datagram);
        for (int frames = how >> 3 & 7; frames > 0; --frames) {
            network.Pass(how & 128 ? 400 : 16);
            machine.Step();
        }
    }
} catch (const DamagedData&) {
    return 0; // the input is used up
}

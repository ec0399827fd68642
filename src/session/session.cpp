#include "session/session.h"

#include "session/local_backends.h"
#include "session/peers/peer_backend.h"

using enum RollbackResult;

namespace {

bool IsSupported(int playerCount, int inputSize) {
    return playerCount >= 1 && playerCount <= MAX_PLAYERS && inputSize >= 1 &&
           inputSize <= GAMEINPUT_MAX_BYTES;
}

} // namespace

void RollbackSession_Reset(RollbackSession& session) { session = {}; }

RollbackResult RollbackSession_Open(RollbackSession& session, SessionListener& listener, const char* gameName,
                                    int playerCount, int inputSize, uint16_t localPort) {
    if (playerCount == 1) {
        session.backend = std::make_unique<SinglePlayerBackend>(listener);
        return Ok;
    }
    if (!IsSupported(playerCount, inputSize)) return Unsupported;
    session.backend = std::make_unique<Peer2PeerBackend>(listener, std::make_unique<UdpSocket>(localPort),
                                                         playerCount, inputSize);
    return Ok;
}

RollbackResult RollbackSession_OpenSyncTest(RollbackSession& session, SessionListener& listener,
                                            const char* gameName, int playerCount, int inputSize) {
    if (!IsSupported(playerCount, inputSize)) return Unsupported;
    session.backend = std::make_unique<SyncTestBackend>(listener, playerCount, inputSize);
    return Ok;
}

RollbackResult RollbackSession_Close(RollbackSession& session) {
    if (!session.backend) return NoSession;
    session.backend.reset();
    return Ok;
}

RollbackResult RollbackSession_RegisterPlayer(RollbackSession& session, const RollbackPlayer& player,
                                              int& handle) {
    return session.backend ? session.backend->RegisterPlayer(player, handle) : NoSession;
}

RollbackResult RollbackSession_Service(RollbackSession& session) {
    if (!session.backend) return NoSession;
    const RollbackResult result = session.backend->Poll();
    session.backend->SampleStats(session.stats);
    return result;
}

RollbackResult RollbackSession_SubmitInput(RollbackSession& session, int handle,
                                           std::span<const uint8_t> bytes) {
    return session.backend ? session.backend->SubmitInput(handle, bytes) : NoSession;
}

RollbackResult RollbackSession_ReadInputs(RollbackSession& session, std::span<uint8_t> values,
                                          int& disconnectFlags) {
    return session.backend ? session.backend->ReadInputs(values, disconnectFlags) : NoSession;
}

RollbackResult RollbackSession_FrameDone(RollbackSession& session) {
    return session.backend ? session.backend->FrameDone() : NoSession;
}

RollbackResult RollbackSession_SetInputDelay(RollbackSession& session, int handle, int frames) {
    return session.backend ? session.backend->SetInputDelay(handle, frames) : NoSession;
}

RollbackResult RollbackSession_SetRandomInputs(RollbackSession& session, bool on) {
    return session.backend ? session.backend->SetRandomInputs(on) : NoSession;
}

#include "session/local_backends.h"

#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include "core/scoped_change.h"
#include "host/os/process.h"
#include "session/session_log.h"

using enum RollbackResult;

// --- what both have ----------------------------------------------------------------------------------------

LocalBackend::LocalBackend(SessionListener& listener, int playerCount, int inputSize)
    : listener(listener), currentInputs(playerCount, GameInput{.size = inputSize}) {}

RollbackResult LocalBackend::Poll() {
    if (!std::exchange(running, true)) listener.HandleEvent({SessionEvent::SessionRunning});
    return Ok;
}

RollbackResult LocalBackend::RegisterPlayer(const RollbackPlayer& player, int& handle) {
    if (player.number < 1 || player.number > std::ssize(currentInputs)) return PlayerOutOfRange;
    handle = player.number - 1;
    return Ok;
}

RollbackResult LocalBackend::SubmitInput(int handle, std::span<const uint8_t> bytes) {
    if (!running) return NotSynchronized;
    if (handle < 0 || handle >= std::ssize(currentInputs)) return PlayerOutOfRange;
    currentInputs[handle].Combine(bytes);
    return Ok;
}

void LocalBackend::ClearInputs() {
    for (GameInput& input : currentInputs)
        input.bits = {};
}

// --- one player --------------------------------------------------------------------------------------------

RollbackResult SinglePlayerBackend::SubmitInput(int, std::span<const uint8_t> bytes) {
    return LocalBackend::SubmitInput(0, bytes);
}

RollbackResult SinglePlayerBackend::ReadInputs(std::span<uint8_t> values, int& disconnectFlags) {
    currentInputs[0].CopyTo(values);
    disconnectFlags = 0;
    return Ok;
}

RollbackResult SinglePlayerBackend::FrameDone() {
    ClearInputs();
    return Ok;
}

// --- the sync test -----------------------------------------------------------------------------------------

SyncTestBackend::SyncTestBackend(SessionListener& listener, int playerCount, int inputSize)
    : LocalBackend(listener, playerCount, inputSize), sync({listener}), lastInputs(currentInputs) {}

RollbackResult SyncTestBackend::SetRandomInputs(bool on) {
    randomInputs = on;
    return Ok;
}

void SyncTestBackend::ChooseInputs() {
    lastInputs = currentInputs;
    if (!randomInputs) return;
    for (GameInput& input : std::span(lastInputs).subspan(1))
        for (uint8_t& byte : std::span(input.bits).first(input.size))
            byte = static_cast<uint8_t>(std::rand());
}

RollbackResult SyncTestBackend::ReadInputs(std::span<uint8_t> values, int& disconnectFlags) {
    if (!rollingBack) {
        if (sync.FrameCount() == 0) sync.SaveFrame();
        ChooseInputs();
    }
    const size_t inputSize = lastInputs[0].size;
    ROLLBACK_ASSERT(values.size() >= lastInputs.size() * inputSize);
    for (size_t player = 0; player < lastInputs.size(); ++player)
        lastInputs[player].CopyTo(values.subspan(player * inputSize));
    disconnectFlags = 0;
    return Ok;
}

RollbackResult SyncTestBackend::FrameDone() {
    sync.AdvanceFrame();
    ClearInputs();
    if (!rollingBack) PlayFrameAgain();
    return Ok;
}

namespace {

void Report(const std::string& line) {
    std::puts(line.c_str());
    std::fflush(stdout);
    Host_BreakIntoDebugger();
}

} // namespace

void SyncTestBackend::PlayFrameAgain() {
    using std::to_string;
    const int frame = sync.FrameCount();
    const uint32_t checksum = sync.LastSavedFrame().checksum;
    recordedState.assign(sync.LastSavedFrame().state.begin(), sync.LastSavedFrame().state.end());

    sync.LoadSavedFrame(frame - 1);
    const ScopedChange replay(rollingBack, true);
    if (!listener.AdvanceFrame()) return; // there is nothing to compare with

    if (sync.FrameCount() != frame)
        Report("Frame number " + to_string(sync.FrameCount()) + " does not match saved frame number " +
               to_string(frame));
    const SavedFrame& second = sync.LastSavedFrame();
    if (second.checksum == checksum) return;
    listener.LogState("state-original.log", recordedState);
    listener.LogState("state-rollback.log", second.state);
    listener.CompareStates(recordedState, second.state);
    Report("Checksum for frame " + to_string(frame) + " does not match saved (" + to_string(second.checksum) +
           " != " + to_string(checksum) + ")");
}

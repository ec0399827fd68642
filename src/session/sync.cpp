#include "session/sync.h"

#include <algorithm>

#include "core/scoped_change.h"
#include "session/session_log.h"

Sync::Sync(const SyncConfig& config) : _config(config) {
    for (int player = 0; player < config.num_players; ++player)
        queues.emplace_back(config.input_size);
}

Sync::~Sync() {
    for (SavedFrame& entry : saved)
        Release(entry);
}

// --- inputs ------------------------------------------------------------------------------------------------

bool Sync::QueueLocalInput(int queue, GameInput& input) {
    if (_framecount >= MAX_PREDICTION_FRAMES && _framecount - lastConfirmedFrame >= MAX_PREDICTION_FRAMES) {
        RollbackLog("Rejecting input from emulator: reached prediction barrier.\n");
        return false;
    }
    if (_framecount == 0) SaveFrame();
    RollbackLog("Sending undelayed local frame %d to queue %d.\n", _framecount, queue);
    input.frame = _framecount;
    queues[queue].PushInput(input);
    return true;
}

template<class Fetch> int Sync::GatherInputs(std::span<uint8_t> values, int frame, Fetch fetch) {
    const int size = static_cast<int>(values.size());
    ROLLBACK_ASSERT(size >= _config.num_players * _config.input_size);
    std::ranges::fill(values, 0);
    int disconnectFlags = 0;
    for (int player = 0; player < _config.num_players; ++player) {
        const ConnectStatus& status = (*_config.statuses)[player];
        if (status.disconnected && status.last_frame < frame)
            disconnectFlags |= 1 << player;
        else
            fetch(player).CopyTo(values.subspan(player * _config.input_size));
    }
    return disconnectFlags;
}

int Sync::ReadInputs(std::span<uint8_t> values) {
    return GatherInputs(values, _framecount, [&](int player) {
        GameInput input;
        queues[player].FetchInput(_framecount, input);
        return input;
    });
}

int Sync::ReadConfirmedInputs(std::span<uint8_t> values, int frame) {
    return GatherInputs(values, frame, [&](int player) { return StoredInput(player, frame); });
}

GameInput Sync::StoredInput(int queue, int frame) const {
    GameInput input{frame, _config.input_size};
    queues[queue].FetchConfirmedInput(frame, input);
    return input;
}

void Sync::ConfirmFrame(int frame) {
    lastConfirmedFrame = frame;
    const int firstNeeded = std::min(frame, _framecount); // delayed inputs are known before they are played
    if (firstNeeded <= 0) return;
    for (InputQueue& queue : queues)
        queue.DropConfirmedFrames(firstNeeded - 1);
}

int Sync::NewestFrameWithRoom() const {
    return std::min(lastConfirmedFrame, _framecount) + INPUT_QUEUE_LENGTH - MAX_PREDICTION_FRAMES;
}

// --- saved states ------------------------------------------------------------------------------------------

// Two running sums over signed 16-bit words. They are kept unsigned because the second one can run over.
uint32_t StateChecksum(StateBlock block) {
    constexpr size_t RUN_BYTES = 2 * 360;
    const auto fold = [](uint32_t sum) { return (sum & 0xFFFF) + uint32_t(int32_t(sum) >> 16); };
    uint32_t sum1 = 0xFFFF, sum2 = 0xFFFF;
    const size_t wordBytes = block.size() / 2 * 2;
    for (size_t offset = 0; offset < wordBytes;) {
        for (const size_t end = std::min(offset + RUN_BYTES, wordBytes); offset < end; offset += 2) {
            sum1 += uint32_t(int16_t(block[offset] | block[offset + 1] << 8));
            sum2 += sum1;
        }
        sum1 = fold(sum1);
        sum2 = fold(sum2);
    }
    if (block.size() % 2) {
        sum1 += block.back();
        sum2 += sum1;
    }
    return ((sum2 & 0xFFFF0000) + (sum2 << 16)) | fold(sum1);
}

void Sync::Release(SavedFrame& entry) {
    for (StateBlock block : {entry.state, entry.extra})
        if (block.data()) _config.listener.FreeState(block);
    entry = {};
}

void Sync::AdvanceFrame() {
    ++_framecount;
    SaveFrame();
}

void Sync::SaveFrame() {
    SavedFrame& entry = saved[head];
    Release(entry);
    entry.frame = _framecount;
    _config.listener.SaveState(entry.state, entry.extra);
    entry.checksum = StateChecksum(entry.state);
    RollbackLog("=== Saved frame info %d (size: %zu  checksum: %08x).\n", entry.frame, entry.state.size(),
                entry.checksum);
    head = (head + 1) % saved.size();
}

void Sync::LoadSavedFrame(int frame) {
    if (frame == _framecount) {
        RollbackLog("Skipping NOP.\n");
        return;
    }
    const auto entry = std::ranges::find(saved, frame, &SavedFrame::frame);
    ROLLBACK_ASSERT(entry != saved.end());
    RollbackLog("=== Loading frame info %d (size: %zu  checksum: %08x).\n", frame, entry->state.size(),
                entry->checksum);
    ROLLBACK_ASSERT(!entry->state.empty());
    _config.listener.LoadState(entry->state, entry->extra);
    _framecount = frame;
    head = (entry - saved.begin() + 1) % saved.size(); // the frames after it are saved anew
}

// --- going back --------------------------------------------------------------------------------------------

int Sync::FirstWrongFrame() const {
    int first = GameInput::NullFrame;
    for (int player = 0; player < _config.num_players; ++player) {
        const int wrong = queues[player].FirstWrongFrame();
        RollbackLog("considering incorrect frame %d reported by queue %d.\n", wrong, player);
        if (wrong != GameInput::NullFrame && (first == GameInput::NullFrame || wrong < first)) first = wrong;
    }
    return first;
}

void Sync::VerifyPredictions() {
    if (const int wrong = FirstWrongFrame(); wrong != GameInput::NullFrame)
        Resimulate(wrong);
    else
        RollbackLog("prediction ok.  proceeding.\n");
}

void Sync::Resimulate(int seek_to) {
    // A peer's last inputs and the news of its leaving can arrive together.
    for (const InputQueue& queue : queues)
        if (queue.FirstWrongFrame() != GameInput::NullFrame)
            seek_to = std::min(seek_to, queue.FirstWrongFrame());
    const int framecount = _framecount;
    RollbackLog("Catching up\n");
    resimulatedFrames += framecount - seek_to;
    const ScopedChange replay(rollingBack, true);

    LoadSavedFrame(seek_to);
    ROLLBACK_ASSERT(_framecount == seek_to);
    for (InputQueue& queue : queues)
        queue.ClearPrediction(_framecount);
    for (int frame = seek_to; frame < framecount; ++frame)
        _config.listener.AdvanceFrame();
    ROLLBACK_ASSERT(_framecount == framecount);
    RollbackLog("---\n");
}

// The heart of rollback: counts the frames, keeps the game's state after each of the last ten, and holds
// every player's inputs. It refuses local input before the game gets further ahead than it could go back, and
// plays the frames again from the first one whose prediction was wrong.
#pragma once

#include <array>
#include <vector>

#include "session/input_queue.h"
#include "session/session.h"

constexpr int MAX_PREDICTION_FRAMES = 8;

struct SyncConfig {
    SessionListener& listener;
    int num_players = 0; // 0 for whoever wants only the frames and their states
    int input_size = 0;
    const ConnectStatuses* statuses = nullptr; // the owner's
};

struct SavedFrame {
    StateBlock state, extra;
    int frame = 0;
    uint32_t checksum = 0; // of the state
};

uint32_t StateChecksum(StateBlock block);

class Sync {
  public:
    explicit Sync(const SyncConfig& config);
    ~Sync();
    Sync(const Sync&) = delete;
    Sync& operator=(const Sync&) = delete;

    // --- inputs. Reading answers a bit for each player who is disconnected in that frame ---
    bool QueueLocalInput(int queue, GameInput& input); // for the current frame; false at the barrier
    void QueueRemoteInput(int queue, GameInput input) { queues[queue].PushInput(input); }
    int ReadInputs(std::span<uint8_t> values);
    int ReadConfirmedInputs(std::span<uint8_t> values, int frame);
    GameInput StoredInput(int queue, int frame) const; // all zero when there is none
    void ConfirmFrame(int frame);                      // the game never goes back beyond it
    int NewestFrameWithRoom() const;                   // the queues cannot hold later ones yet
    void SetInputDelay(int queue, int frames) { queues[queue].frameDelay = frames; }
    int InputDelay(int queue) const { return queues[queue].frameDelay; }

    // --- frames ---
    void AdvanceFrame(); // the game has played one
    void SaveFrame();
    void LoadSavedFrame(int frame);
    const SavedFrame& LastSavedFrame() const { return saved[(head + saved.size() - 1) % saved.size()]; }
    void VerifyPredictions();
    void Resimulate(int seek_to); // or from a wrong prediction before that frame

    int FrameCount() const { return _framecount; }
    int LastConfirmedFrame() const { return lastConfirmedFrame; }
    int ResimulatedFrames() const { return resimulatedFrames; }
    bool IsRollingBack() const { return rollingBack; }

  private:
    template<class Fetch> int GatherInputs(std::span<uint8_t> values, int frame, Fetch fetch);
    int FirstWrongFrame() const;
    void Release(SavedFrame& entry);

    const SyncConfig _config;
    std::vector<InputQueue> queues;
    std::array<SavedFrame, MAX_PREDICTION_FRAMES + 2> saved; // a ring
    size_t head = 0;
    int _framecount = 0;
    int lastConfirmedFrame = GameInput::NullFrame;
    int resimulatedFrames = 0;
    bool rollingBack = false;
};

// The sessions that stay on one machine: one player alone, and the sync test, which proves a game
// deterministic by playing every frame twice from the same state. Both run from their first poll on, and
// inputs that are submitted for one frame add up.
#pragma once

#include <vector>

#include "session/sync.h"

class LocalBackend : public Backend {
  public:
    RollbackResult Poll() override;
    RollbackResult RegisterPlayer(const RollbackPlayer& player, int& handle) override;
    RollbackResult SubmitInput(int handle, std::span<const uint8_t> bytes) override;

  protected:
    LocalBackend(SessionListener& listener, int playerCount, int inputSize);
    void ClearInputs();

    SessionListener& listener;
    std::vector<GameInput> currentInputs; // one for each player

  private:
    bool running = false;
};

class SinglePlayerBackend final : public LocalBackend {
  public:
    explicit SinglePlayerBackend(SessionListener& listener)
        : LocalBackend(listener, 1, GAMEINPUT_MAX_BYTES) {}

    RollbackResult SubmitInput(int handle, std::span<const uint8_t> bytes) override;
    RollbackResult ReadInputs(std::span<uint8_t> values, int& disconnectFlags) override;
    RollbackResult FrameDone() override;
};

// Reports on standard output where the two states of a frame differ, and goes on.
class SyncTestBackend final : public LocalBackend {
  public:
    SyncTestBackend(SessionListener& listener, int playerCount, int inputSize);

    RollbackResult ReadInputs(std::span<uint8_t> values, int& disconnectFlags) override;
    RollbackResult FrameDone() override;
    RollbackResult SetRandomInputs(bool on) override; // for all players but the first

  private:
    void ChooseInputs();
    void PlayFrameAgain();

    Sync sync;
    std::vector<GameInput> lastInputs;  // as the game got them the first time
    std::vector<uint8_t> recordedState; // a copy: the second save takes the place of the first
    bool rollingBack = false;
    bool randomInputs = true;
};

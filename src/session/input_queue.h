// One player's inputs for consecutive frames. A frame that has not arrived yet is answered with a prediction,
// the last input over again; when the real one differs, the queue keeps the first such frame until Sync has
// gone back to it.
#pragma once

#include <array>

#include "session/game_input.h"

constexpr int INPUT_QUEUE_LENGTH = 128;

class InputQueue {
  public:
    explicit InputQueue(int inputSize);

    // Frames come without gaps. Afterwards the input tells the frame that it was stored for, which the delay
    // moves, or NullFrame when a lowered delay left no place for it.
    void PushInput(GameInput& input);
    bool FetchInput(int frame, GameInput& input);                // false: it is a prediction
    bool FetchConfirmedInput(int frame, GameInput& input) const; // false: there is none
    void DropConfirmedFrames(int frame);                         // up to and with that one
    void ClearPrediction(int frame);                             // the game goes back to that frame
    int FirstWrongFrame() const { return _first_incorrect_frame; }

    int frameDelay = 0;

  private:
    void PushDelayedInput(const GameInput& input, int frame);
    void CheckPrediction(const GameInput& input, int frame);
    void BeginPrediction(int frame);
    bool IsPredicting() const { return _prediction.frame != GameInput::NullFrame; }
    int NewestIndex() const { return (_head + INPUT_QUEUE_LENGTH - 1) % INPUT_QUEUE_LENGTH; }

    std::array<GameInput, INPUT_QUEUE_LENGTH> _inputs; // a ring
    int _head = 0, _tail = 0, _length = 0;
    int _last_user_added_frame = GameInput::NullFrame; // before the delay
    int _last_added_frame = GameInput::NullFrame;
    int _first_incorrect_frame = GameInput::NullFrame;
    int _last_frame_requested = GameInput::NullFrame; // since the last rollback
    GameInput _prediction;                            // its frame is the next one to be checked
};

#include "session/input_queue.h"

#include <algorithm>

#include "session/session_log.h"

InputQueue::InputQueue(int inputSize) {
    _prediction.Init(GameInput::NullFrame, nullptr, inputSize);
    _inputs.fill({0, inputSize});
}

// --- what comes in -----------------------------------------------------------------------------------------

void InputQueue::PushInput(GameInput& input) {
    RollbackLog("adding input frame number %d to queue.\n", input.frame);
    ROLLBACK_ASSERT(_last_user_added_frame == GameInput::NullFrame ||
                    input.frame == _last_user_added_frame + 1);
    _last_user_added_frame = input.frame;

    RollbackLog("advancing queue head to frame %d.\n", input.frame);
    const int target = input.frame + frameDelay;
    if (target <= _last_added_frame) {
        RollbackLog("Dropping input frame %d (expected next frame to be %d).\n", target,
                    _last_added_frame + 1);
        input.frame = GameInput::NullFrame;
        return;
    }
    for (int padding = _last_added_frame + 1; padding < target; ++padding) {
        RollbackLog("Adding padding frame %d to account for change in frame delay.\n", padding);
        PushDelayedInput(_inputs[NewestIndex()], padding);
    }
    PushDelayedInput(input, target);
    input.frame = target;
}

void InputQueue::PushDelayedInput(const GameInput& input, int frame) {
    RollbackLog("adding delayed input frame number %d to queue.\n", frame);
    ROLLBACK_ASSERT(input.size == _prediction.size);
    ROLLBACK_ASSERT(frame == _last_added_frame + 1);
    _inputs[_head] = input;
    _inputs[_head].frame = _last_added_frame = frame;
    _head = (_head + 1) % INPUT_QUEUE_LENGTH;
    ++_length;
    if (IsPredicting()) CheckPrediction(input, frame);
    ROLLBACK_ASSERT(_length <= INPUT_QUEUE_LENGTH);
}

void InputQueue::CheckPrediction(const GameInput& input, int frame) {
    ROLLBACK_ASSERT(frame == _prediction.frame);
    if (_first_incorrect_frame == GameInput::NullFrame && !_prediction.Equal(input, true)) {
        RollbackLog("frame %d does not match prediction.  marking error.\n", frame);
        _first_incorrect_frame = frame;
    }
    if (frame == _last_frame_requested && _first_incorrect_frame == GameInput::NullFrame) {
        RollbackLog("prediction is correct!  dumping out of prediction mode.\n");
        _prediction.frame = GameInput::NullFrame;
    } else {
        ++_prediction.frame;
    }
}

// --- what goes out -----------------------------------------------------------------------------------------

bool InputQueue::FetchInput(int frame, GameInput& input) {
    RollbackLog("requesting input frame %d.\n", frame);
    ROLLBACK_ASSERT(_first_incorrect_frame == GameInput::NullFrame);
    _last_frame_requested = frame;
    ROLLBACK_ASSERT(frame >= _inputs[_tail].frame);
    if (!IsPredicting()) {
        if (const int offset = frame - _inputs[_tail].frame; offset < _length) {
            input = _inputs[(_tail + offset) % INPUT_QUEUE_LENGTH];
            ROLLBACK_ASSERT(input.frame == frame);
            RollbackLog("returning confirmed frame number %d.\n", frame);
            return true;
        }
        BeginPrediction(frame);
    }
    input = _prediction;
    input.frame = frame;
    RollbackLog("returning prediction frame number %d (%d).\n", frame, _prediction.frame);
    return false;
}

void InputQueue::BeginPrediction(int frame) {
    _prediction.bits = {};
    if (frame == 0) {
        RollbackLog("basing new prediction frame from nothing, you're client wants frame 0.\n");
    } else if (_last_added_frame == GameInput::NullFrame) {
        RollbackLog("basing new prediction frame from nothing, since we have no frames yet.\n");
    } else {
        RollbackLog("basing new prediction frame from previously added frame (queue entry:%d, frame:%d).\n",
                    NewestIndex(), _last_added_frame);
        _prediction = _inputs[NewestIndex()];
    }
    ++_prediction.frame;
}

bool InputQueue::FetchConfirmedInput(int frame, GameInput& input) const {
    ROLLBACK_ASSERT(_first_incorrect_frame == GameInput::NullFrame || frame < _first_incorrect_frame);
    const GameInput& stored = _inputs[frame % INPUT_QUEUE_LENGTH];
    if (stored.frame == frame) input = stored;
    return stored.frame == frame;
}

// --- forgetting --------------------------------------------------------------------------------------------

void InputQueue::DropConfirmedFrames(int frame) {
    ROLLBACK_ASSERT(frame >= 0);
    if (_last_frame_requested != GameInput::NullFrame) frame = std::min(frame, _last_frame_requested);
    RollbackLog("discarding confirmed frames up to %d (last_added:%d length:%d [head:%d tail:%d]).\n", frame,
                _last_added_frame, _length, _head, _tail);
    if (frame >= _last_added_frame) {
        _tail = _head;
        _length = 0;
    } else {
        const int offset = frame - _inputs[_tail].frame + 1;
        RollbackLog("difference of %d frames.\n", offset);
        ROLLBACK_ASSERT(offset >= 0);
        _length -= offset;
        _tail = (_tail + offset) % INPUT_QUEUE_LENGTH;
    }
    RollbackLog("after discarding, new tail is %d (frame:%d).\n", _tail, _inputs[_tail].frame);
    ROLLBACK_ASSERT(_length >= 0);
}

void InputQueue::ClearPrediction(int frame) {
    ROLLBACK_ASSERT(_first_incorrect_frame == GameInput::NullFrame || frame <= _first_incorrect_frame);
    RollbackLog("resetting all prediction errors back to frame %d.\n", frame);
    _prediction.frame = _first_incorrect_frame = _last_frame_requested = GameInput::NullFrame;
}

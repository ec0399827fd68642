// Code of the debugger's own: watches, and the conditions of breakpoints. It comes compiled, with names where
// the game has numbers, and runs in the place of the function at which the game stands. Whatever goes wrong
// in it is its own failure: the game sees no error and no exception.
#pragma once

#include <cstdint>
#include <span>

#include "script/errors.h"

class ByteReader;
class DebugReply;

void Debug_EvaluateWatch(ByteReader& request, DebugReply& reply);
bool Debug_ConditionStops(std::span<const uint8_t> block); // one that fails does
void Debug_EndEvaluationInstance();

// While one lives, errors are only noted. Afterwards the game finds its own errors as it left them.
class DebugEvaluation {
  public:
    DebugEvaluation();
    ~DebugEvaluation();
    DebugEvaluation(const DebugEvaluation&) = delete;
    DebugEvaluation& operator=(const DebugEvaluation&) = delete;

    bool Failed() const { return ErrorPending; }

  private:
    ErrorSuppression suppression;
    bool evaluatingBefore, pendingBefore, dialogsBefore;
    ExceptionState exceptionBefore;
};

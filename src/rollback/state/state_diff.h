// Tells a game's developer why a sync test has failed: reads two states of one frame and names, on the debug
// console, every field, variable, element and member in which their instances differ.
#pragma once

#include "session/session.h"

// `base` was saved when the frame was first played, `rollback` when it was played again.
void StateDiff_Compare(StateBlock base, StateBlock rollback);

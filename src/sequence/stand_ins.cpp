// Holds the place of sequences: no sprite can play one yet.
#include "object/upcalls.h"

bool Sequence_GetFirstFrameHead(const CSequence*, float&) { return false; }

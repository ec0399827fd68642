// Holds the place of sequences: none can be read yet.
#include "core/consoles.h"
#include "object/upcalls.h"
#include "sprite/upcalls.h"

CSequence* Sequence_LoadForSprite(ByteReader, const ByteReader&, SequenceOrigin&) {
    DebugConsole.Output(
        "A sprite has a sequence, which cannot be read yet: its frames are played one by one\n");
    return nullptr;
}
void Sequence_ReleaseFromSprite(CSequence*) {}
bool Sequence_GetFirstFrameHead(const CSequence*, float&) { return false; }

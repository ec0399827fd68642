// Holds the place of sequences: none can be read yet.
#include "core/consoles.h"
#include "room/upcalls.h"
#include "sprite/frame_keys.h"
#include "sprite/upcalls.h"

CSequence* Sequence_LoadForSprite(ByteReader, const ByteReader&, SequenceOrigin&) {
    DebugConsole.Output(
        "A sprite has a sequence, which cannot be read yet: its frames are played one by one\n");
    return nullptr;
}
void Sequence_ReleaseFromSprite(CSequence*) {}
SequenceSpeed Sequence_GetSpeed(const CSequence&) { return {}; }
void Sequence_SetSpeed(CSequence&, SequenceSpeed) {}
std::vector<SequenceMessage> Sequence_ListMessages(const CSequence&) { return {}; }
int Sequence_CountFrameKeys(const CSequence&) { return 0; }
SequenceFrameKey Sequence_GetFrameKey(const CSequence&, int) { return {}; }

// The layers of rooms can name sequences, but none of them can be played.
bool Sequence_Exists(int) { return false; }
int SequenceInstance_CreateForElement(const LayerSequenceElement&) { return -1; }
void SequenceInstance_PerformEvent(int, int, int) {}
void SequenceInstance_Destroy(int) {}
void Layer_DrawSequenceElement(const CullRectangle&, const RoomLayer&, const LayerSequenceElement&) {}
bool Sequence_WrapHeadPosition(const CSequence&, SequenceHead&) { return false; }
bool Sequence_GetSpriteFrame(const CSequence&, float, float&) { return false; }
void Sequence_QueueSpriteMessages(const CSequence&, int, double, float, const SequenceHead&, float) {}

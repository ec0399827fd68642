// The keys by which a sprite's sequence shows its frames, in their order. Defined in sequence/.
#pragma once

class CSequence;

struct SequenceFrameKey {
    float start = 0, length = 0;
    int image = 0; // the sprite's frame
};
int Sequence_CountFrameKeys(const CSequence& sequence); // 0 when it tells nothing of frames
SequenceFrameKey Sequence_GetFrameKey(const CSequence& sequence, int index);

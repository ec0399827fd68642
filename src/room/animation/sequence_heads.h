// The head of whatever plays a sequence, and what the sprites of instances and layers need in order to follow
// one. Defined in sequence/.
#pragma once

class CSequence;

struct SequenceHead {
    float position = 0;
    float direction = 1;
};

float Sequence_GetStride(const CSequence& sequence); // frames in one step of the game
// By its playback mode. True when the head was beyond an end.
bool Sequence_WrapHeadPosition(const CSequence& sequence, SequenceHead& head);
// One step in its direction, or with a negative stride against it; answers the same.
bool Sequence_MoveHead(const CSequence& sequence, float stride, SequenceHead& head);

// The frame at a position, -1 for none. False for a sequence that tells nothing of frames.
bool Sequence_GetSpriteFrame(const CSequence& sequence, float position, float& frame);
// The same with a fraction, which tells how far it is to the frame of the next key.
bool Sequence_GetRunningSpriteFrame(const CSequence& sequence, float position, float& frame);

bool Sequence_HasMessages(const CSequence& sequence);
// For the step from one position to another. The messages will name `id` as their element.
void Sequence_QueueSpriteMessages(const CSequence& sequence, int id, float from, const SequenceHead& to,
                                  bool wrapped);

#include "room/animation/sprite_sequences.h"

#include <algorithm>
#include <cmath>

#include "core/time/game_speed.h"
#include "room/upcalls.h"
#include "sprite/frame_keys.h"
#include "sprite/sprites.h"

namespace {

constexpr double TOLERANCE = 0.00001;

// Frames are counted on beyond the last one, as if the sequence were repeated.
double FindHead(const CSequence& sequence, double frame, int frameCount) {
    const int keyCount = Sequence_CountFrameKeys(sequence);
    const SequenceFrameKey last = Sequence_GetFrameKey(sequence, keyCount - 1);
    const double rounds = frame / frameCount, round = std::floor(rounds);
    const double place = (rounds - round) * keyCount, index = std::floor(place + TOLERANCE);
    const SequenceFrameKey key =
        Sequence_GetFrameKey(sequence, std::min(static_cast<int>(index), keyCount - 1));
    return std::max(place - index, 0.0) * key.length + key.start + round * (last.start + last.length);
}

} // namespace

bool SpriteSequence_Play(const CSprite& sprite, float imageSpeed, int element, SequenceHead& head,
                         float& imageIndex) {
    const double rate = sprite.playbackSpeedType == SPEED_PER_SECOND ? GameSpeed_GetFPS() : 1;
    const SequenceHead before = head;
    head.position += static_cast<float>(sprite.playbackSpeed / rate * head.direction * imageSpeed);
    const bool wrapped = Sequence_WrapHeadPosition(*sprite.sequence, head);
    Sequence_GetSpriteFrame(*sprite.sequence, head.position, imageIndex);
    if (sprite.playbackSpeed != 0)
        Sequence_QueueSpriteMessages(*sprite.sequence, element, rate, sprite.playbackSpeed, before,
                                     head.position);
    return wrapped;
}

void SpriteSequence_Follow(const CSprite& sprite, float imageIndex, SequenceHead& head) {
    float shown = 0;
    if (sprite.frameCount < 1 || Sequence_CountFrameKeys(*sprite.sequence) < 1 ||
        !Sequence_GetSpriteFrame(*sprite.sequence, head.position, shown) ||
        std::abs(imageIndex - shown) <= TOLERANCE)
        return;
    head.position = static_cast<float>(FindHead(*sprite.sequence, imageIndex, sprite.frameCount));
    Sequence_WrapHeadPosition(*sprite.sequence, head);
}

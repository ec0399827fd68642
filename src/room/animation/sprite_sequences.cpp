#include "room/animation/sprite_sequences.h"

#include <algorithm>
#include <cmath>

#include "core/time/game_speed.h"
#include "object/instance.h"
#include "room/animation/sequence_heads.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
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

// Puts the head where the frame is shown, in case game code has chosen another one since the last step.
void Follow(const CSprite& sprite, float imageIndex, SequenceHead& head) {
    float shown = 0;
    if (!Sequence_GetRunningSpriteFrame(*sprite.sequence, head.position, shown) ||
        std::abs(imageIndex - shown) <= TOLERANCE || sprite.frameCount < 1 || !std::isfinite(imageIndex) ||
        Sequence_CountFrameKeys(*sprite.sequence) < 1)
        return;
    head.position = static_cast<float>(FindHead(*sprite.sequence, imageIndex, sprite.frameCount));
    Sequence_WrapHeadPosition(*sprite.sequence, head);
}

// `findElement` tells the id that messages name; few sprites have any.
bool Move(const CSequence& sequence, double stride, SequenceHead& head, auto findElement) {
    const float from = head.position;
    const bool wrapped = Sequence_MoveHead(sequence, static_cast<float>(stride), head);
    if (Sequence_HasMessages(sequence))
        Sequence_QueueSpriteMessages(sequence, findElement(), from,
                                     {head.position, stride < 0 ? -head.direction : head.direction}, wrapped);
    return wrapped;
}

} // namespace

bool SpriteSequence_Play(CInstance& instance, const CSprite& sprite) {
    SequenceHead head{instance.sequencePosition, instance.sequenceDirection};
    Follow(sprite, instance.image_index, head);
    instance.sequencePositionPrevious = head.position;
    const bool wrapped =
        Move(*sprite.sequence, instance.image_speed * Sequence_GetStride(*sprite.sequence), head, [&] {
            const LayerInstanceElement* element = Layer_FindInstanceElement(Room_Current(), instance.id);
            return element ? element->id : -1;
        });
    Sequence_GetRunningSpriteFrame(*sprite.sequence, head.position, instance.image_index);
    instance.sequencePosition = head.position;
    instance.sequenceDirection = head.direction;
    return wrapped;
}

void SpriteSequence_Play(LayerSpriteElement& element, const CSprite& sprite) {
    const double rate = sprite.playbackSpeedType == SPEED_PER_SECOND ? GameSpeed_GetFPS() : 1;
    SequenceHead head{element.sequenceHead, element.sequenceDir};
    Move(*sprite.sequence, sprite.playbackSpeed / rate * element.image_speed, head,
         [&] { return element.id; });
    Sequence_GetSpriteFrame(*sprite.sequence, head.position, element.image_index);
    element.sequenceHead = head.position;
    element.sequenceDir = head.direction;
}

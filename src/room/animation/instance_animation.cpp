#include "room/animation/instance_animation.h"

#include "core/game_format.h"
#include "core/time/game_speed.h"
#include "object/events.h"
#include "room/animation/sprite_sequences.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "sprite/sprites.h"

namespace {

// These two answer whether the animation has come to its end.
bool PlayFrames(CInstance& instance, const CSprite* sprite) {
    float speed = instance.image_speed;
    if (sprite) speed *= sprite->playbackSpeed;
    if (sprite && sprite->playbackSpeedType == SPEED_PER_SECOND) speed /= float(GameSpeed_GetFPS());
    instance.image_index = instance.GetImageIndex() + speed;
    const float count = instance.GetImageNumber();
    if (instance.image_index >= count)
        instance.image_index -= count;
    else if (instance.image_index < 0)
        instance.image_index += count;
    else
        return false;
    return true;
}

bool PlaySequence(CInstance& instance, const CSprite& sprite) {
    SequenceHead head{instance.sequencePosition, instance.sequenceDirection};
    SpriteSequence_Follow(sprite, instance.image_index, head);
    instance.sequencePositionPrevious = head.position;
    const LayerInstanceElement* element = Layer_FindInstanceElement(Room_Current(), instance.id);
    const bool ended = SpriteSequence_Play(sprite, instance.image_speed, element ? element->id : -1, head,
                                           instance.image_index);
    instance.sequencePosition = head.position;
    instance.sequenceDirection = head.direction;
    return ended;
}

} // namespace

void Instance_AdvanceAnimation(CInstance* instance) {
    const CSprite* sprite = LayersEnabled ? Sprite_Get(instance->sprite_index) : nullptr; // has a speed, too
    const bool ended =
        sprite && sprite->sequence ? PlaySequence(*instance, *sprite) : PlayFrames(*instance, sprite);
    if (ended) Instance_PerformEvent(instance, instance, EVENT_OTHER, OTHER_ANIMATION_END);
}

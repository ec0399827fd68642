#include "room/animation/instance_animation.h"

#include "core/game_format.h"
#include "core/time/game_speed.h"
#include "object/events.h"
#include "room/animation/sprite_sequences.h"
#include "sprite/sprites.h"

namespace {

// Answers whether the animation has come to its end.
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

} // namespace

void Instance_AdvanceAnimation(CInstance* instance) {
    if (instance->Has(INSTANCE_FRAMES_LED)) return instance->Set(INSTANCE_FRAMES_LED, false);
    const CSprite* sprite = LayersEnabled ? Sprite_Get(instance->sprite_index) : nullptr; // has a speed, too
    const bool ended =
        sprite && sprite->sequence ? SpriteSequence_Play(*instance, *sprite) : PlayFrames(*instance, sprite);
    if (ended) Instance_PerformEvent(instance, instance, EVENT_OTHER, OTHER_ANIMATION_END);
}

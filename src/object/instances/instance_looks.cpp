// The sprite of an instance, its frames and its skeleton.
#include <cmath>

#include "graphics/view/view.h"
#include "object/instance.h"
#include "object/upcalls.h"
#include "sprite/frame_keys.h"
#include "sprite/sprites.h"
#include "sprite/upcalls.h"
#include "value/conversions.h"

// --- the sprite --------------------------------------------------------------------------------------------

void CInstance::SetSpriteIndex(int32_t index) {
    if (sprite_index == index) return;
    knownFrameCount = -1;
    sprite_index = index;
    const CSprite* sprite = Sprite_Get(index);
    if (sprite) {
        DropSkeleton();
        if (sprite->type == SPRITE_SKELETON) skeleton = Skeleton_NewInstance(index);
    }
    if (std::trunc(image_index) >= static_cast<float>(sprite ? sprite->frameCount : 0)) {
        if (sprite && sprite->sequence && Sequence_CountFrameKeys(*sprite->sequence) > 0)
            sequencePosition = Sequence_GetFrameKey(*sprite->sequence, 0).start;
        image_index = 0;
    }
    MarkShapeChanged();
}

bool CInstance::HasShape() const { return Sprite_Exists(sprite_index) || Sprite_Exists(mask_index); }

float CInstance::GetImageIndex() {
    const CSprite* sprite = skeleton ? Sprite_Get(sprite_index) : nullptr;
    if (!sprite) return image_index;
    const float frames = GetImageNumber();
    if (!skeleton) return image_index; // its sprite has been replaced
    if (frames <= 0 || frames == knownFrameCount) return image_index;
    if (knownFrameCount > 0) { // another animation plays now, at the same point of its length
        const float factor = frames / knownFrameCount;
        image_index *= factor;
        Skeleton_ScaleFrame(skeleton, factor);
    }
    knownFrameCount = frames;
    return image_index;
}

float CInstance::GetImageNumber() {
    const CSprite* sprite = Sprite_Get(sprite_index);
    if (!sprite) return 0;
    if (sprite->type != SPRITE_SKELETON) return static_cast<float>(sprite->frameCount);
    const CSkeletonInstance* pose = GetSkeletonInstance();
    return pose ? Skeleton_GetFrameCount(pose, *sprite) : 0;
}

// --- the skeleton ------------------------------------------------------------------------------------------

CSkeletonInstance* CInstance::GetSkeletonInstance() {
    const CSprite* sprite = Sprite_Get(sprite_index);
    if (!sprite) return skeleton;
    if (skeleton && !Skeleton_IsOfSprite(skeleton, *sprite)) DropSkeleton();
    if (!skeleton && sprite->type == SPRITE_SKELETON) skeleton = Skeleton_NewInstance(sprite_index);
    return skeleton;
}

void CInstance::DropSkeleton() {
    if (skeleton) Skeleton_DeleteInstance(std::exchange(skeleton, nullptr));
}

// --- what drawing and sprites ask --------------------------------------------------------------------------

InstanceLook Instance_GetLook(const CInstance* caller) {
    const CInstance* instance = Caller_AsInstance(const_cast<CInstance*>(caller));
    if (!instance) return {};
    return {.sprite = instance->sprite_index,
            .x = instance->x,
            .y = instance->y,
            .xScale = instance->image_xscale,
            .yScale = instance->image_yscale,
            .angle = instance->image_angle,
            .blend = instance->image_blend,
            .alpha = instance->image_alpha};
}

float Instance_GetImageIndex(CInstance* caller) {
    CInstance* instance = Caller_AsInstance(caller);
    return instance ? instance->GetImageIndex() : 0;
}

int32_t Instance_GetDepth(CInstance* caller) {
    const CInstance* instance = Caller_AsInstance(caller);
    return Real_ToInt32(instance ? instance->depth : GR_Depth);
}

void Sprite_MarkInstancesDirty(int32_t sprite) {
    if (!CurrentInstances) return;
    for (const RoomInstanceList* list : {&CurrentInstances->active, &CurrentInstances->deactivated})
        for (CInstance* instance : *list)
            if (instance->sprite_index == sprite || instance->mask_index == sprite)
                instance->MarkShapeChanged();
}

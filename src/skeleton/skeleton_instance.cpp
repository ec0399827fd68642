#include "skeleton/skeleton_instance.h"

#include <cmath>
#include <utility>

#include "core/check.h"
#include "core/consoles.h"
#include "core/game_format.h"
#include "core/scoped_change.h"
#include "core/time/game_speed.h"
#include "object/event_data.h"
#include "object/events.h"
#include "object/upcalls.h"
#include "skeleton/upcalls.h"
#include "sprite/sprite_drawing.h"
#include "value/conversions.h"

float Skeleton_FrameRate(const CSprite* sprite) {
    if (!LayersEnabled) return float(Room_GetCurrentSpeed().value_or(30));
    return sprite && sprite->playbackSpeedType == SPEED_PER_SECOND ? sprite->playbackSpeed
                                                                   : float(GameSpeed_GetFPS());
}

// --- a skeleton's life -------------------------------------------------------------------------------------

CSkeletonInstance::CSkeletonInstance(std::shared_ptr<CSkeletonSprite> shared)
    : source(std::move(shared)), skeleton(source->data),
      state(skeleton), rootScale{skeleton.bones[0].local.scaleX, skeleton.bones[0].local.scaleY} {
    skeleton.skin = source->data.DefaultSkin();
    SetAnimation(nullptr);
}

CSkeletonInstance::CSkeletonInstance(const CSkeletonInstance& other) : CSkeletonInstance(other.source) {
    if (const rig::TrackEntry* playing = other.state.GetCurrent(0)) {
        state.SetAnimation(0, *playing->animation);
        state.SetTime(0, playing->time);
    }
    state.mixes = other.state.mixes;
    skeleton.skin = other.skeleton.skin;
    spriteAttachments = other.spriteAttachments;
    for (size_t slot = 0; slot < skeleton.slots.size(); ++slot)
        skeleton.slots[slot].attachment = other.skeleton.slots[slot].attachment;
    drawCollision = other.drawCollision;
    lastFrame = other.lastFrame;
    lastDirection = other.lastDirection;

    state.Apply(passedEvents);
    passedEvents.clear(); // the original has had them
    forcePose = false;
    skeleton.position = other.skeleton.position;
    skeleton.scale = other.skeleton.scale;
    skeleton.bones[0].local = other.skeleton.bones[0].local;
    UpdateBounds();
}

void CSkeletonInstance::Release() {
    CHECK_RULE(holders > 0, "each holder lets go of a skeleton once");
    if (--holders == 0) delete this;
}

// --- posing ------------------------------------------------------------------------------------------------

// The frames run in a circle, so the way from one to another is a guess: on in the direction of the last
// step.
void CSkeletonInstance::Advance(float frame, const CSprite* sprite) {
    const float length = GetAnimationFrames(sprite, 0);
    if (!(length > 0)) {
        if (forcePose) state.Update(1);
        return;
    }
    double to = Sprite_WrapFrame(frame, length), from = Sprite_WrapFrame(lastFrame, length);
    if (!forcePose && from == to) return;
    const int direction = std::abs(to - from) < length / 2 ? (from < to) - (from > to) : 0;
    if (lastDirection > 0 && from > to)
        to += length;
    else if (lastDirection < 0 && from < to)
        from += length;
    lastDirection = direction;
    if (from > to && from - to >= length - 1) to += length;
    state.Update((to - from) / length * state.GetCurrent(0)->animation->duration);
}

bool CSkeletonInstance::Recompute(const SkeletonPose& pose, const CSprite* sprite) {
    const float xScale = pose.xScale * rootScale.x, yScale = pose.yScale * rootScale.y;
    const rig::Point signs{xScale < 0 ? -1.0f : 1.0f, yScale < 0 ? -1.0f : 1.0f};
    rig::Placement& root = skeleton.bones[0].local;
    const bool isPlaced = pose.x == skeleton.position.x && pose.y == skeleton.position.y &&
                          std::abs(xScale) == root.scaleX && std::abs(yScale) == root.scaleY &&
                          signs.x == skeleton.scale.x && signs.y == skeleton.scale.y &&
                          pose.angle == root.rotation;
    if (isPlaced && pose.frame == lastFrame && !forcePose && !state.HasEnded() && !skeleton.HasChangedData())
        return false;

    Advance(pose.frame, sprite);
    state.Apply(passedEvents);
    lastFrame = pose.frame;
    forcePose = false;
    skeleton.position = {pose.x, pose.y};
    skeleton.scale = signs;
    root.scaleX = std::abs(xScale);
    root.scaleY = std::abs(yScale);
    root.rotation = pose.angle;
    return true;
}

// An event that asks for a collision poses the skeleton again, which must not run the event again.
void CSkeletonInstance::RunEvents(CInstance* instance) {
    if (runsEvents) return;
    const ScopedChange running(runsEvents, true);
    CInstance* listener = g_pDrawInstance;
    for (const rig::PassedEvent& passed : std::exchange(passedEvents, {})) {
        if (!listener) break;
        const ScopedEventData data({{"name", passed.event->name.c_str()},
                                    {"track", passed.track},
                                    {"integer", passed.event->integer},
                                    {"float", passed.event->number},
                                    {"string", passed.event->text.c_str()}});
        Instance_PerformEvent(listener, listener, EVENT_OTHER, OTHER_ANIMATION_EVENT);
    }
    if (instance) Instance_PerformEvent(instance, instance, EVENT_OTHER, OTHER_ANIMATION_UPDATE);
}

void CSkeletonInstance::Pose(const SkeletonPose& pose, CInstance* instance, const CSprite* sprite) {
    if (!sprite && instance) sprite = Sprite_Get(instance->sprite_index);
    if (!Recompute(pose, sprite) && !instance) return;
    RunEvents(instance);
    skeleton.position = {pose.x, pose.y}; // an event may have tried it out in another place
    UpdateBounds();
}

const rig::Bounds& CSkeletonInstance::PoseForTest(const SkeletonPose& pose) {
    return Recompute(pose, nullptr) ? UpdateBounds() : bounds;
}

const rig::Bounds& CSkeletonInstance::UpdateBounds() {
    skeleton.UpdateWorldTransform();
    bounds.Update(skeleton);
    return bounds;
}

void CSkeletonInstance::ScaleFrame(float factor) { lastFrame = std::trunc(lastFrame * factor); }

// --- tracks ------------------------------------------------------------------------------------------------

bool CSkeletonInstance::SetAnimation(const char* name, int32_t track) {
    constexpr int32_t TRACKS = 1024;
    const std::vector<rig::Animation>& animations = source->data.animations;
    if (animations.empty() || track < 0 || track >= TRACKS) return false;
    const rig::Animation* animation = name ? rig::Find(animations, name) : &animations[0];
    if (!animation) return false;
    const bool isMixed = state.SetAnimation(size_t(track), *animation);
    if (track != 0) return false;
    if (!isMixed) {
        lastFrame = 0;
        lastDirection = 0; // or an animation that was played backwards would make this one start so
        forcePose = true;
    }
    return isMixed;
}

void CSkeletonInstance::ClearTrack(int32_t track) { state.ClearTrack(size_t(track)); }

void CSkeletonInstance::SetMix(const char* from, const char* to, float seconds) {
    const std::vector<rig::Animation>& animations = source->data.animations;
    const rig::Animation *first = rig::Find(animations, from), *second = rig::Find(animations, to);
    if (first && second) state.mixes[{first, second}] = seconds;
}

const char* CSkeletonInstance::GetTrackAnimationName(int32_t track) const {
    const rig::TrackEntry* entry = state.GetCurrent(size_t(track));
    return entry ? entry->animation->name.c_str() : "";
}

float CSkeletonInstance::GetAnimationFrames(const CSprite* sprite, int32_t track) const {
    const rig::TrackEntry* entry = state.GetCurrent(size_t(track));
    return entry ? Skeleton_FrameRate(sprite) * entry->animation->duration : 0;
}

float CSkeletonInstance::GetTrackFrame(int32_t track) const {
    const rig::TrackEntry* entry = state.GetCurrent(size_t(track));
    const float rate = Skeleton_FrameRate();
    if (!entry || rate <= 0) return 0;
    return Sprite_WrapFrame(float(entry->time * rate), GetAnimationFrames(nullptr, track));
}

void CSkeletonInstance::SetTrackFrame(int32_t track, float frame) {
    const float rate = Skeleton_FrameRate();
    if (!state.GetCurrent(size_t(track)) || rate < 1) return;
    state.SetTime(size_t(track), double(Sprite_WrapFrame(frame, GetAnimationFrames(nullptr, track))) / rate);
    forcePose = true;
}

// --- animations by name ------------------------------------------------------------------------------------

const rig::Animation* CSkeletonInstance::FindAnimationOrWarn(const char* name) const {
    const rig::Animation* animation = rig::Find(source->data.animations, name);
    if (!animation) OutputConsole.Output("WARNING: Could not find animation \"%s\"\n", name);
    return animation;
}

float CSkeletonInstance::GetAnimationDuration(const char* name) const {
    const rig::Animation* animation = FindAnimationOrWarn(name);
    return animation ? animation->duration : 0;
}

int32_t CSkeletonInstance::GetAnimationLength(const char* name) const {
    return Real_ToInt32(GetAnimationDuration(name) * Skeleton_FrameRate() + 0.5f);
}

std::vector<double> CSkeletonInstance::GetEventFrames(const char* name, const char* event) const {
    const rig::Animation* animation = FindAnimationOrWarn(name);
    if (!animation) return {};
    std::vector<double> frames;
    for (const rig::Event& key : animation->events)
        if (key.name == event) frames.push_back(key.time * Skeleton_FrameRate());
    if (animation->IsEmpty())
        OutputConsole.Output("WARNING: Animation \"%s\" has no timelines\n", name);
    else if (animation->events.empty())
        OutputConsole.Output("WARNING: Could not find any events in animation \"%s\"\n", name);
    else if (frames.empty())
        OutputConsole.Output("WARNING: Could not find event with name \"%s\" in animation \"%s\"\n", event,
                             name);
    return frames;
}

// --- what instances ask ------------------------------------------------------------------------------------

CSkeletonInstance* Skeleton_OfCaller(CInstance* caller) {
    CInstance* instance = Caller_AsInstance(caller);
    return instance ? instance->GetSkeletonInstance() : nullptr;
}

CSkeletonInstance* Skeleton_NewInstance(int index) {
    const CSprite* sprite = Sprite_Get(index);
    return sprite && sprite->skeleton ? new CSkeletonInstance(sprite->skeleton) : nullptr;
}

CSkeletonInstance* Skeleton_CopyInstance(const CSkeletonInstance* skeleton) {
    return new CSkeletonInstance(*skeleton);
}

void Skeleton_DeleteInstance(CSkeletonInstance* skeleton) { skeleton->Release(); }

bool Skeleton_IsOfSprite(const CSkeletonInstance* skeleton, const CSprite& sprite) {
    return skeleton->source == sprite.skeleton;
}

float Skeleton_GetFrameCount(const CSkeletonInstance* skeleton, const CSprite& sprite) {
    return skeleton->GetAnimationFrames(&sprite, 0);
}

void Skeleton_ScaleFrame(CSkeletonInstance* skeleton, float factor) { skeleton->ScaleFrame(factor); }

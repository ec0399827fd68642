// What sprites ask of the sequence that they carry: its speed, its messages, and which frame it shows when.
#include <cmath>

#include "sequence/sequences.h"
#include "sprite/frame_keys.h"
#include "sprite/upcalls.h"

namespace {

const CKeyFrameStore* FramesOf(const CSequence& sequence) {
    CSequenceBaseTrack* track = sequence.GetFramesTrack();
    return track ? Track_GetKeyframeStore(*track) : nullptr;
}

float SpriteFramesTrack_GetFrameAt(const CKeyFrameStore& store, float position) {
    const KeyAt<CSpriteFramesTrackKey> shown(&store, position, NAN); // no end is special here
    if (!shown.keyframe) return -1;
    const Keyframe* next =
        shown.index + 1 < store.GetKeyframeCount() ? store.keyframes[shown.index + 1] : nullptr;
    const auto* nextKey = next ? next->FirstKey<CSpriteFramesTrackKey>() : nullptr;
    if (!shown) return nextKey ? float(nextKey->imageIndex) : -1;
    const float time = position - shown.keyframe->frame, image = float(shown->imageIndex);
    if (nextKey)
        return image + (float(nextKey->imageIndex) - image) * (time / (next->frame - shown.keyframe->frame));
    return image + time / (shown.keyframe->length == 0 ? 1 : shown.keyframe->length);
}

} // namespace

bool Sequence_GetSpriteFrame(const CSequence& sequence, float position, float& frame) {
    const KeyAt<CSpriteFramesTrackKey> shown(FramesOf(sequence), position, sequence.length);
    if (shown.store) frame = shown ? float(shown->imageIndex) : -1;
    return shown.store;
}

bool Sequence_GetRunningSpriteFrame(const CSequence& sequence, float position, float& frame) {
    const CKeyFrameStore* store = FramesOf(sequence);
    if (store) frame = SpriteFramesTrack_GetFrameAt(*store, position);
    return store;
}

int Sequence_CountFrameKeys(const CSequence& sequence) {
    const CKeyFrameStore* store = FramesOf(sequence);
    return store ? store->GetKeyframeCount() : 0;
}

SequenceFrameKey Sequence_GetFrameKey(const CSequence& sequence, int index) {
    if (index < 0 || index >= Sequence_CountFrameKeys(sequence)) return {};
    const Keyframe& keyframe = *FramesOf(sequence)->keyframes[index];
    const auto* key = keyframe.FirstKey<CSpriteFramesTrackKey>();
    return {keyframe.frame, keyframe.length, key ? key->imageIndex : -1};
}

SequenceSpeed Sequence_GetSpeed(const CSequence& sequence) {
    return {sequence.playbackSpeed, sequence.playbackSpeedType};
}

void Sequence_SetSpeed(CSequence& sequence, SequenceSpeed speed) {
    sequence.playbackSpeed = speed.speed;
    sequence.playbackSpeedType = speed.type;
}

bool Sequence_HasMessages(const CSequence& sequence) {
    return !sequence.messageEventKeyframes->keyframes.empty();
}

std::vector<SequenceMessage> Sequence_ListMessages(const CSequence& sequence) {
    std::vector<SequenceMessage> messages;
    for (const Keyframe* keyframe : sequence.messageEventKeyframes->keyframes)
        if (const auto* key = keyframe->FirstKey<CMessageEventKey>())
            for (const std::string& text : key->events)
                messages.push_back({keyframe->frame, text});
    return messages;
}

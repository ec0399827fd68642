#include "sequence/model/keyframes.h"

#include <cfloat>
#include <cmath>

#include "sequence/views/views.h"

// --- keyframes and stores ----------------------------------------------------------------------------------

Keyframe::Keyframe() : CSequenceBaseClass(KIND) { StructView_Install(*this); }

void Keyframe::AddKey(CTrackKeyBase* key) { channels.Insert(key->channel, Hold(key)); }

void Keyframe::UpdateChangeStamp() {
    for (const auto& entry : channels) {
        if (const auto* curved = TrackKey_As<CCurveTrackKey>(entry.value)) CatchUpWith(curved->GetCurve());
        CatchUpWith(entry.value);
    }
}

void Keyframe::QueueReferences() {
    for (const auto& entry : channels)
        GC_QueueMark(entry.value);
}

CKeyFrameStore::CKeyFrameStore() : CSequenceBaseClass(OBJECT_KEYFRAME_STORE) { StructView_Install(*this); }

bool CKeyFrameStore::AddKeyframe(Keyframe* keyframe) {
    auto place = keyframes.end(); // files have them in order, so the search is short from here
    while (place != keyframes.begin() && place[-1]->frame > keyframe->frame)
        --place;
    if (place != keyframes.begin() && place[-1]->frame == keyframe->frame) return false;
    keyframes.insert(place, Hold(keyframe));
    keyframe->MarkChanged();
    MarkChanged();
    return true;
}

void CKeyFrameStore::UpdateChangeStamp() {
    for (Keyframe* keyframe : keyframes)
        CatchUpWith(keyframe);
}

// --- the keyframe at a position ----------------------------------------------------------------------------

int32_t KeyframeStore_FindKeyAt(const CKeyFrameStore& store, float position, float end) {
    const int32_t count = store.GetKeyframeCount();
    if (count == 0) return -1;
    const auto endOf = [&](int32_t index) {
        const Keyframe& keyframe = *store.keyframes[index];
        if (!keyframe.stretch) return keyframe.frame + keyframe.length;
        return index + 1 < count ? store.keyframes[index + 1]->frame : FLT_MAX;
    };
    // Of keyframes that overlap, the one counts that the search meets first.
    for (int32_t low = 0, high = count;;) {
        const int32_t middle = (low + high) / 2;
        const bool hasBegun = store.keyframes[middle]->frame <= position;
        if (hasBegun && position < endOf(middle)) return middle;
        if (middle == low)
            return middle == count - 1 && position == end && endOf(middle) == end ? middle : -1;
        (hasBegun ? low : high) = middle;
    }
}

float KeyframeStore_GetKeySpan(const CKeyFrameStore& store, int32_t index, float end) {
    const Keyframe& keyframe = *store.keyframes[index];
    if (!keyframe.stretch) return keyframe.length;
    return (index + 1 < store.GetKeyframeCount() ? store.keyframes[index + 1]->frame : end) - keyframe.frame;
}

float KeyframeStore_GetKeyLength(const CKeyFrameStore& store, int32_t index, float end) {
    if (index < 0 || index >= store.GetKeyframeCount()) return 0;
    return KeyframeStore_GetKeySpan(store, index, end) - (store.keyframes[index]->stretch ? 1 : 0);
}

// --- the keyframes that a head has passed ------------------------------------------------------------------

std::optional<KeyframeRange> KeyframeStore_FindRange(const CKeyFrameStore& store, float from, float to,
                                                     float direction, bool inclusiveEnd, float end) {
    const std::vector<Keyframe*>& keyframes = store.keyframes;
    if (keyframes.empty()) return {};
    const float low = std::min(from, to), high = std::max(from, to);
    const bool withLow = direction > 0 || (inclusiveEnd && low == 0);
    const bool withHigh = direction <= 0 || (inclusiveEnd && high == end);
    const auto hasBegun = [&](int32_t index) {
        return withHigh ? keyframes[index]->frame <= high : keyframes[index]->frame < high;
    };
    const auto isOver = [&](const Keyframe* keyframe) {
        return withLow ? keyframe->frame + keyframe->length < low : keyframe->frame + keyframe->length <= low;
    };
    if (!hasBegun(0) || (!keyframes.back()->stretch && isOver(keyframes.back()))) return {};

    const int32_t count = store.GetKeyframeCount();
    int32_t first = Search_LastBefore(count, [&](int32_t index) { return keyframes[index]->frame <= low; });
    if (isOver(keyframes[first])) ++first;
    const int32_t last = Search_LastBefore(count, hasBegun);
    if (last < first) return {};
    return from > to ? KeyframeRange{last, first} : KeyframeRange{first, last};
}

KeyframeRanges CKeyFrameStore::FindKeyframeRange(int32_t mode, float length, const HeadTravel& travel) const {
    const auto find = [&](float from, float to, float direction, bool inclusiveEnd) {
        return KeyframeStore_FindRange(*this, from, to, direction, inclusiveEnd, length);
    };
    const bool forward = travel.direction > 0;
    const bool metAnEnd = travel.wrapped || (forward ? travel.to < travel.from : travel.to > travel.from);
    const float behind = forward ? 0 : length, ahead = forward ? length : 0; // the two ends
    // It has turned, unless it is so slow that rounding has eaten into its stride.
    const bool fellShort = std::abs(travel.to - travel.from) < 0.99f * travel.stride - length * FLT_EPSILON;
    KeyframeRanges ranges;
    if (mode == PLAY_LOOP && metAnEnd) {
        if (travel.from != ahead) ranges[0] = find(travel.from, ahead, travel.direction, true);
        ranges[1] = find(behind, travel.to, travel.direction, true);
    } else if (mode == PLAY_BACK_AND_FORTH && (metAnEnd || fellShort)) {
        if (forward ? travel.from > behind : travel.from < behind)
            ranges[0] = find(travel.from, behind, -travel.direction, false);
        ranges[1] = find(behind, travel.to, travel.direction, true);
    } else if (mode >= PLAY_ONCE && mode <= PLAY_BACK_AND_FORTH) {
        // A head that will turn at an end passes that end when it leaves.
        ranges[0] = find(travel.from, travel.to, travel.direction, mode != PLAY_BACK_AND_FORTH);
    }
    return ranges;
}

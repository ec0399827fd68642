// Keyframes, the stores in which tracks and sequences keep them in the order of their frames, and the
// searches that playing needs: which keyframe is under the head, and which ones the head has passed. Game
// code may leave a store out of order; the searches then answer nonsense, but always keyframes of the store.
#pragma once

#include <array>
#include <optional>

#include "core/containers/robin_hood_map.h"
#include "sequence/model/keys.h"

enum SequencePlaybackMode : int32_t { PLAY_ONCE = 0, PLAY_LOOP = 1, PLAY_BACK_AND_FORTH = 2 };

class Keyframe final : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_KEYFRAME;
    Keyframe();

    void AddKey(CTrackKeyBase* key); // in place of one with the same channel
    // First in the order of the map, which need not be that of the channels.
    template<class Key> Key* FirstKey() const {
        return channels.Count() > 0 ? TrackKey_As<Key>((*channels.begin()).value) : nullptr;
    }
    template<class Key, class Visit> void ForEachKey(Visit visit) const {
        for (const auto& entry : channels)
            if (Key* key = TrackKey_As<Key>(entry.value)) visit(*key);
    }

    float frame = 0, length = 0;
    bool stretch = false;  // it lasts until the next one, whatever its length
    bool disabled = false; // only kept for game code
    CRobinHoodMap<int32_t, CTrackKeyBase*> channels{1};

  private:
    void UpdateChangeStamp() override;
    void QueueReferences() override;
};

// One step of a head.
struct HeadTravel {
    float from = 0, to = 0;
    float direction = 1;  // in which it runs now
    bool wrapped = false; // it has gone over an end of the sequence
    float stride = 0;     // how far it gets without turning; 0 when that is not known
};

// Both ends belong to it. Backwards, the first is the higher one.
struct KeyframeRange {
    int32_t first, last;
};
using KeyframeRanges = std::array<std::optional<KeyframeRange>, 2>; // before and after an end

class CKeyFrameStore final : public CSequenceBaseClass {
  public:
    CKeyFrameStore();

    bool AddKeyframe(Keyframe* keyframe); // false when there is one at the same frame
    int32_t GetKeyframeCount() const { return static_cast<int32_t>(keyframes.size()); }
    KeyframeRanges FindKeyframeRange(int32_t mode, float length, const HeadTravel& travel) const;

    std::vector<Keyframe*> keyframes;

  private:
    void UpdateChangeStamp() override;
    void QueueReferences() override { QueueAll(keyframes); }
};

// In all of these `end` is the length of the sequence.

// -1 when no keyframe covers the position. The last one also covers the very end, if it lasts until then.
int32_t KeyframeStore_FindKeyAt(const CKeyFrameStore& store, float position, float end);
// For a stretched keyframe, the span goes up to the next one and the length is one frame less.
float KeyframeStore_GetKeySpan(const CKeyFrameStore& store, int32_t index, float end);
float KeyframeStore_GetKeyLength(const CKeyFrameStore& store, int32_t index, float end);
// What a move in one direction touches. Where it began belongs to it, where it stopped does not, unless that
// is an end of the sequence and `inclusiveEnd` is set.
std::optional<KeyframeRange> KeyframeStore_FindRange(const CKeyFrameStore& store, float from, float to,
                                                     float direction, bool inclusiveEnd, float end);

// The first key of the keyframe that covers a position.
template<class Key> struct KeyAt {
    KeyAt(const CKeyFrameStore* store, float position, float end)
        : store(store), index(store ? KeyframeStore_FindKeyAt(*store, position, end) : -1),
          keyframe(index >= 0 ? store->keyframes[index] : nullptr),
          key(keyframe ? keyframe->FirstKey<Key>() : nullptr), end(end) {}

    explicit operator bool() const { return key; }
    Key* operator->() const { return key; }
    float Span() const { return KeyframeStore_GetKeySpan(*store, index, end); }
    float Length() const { return KeyframeStore_GetKeyLength(*store, index, end); }
    // How far a head is into the keyframe, from 0 to `most`.
    float TimeAt(float head, float most) const {
        return std::max(std::min(head - keyframe->frame, most), 0.0f);
    }

    const CKeyFrameStore* store;
    int32_t index;
    Keyframe* keyframe;
    Key* key;
    float end;
};

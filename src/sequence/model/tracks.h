// Tracks: each shows or plays one thing by its keyframes, or groups other tracks, or gives the track above it
// a parameter such as its position. Game code may put one track into several lists, but never below itself.
#pragma once

#include "sequence/model/keyframes.h"

// What a parameter track drives. Masks of parameters have the bit 1 << id.
enum TrackParameter : int32_t {
    PARAMETER_NONE = 0,
    PARAMETER_GAIN = 5,
    PARAMETER_PITCH = 6,
    PARAMETER_FALLOFF = 7,
    PARAMETER_ROTATION = 8,
    PARAMETER_BLEND_ADD = 9,
    PARAMETER_BLEND_MULTIPLY = 10,
    PARAMETER_MASK = 12,
    PARAMETER_SUBJECT = 13,
    PARAMETER_POSITION = 14,
    PARAMETER_SCALE = 15,
    PARAMETER_ORIGIN = 16,
    PARAMETER_IMAGE_SPEED = 17,
    PARAMETER_IMAGE_INDEX = 18,
    PARAMETER_FRAME_SIZE = 20,
    PARAMETER_CHARACTER_SPACING = 21,
    PARAMETER_LINE_SPACING = 22,
    PARAMETER_PARAGRAPH_SPACING = 23,
};
constexpr uint32_t Parameter_Bit(int32_t id) { return id > 0 && id < 32 ? 1u << id : 0; }
TrackParameter Parameter_FromName(const char* name); // whatever the case of its letters

constexpr int32_t TRAIT_CHILDREN_IGNORE_ORIGIN = 1;

class CSequenceBaseTrack;
using TrackList = std::vector<CSequenceBaseTrack*>;

class CSequenceBaseTrack : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_SEQUENCE_TRACK;
    explicit CSequenceBaseTrack(SequenceTrackType type); // see Track_Create

    bool IsVisible() const { return visible; }
    bool IsEnabled() const { return enabled; }
    bool IsParameter() const { return type >= TRACK_REAL && type <= TRACK_STRING; }
    bool TakesNode() const { return enabled && !IsParameter(); } // in the tree of a playing sequence
    bool Contains(const CSequenceBaseTrack* track) const;        // at any depth, or is that track

    void DetachWeakRefs() override;

    const int32_t index; // counts all tracks of a game, in the order in which they were made
    const SequenceTrackType type;
    int32_t subType = PARAMETER_NONE;
    int32_t traits = 0;
    bool applyOnce = false; // a parameter that is evaluated at first, and then held
    bool visible = true, enabled = true;
    int32_t linkedIndex = -1;                  // of a track whose keys it uses in place of its own
    CSequenceBaseTrack* linkedTrack = nullptr; // once that was found
    CKeyFrameStore* keyframes = nullptr;       // its own; null for groups and the parts of clip masks
    TrackList tracks;
    std::vector<CAnimCurve*> ownedCurves; // they leave their table when the track goes
    std::string name;

  protected:
    void QueueReferences() override;
};

// Drawing finds the two parts among the sub-tracks; these are what game code has named.
class CSequenceClipMaskTrack final : public CSequenceBaseTrack {
  public:
    CSequenceClipMaskTrack() : CSequenceBaseTrack(TRACK_CLIP_MASK) {}

    CSequenceBaseTrack *mask = nullptr, *subject = nullptr;

  private:
    void QueueReferences() override;
};

CSequenceBaseTrack* Track_Create(int32_t type); // null for a number that is no type of track
CSequenceBaseTrack* Track_Get(int32_t index);   // null when there is none
void Track_ForgetAll();                         // the next game counts from 0 again

TrackList Track_GetNamedParts(const CSequenceBaseTrack& track); // mask and subject, as far as it has them
CSequenceBaseTrack* Track_GetLinkedTrack(CSequenceBaseTrack& track);
CSequenceBaseTrack& Track_FollowLinks(CSequenceBaseTrack& track);
inline CSequenceBaseTrack& Track_GetKeyHolder(CSequenceBaseTrack& track) {
    return track.linkedIndex < 0 ? track : Track_FollowLinks(track);
}
inline CKeyFrameStore* Track_GetKeyframeStore(CSequenceBaseTrack& track) {
    return Track_GetKeyHolder(track).keyframes;
}
int32_t Track_GetKeyframeCount(CSequenceBaseTrack& track);

#include "sequence/model/tracks.h"

#include <cstring>
#include <unordered_map>
#include <unordered_set>

#include "sequence/model/parameter_tracks.h"
#include "sequence/views/views.h"

namespace {

// Keeps nothing alive: tracks sign off when they go.
std::unordered_map<int32_t, CSequenceBaseTrack*> TrackTable;
int32_t NextTrackIndex = 0;

} // namespace

TrackParameter Parameter_FromName(const char* name) {
    constexpr std::pair<const char*, TrackParameter> NAMES[] = {
        {"position", PARAMETER_POSITION},
        {"scale", PARAMETER_SCALE},
        {"gain", PARAMETER_GAIN},
        {"pitch", PARAMETER_PITCH},
        {"falloff", PARAMETER_FALLOFF},
        {"rotation", PARAMETER_ROTATION},
        {"blend_add", PARAMETER_BLEND_ADD},
        {"blend_multiply", PARAMETER_BLEND_MULTIPLY},
        {"mask", PARAMETER_MASK},
        {"subject", PARAMETER_SUBJECT},
        {"origin", PARAMETER_ORIGIN},
        {"image_speed", PARAMETER_IMAGE_SPEED},
        {"image_index", PARAMETER_IMAGE_INDEX},
        {"image_angle", PARAMETER_ROTATION},
        {"image_blend", PARAMETER_BLEND_MULTIPLY},
        {"frameSize", PARAMETER_FRAME_SIZE},
        {"characterSpacing", PARAMETER_CHARACTER_SPACING},
        {"lineSpacing", PARAMETER_LINE_SPACING},
        {"paragraphSpacing", PARAMETER_PARAGRAPH_SPACING},
        {"frame_size", PARAMETER_FRAME_SIZE},
        {"character_spacing", PARAMETER_CHARACTER_SPACING},
        {"line_spacing", PARAMETER_LINE_SPACING},
        {"paragraph_spacing", PARAMETER_PARAGRAPH_SPACING},
    };
    for (const auto& [known, parameter] : NAMES)
        if (strcasecmp(name, known) == 0) return parameter;
    return PARAMETER_NONE;
}

// --- a track's life ----------------------------------------------------------------------------------------

CSequenceBaseTrack::CSequenceBaseTrack(SequenceTrackType type)
    : CSequenceBaseClass(KIND), index(NextTrackIndex++), type(type) {
    TrackTable[index] = this;
    if (TrackType_HasKeys(type)) keyframes = Hold(new CKeyFrameStore);
    StructView_Install(*this);
}

CSequenceBaseTrack* Track_Create(int32_t type) {
    if (type < TRACK_GRAPHIC || type == KEY_MESSAGE || type == KEY_MOMENT) return nullptr;
    if (type > TRACK_GROUP && !TrackType_HasKeys(type)) return nullptr;
    const auto known = static_cast<SequenceTrackType>(type);
    if (known == TRACK_REAL || known == TRACK_COLOUR) return new CSequenceParameterTrack(known);
    return known == TRACK_CLIP_MASK ? new CSequenceClipMaskTrack : new CSequenceBaseTrack(known);
}

void CSequenceBaseTrack::DetachWeakRefs() {
    for (CAnimCurve* curve : ownedCurves)
        AnimCurve_Destroy(curve);
    if (Track_Get(index) == this) TrackTable.erase(index); // it may be left over from the game before
    WZObjectBase::DetachWeakRefs();
}

void CSequenceBaseTrack::QueueReferences() {
    QueueAll(ownedCurves);
    QueueAll(tracks);
    GC_QueueMark(keyframes);
    GC_QueueMark(linkedTrack);
}

void CSequenceClipMaskTrack::QueueReferences() {
    CSequenceBaseTrack::QueueReferences();
    GC_QueueMark(mask);
    GC_QueueMark(subject);
}

CSequenceBaseTrack* Track_Get(int32_t index) {
    const auto found = TrackTable.find(index);
    return found == TrackTable.end() ? nullptr : found->second;
}

void Track_ForgetAll() {
    TrackTable = {};
    NextTrackIndex = 0;
}

// --- tracks among each other -------------------------------------------------------------------------------

TrackList Track_GetNamedParts(const CSequenceBaseTrack& track) {
    if (track.type != TRACK_CLIP_MASK) return {};
    const auto& clip = static_cast<const CSequenceClipMaskTrack&>(track);
    TrackList parts{clip.mask, clip.subject};
    std::erase(parts, nullptr);
    return parts;
}

bool CSequenceBaseTrack::Contains(const CSequenceBaseTrack* track) const {
    std::unordered_set<const CSequenceBaseTrack*> seen;
    for (std::vector<const CSequenceBaseTrack*> open{this}; !open.empty();) {
        const CSequenceBaseTrack* next = open.back();
        open.pop_back();
        if (next == track) return true;
        if (!seen.insert(next).second) continue;
        for (const TrackList& list : {next->tracks, Track_GetNamedParts(*next)})
            open.insert(open.end(), list.begin(), list.end());
    }
    return false;
}

CSequenceBaseTrack* Track_GetLinkedTrack(CSequenceBaseTrack& track) {
    if (!track.linkedTrack && track.linkedIndex >= 0)
        track.linkedTrack = track.Hold(Track_Get(track.linkedIndex));
    return track.linkedTrack;
}

// Links may run in a circle; a second walker at half the pace is then caught up with.
CSequenceBaseTrack& Track_FollowLinks(CSequenceBaseTrack& track) {
    CSequenceBaseTrack *last = &track, *slow = &track;
    for (bool slowMoves = false; CSequenceBaseTrack* next = Track_GetLinkedTrack(*last);
         slowMoves = !slowMoves) {
        if (next == slow) return track;
        last = next;
        if (slowMoves) slow = slow->linkedTrack;
    }
    return *last;
}

int32_t Track_GetKeyframeCount(CSequenceBaseTrack& track) {
    const CKeyFrameStore* store = Track_GetKeyframeStore(track);
    return store ? store->GetKeyframeCount() : 0;
}

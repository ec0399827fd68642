#include "sequence/playback/track_paths.h"

size_t TrackPathHash::operator()(const TrackPath& path) const {
    size_t hash = 0;
    for (const CSequenceBaseClass* object : path)
        hash = hash * 31 + reinterpret_cast<uintptr_t>(object);
    return hash;
}

CSequence* TrackPath_FindNested(const TrackPath& path, const CSequenceTrackKey& key) {
    CSequence* nested = Sequence_Get(key.sequence);
    return std::ranges::find(path, nested) == path.end() ? nested : nullptr;
}

namespace {

class OccurrenceWalk {
  public:
    OccurrenceWalk(SequenceTrackType type, const OccurrenceVisitor& visit) : type(type), visit(visit) {}

    void Walk(CSequence& sequence) {
        const PathStep step(path, {&sequence});
        Walk(sequence.tracks);
    }

  private:
    void Walk(const TrackList& tracks) {
        if (TrackPath_IsFull(path)) return;
        for (CSequenceBaseTrack* track : tracks) {
            const PathStep step(path, {track});
            if (track->type == type || track->type == TRACK_SEQUENCE) WalkKeys(*track);
            for (CSequenceBaseTrack* part : Track_GetNamedParts(*track))
                if (std::ranges::find(track->tracks, part) == track->tracks.end()) Walk(TrackList{part});
            Walk(track->tracks);
        }
    }

    // Through links, as they are played: a linked track's own store is empty.
    void WalkKeys(CSequenceBaseTrack& track) {
        const CKeyFrameStore* store = Track_GetKeyframeStore(track);
        if (!store) return;
        for (Keyframe* keyframe : store->keyframes)
            for (const auto& entry : keyframe->channels) {
                if (entry.value->type != track.type) continue;
                const PathStep step(path, {keyframe, entry.value});
                if (const auto* key = TrackKey_As<CSequenceTrackKey>(entry.value); !key)
                    visit(path);
                else if (CSequence* nested = TrackPath_FindNested(path, *key))
                    Walk(*nested);
            }
    }

    const SequenceTrackType type;
    const OccurrenceVisitor& visit;
    TrackPath path; // its own: game code can ask for a walk while a sequence is being drawn
};

} // namespace

void Sequence_ForEachOccurrence(CSequence& sequence, SequenceTrackType type, const OccurrenceVisitor& visit) {
    OccurrenceWalk(type, visit).Walk(sequence);
}

std::vector<int32_t> Sequence_CollectObjectIndices(CSequence& sequence) {
    std::vector<int32_t> objects;
    Sequence_ForEachOccurrence(sequence, TRACK_INSTANCE, [&](const TrackPath& path) {
        const int32_t object = static_cast<const CInstanceTrackKey*>(path.back())->objectIndex;
        if (object != -1 && std::ranges::find(objects, object) == objects.end()) objects.push_back(object);
    });
    return objects;
}

// Which nested sequence a track plays at a head. Evaluation and drawing must agree on that, or nodes would be
// drawn that stem from another time.
#pragma once

#include <cmath>

#include "sequence/playback/track_paths.h"

// The whole frame that the head is in decides, so a nested sequence is over at the very end of the outer one.
struct NestedKey : KeyAt<CSequenceTrackKey> {
    NestedKey(CSequenceBaseTrack& track, float head, float length)
        : KeyAt(Track_GetKeyframeStore(track), head, length) {
        const float frame = std::trunc(head);
        if (key && frame >= keyframe->frame && frame < keyframe->frame + Span())
            nested = TrackPath_FindNested(SequenceEvalStack, *key);
    }

    CSequence* nested = nullptr; // null when nothing is played
};

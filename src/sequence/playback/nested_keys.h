// Which nested sequence a track plays at a head. Evaluation and drawing must agree on that, or nodes would be
// drawn that stem from another time.
#pragma once

#include <cmath>

#include "sequence/playback/eval_nodes.h"
#include "sequence/playback/track_paths.h"

// The whole frame that the head is in decides. But at the very end of the outer sequence, its last key shows.
struct NestedKey : KeyAt<CSequenceTrackKey> {
    NestedKey(CSequenceBaseTrack& track, float head, float length)
        : KeyAt(Track_GetKeyframeStore(track), head, length) {
        const float frame = std::trunc(head);
        if (key && (head == end || (frame >= keyframe->frame && frame < keyframe->frame + Span())))
            nested = TrackPath_FindNested(SequenceEvalStack, *key);
    }

    // In the nested sequence's own frames, through all of its rounds.
    float NestedTimeAt(float head, const CSequence& outer, const TrackEvalNode& node) const {
        const float speed = node.setFlags & NODE_IMAGE_SPEED_SET ? node.imagespeed : 1;
        // A loop does not begin anew at the very end of its key.
        const float most = nested->loopmode == PLAY_LOOP ? std::nextafter(Span(), 0.0f) : Span();
        return TimeAt(head, most) * Sequence_GetNestedRate(*nested, outer) * speed;
    }

    CSequence* nested = nullptr; // null when nothing is played
};

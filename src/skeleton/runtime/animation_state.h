// Plays animations on a skeleton: one on each track, in a loop, higher tracks over lower ones. An animation
// writes only what it has keys for, so what game code sets elsewhere stays; and when it ends, what it wrote
// goes back to the setup pose.
#pragma once

#include <map>
#include <vector>

#include "skeleton/runtime/skeleton.h"

namespace rig {

struct TrackEntry {
    const Animation* animation;
    double time = 0;       // seconds; goes on beyond the duration, and below 0
    double eventsUpTo = 0; // the keys until here have been told
    float mixTime = 0, mixDuration = 0;
    bool applied = false;
};

struct PassedEvent {
    size_t track;
    const Event* event;
};

class AnimationState {
  public:
    explicit AnimationState(Skeleton& skeleton) : skeleton(skeleton) {}

    // Seconds in which the second animation takes over from the first; at once for those not listed.
    std::map<std::pair<const Animation*, const Animation*>, float> mixes;

    const TrackEntry* GetCurrent(size_t track) const;            // null for an empty track
    bool SetAnimation(size_t track, const Animation& animation); // answers whether it is mixed in
    void ClearTrack(size_t track);
    void SetTime(size_t track, double time); // the keys on the way there are not told

    void Update(double seconds); // backwards when negative, which passes no events
    void Apply(std::vector<PassedEvent>& events);
    bool HasEnded() const { return !ended.empty(); } // an animation, whose traces the next Apply removes

  private:
    using Track = std::vector<TrackEntry>; // those that fade out, then the current one

    void ReleaseSlots(const TrackEntry& entry);
    void DropOldest(Track& track, size_t count);

    Skeleton& skeleton;
    std::vector<Track> tracks;
    std::vector<const Animation*> ended;
};

} // namespace rig

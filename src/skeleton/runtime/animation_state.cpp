#include "skeleton/runtime/animation_state.h"

#include <cmath>
#include <utility>

namespace rig {

namespace {

// Times are sums of steps, and may fall just short of the key that they are meant to reach.
constexpr double SLACK = 1e-5;

// --- keys --------------------------------------------------------------------------------------------------

float TimeInLoop(const TrackEntry& entry) {
    const double duration = entry.animation->duration;
    if (duration <= 0) return 0;
    return float(entry.time - std::floor((entry.time + SLACK) / duration) * duration);
}

// The last one that has been reached; null before the first.
template<class Key> const Key* KeyAt(const std::vector<Key>& keys, float time) {
    const auto after = std::ranges::upper_bound(keys, time + float(2 * SLACK), {}, &Key::time);
    return after == keys.begin() ? nullptr : &after[-1];
}

float Ease(const std::array<Point, 2>& handles, float share) {
    const auto curve = [](float first, float second, float along) {
        const float rest = 1 - along;
        return 3 * rest * along * (rest * first + along * second) + along * along * along;
    };
    float along = 0.5f;
    for (float step = 0.25f; step > 1e-5f; step /= 2)
        along += curve(handles[0].x, handles[1].x, along) < share ? step : -step;
    return curve(handles[0].y, handles[1].y, along);
}

std::array<float, 4> Interpolate(const NumberKey& key, const NumberKey& next, float time) {
    float share = std::max(0.0f, time - key.time) / (next.time - key.time);
    if (key.easing) share = Ease(*key.easing, share);
    std::array<float, 4> values;
    for (size_t i = 0; i < values.size(); ++i)
        values[i] = key.values[i] + (next.values[i] - key.values[i]) * share;
    return values;
}

// --- writing into the skeleton -----------------------------------------------------------------------------

void Blend(float& value, float target, float strength) {
    value = strength == 1 ? target : value + (target - value) * strength;
}

void BlendColour(Colour& colour, const Colour& target, float strength) {
    for (size_t i = 0; i < colour.size(); ++i)
        Blend(colour[i], target[i], strength);
}

// The keys of bones count from the setup pose.
void WriteBone(Placement& bone, const Placement& setup, Channel channel, Point value, float strength) {
    if (channel == Channel::rotate) {
        const float target = setup.rotation + value.x;
        // Two poses are mixed the short way round.
        Blend(bone.rotation,
              strength == 1 ? target : bone.rotation + std::remainder(target - bone.rotation, 360.0f),
              strength);
    } else if (channel == Channel::translate) {
        Blend(bone.x, setup.x + value.x, strength);
        Blend(bone.y, setup.y + value.y, strength);
    } else if (channel == Channel::scale) {
        Blend(bone.scaleX, setup.scaleX * value.x, strength);
        Blend(bone.scaleY, setup.scaleY * value.y, strength);
    } else {
        Blend(bone.shearX, setup.shearX + value.x, strength);
        Blend(bone.shearY, setup.shearY + value.y, strength);
    }
}

void Write(Skeleton& skeleton, const NumberTimeline& timeline, const std::array<float, 4>& values,
           float strength) {
    if (timeline.channel == Channel::colour)
        BlendColour(skeleton.slots[timeline.target].colour, values, strength);
    else if (timeline.channel == Channel::dark)
        BlendColour(skeleton.slots[timeline.target].dark, values, strength);
    else
        WriteBone(skeleton.bones[timeline.target].local, skeleton.data.bones[timeline.target].setup,
                  timeline.channel, {values[0], values[1]}, strength);
}

std::array<float, 4> SetupValues(const SkeletonData& data, const NumberTimeline& timeline) {
    if (timeline.channel == Channel::colour) return data.slots[timeline.target].colour;
    if (timeline.channel == Channel::dark) return data.slots[timeline.target].dark.value_or(Colour{});
    if (timeline.channel == Channel::scale) return {1, 1};
    return {};
}

void ResetNumbers(Skeleton& skeleton, const Animation& animation) {
    for (const NumberTimeline& timeline : animation.numbers)
        Write(skeleton, timeline, SetupValues(skeleton.data, timeline), 1);
}

void ResetSlots(Skeleton& skeleton, const Animation& animation) {
    for (const AttachmentTimeline& timeline : animation.attachments)
        skeleton.ResetAttachment(timeline.slot);
    if (!animation.drawOrders.empty()) skeleton.ResetDrawOrder();
}

// --- mixing ------------------------------------------------------------------------------------------------

float MixedIn(const TrackEntry& entry) {
    return entry.mixTime < entry.mixDuration ? entry.mixTime / entry.mixDuration : 1;
}

// What a later animation has keys for too, it covers by itself as it grows stronger. The rest has to fade.
float Strength(const NumberTimeline& timeline, std::span<const TrackEntry> entryAndLater) {
    float strength = MixedIn(entryAndLater.front());
    for (const TrackEntry& later : entryAndLater.subspan(1)) {
        if (std::ranges::binary_search(later.animation->numbers, timeline.Property(), {},
                                       &NumberTimeline::Property))
            break;
        strength *= 1 - MixedIn(later);
    }
    return strength;
}

void ApplyNumbers(Skeleton& skeleton, std::span<const TrackEntry> entryAndLater) {
    const float time = TimeInLoop(entryAndLater.front());
    for (const NumberTimeline& timeline : entryAndLater.front().animation->numbers) {
        const NumberKey* key = KeyAt(timeline.keys, time);
        const bool holds = key && (key->stepped || key == &timeline.keys.back());
        Write(skeleton, timeline,
              !key    ? SetupValues(skeleton.data, timeline)
              : holds ? key->values
                      : Interpolate(key[0], key[1], time),
              Strength(timeline, entryAndLater));
    }
}

// Attachments and the draw order cannot be mixed: they belong to the newest animation of a track.
void ApplySlots(Skeleton& skeleton, const TrackEntry& entry) {
    const float time = TimeInLoop(entry);
    for (const AttachmentTimeline& timeline : entry.animation->attachments)
        if (const AttachmentKey* key = KeyAt(timeline.keys, time))
            skeleton.slots[timeline.slot].attachment = skeleton.FindAttachment(timeline.slot, key->name);
    if (const DrawOrderKey* key = KeyAt(entry.animation->drawOrders, time)) skeleton.drawOrder = key->order;
}

// Of a jump over several loops only the last round is told.
void CollectEvents(TrackEntry& entry, size_t track, std::vector<PassedEvent>& passed) {
    const double duration = entry.animation->duration, to = entry.time + SLACK;
    const double from = std::exchange(entry.eventsUpTo, to);
    if (!(to > from)) return;
    const double lastLoop = duration > 0 ? std::floor(to / duration) : 0;
    for (int back = duration > 0 && from < lastLoop * duration && lastLoop != 0 ? 1 : 0; back >= 0; --back)
        for (const Event& event : entry.animation->events) {
            const double time = (lastLoop - back) * duration + event.time;
            if (time > from && time <= to) passed.push_back({track, &event});
        }
}

} // namespace

// --- tracks ------------------------------------------------------------------------------------------------

const TrackEntry* AnimationState::GetCurrent(size_t track) const {
    return track < tracks.size() && !tracks[track].empty() ? &tracks[track].back() : nullptr;
}

// At once, not at the next Apply, which would undo the attachments that game code sets in between.
void AnimationState::ReleaseSlots(const TrackEntry& entry) {
    if (entry.applied) ResetSlots(skeleton, *entry.animation);
}

void AnimationState::DropOldest(Track& track, size_t count) {
    for (const TrackEntry& entry : std::span(track).first(count))
        if (entry.applied) ended.push_back(entry.animation);
    track.erase(track.begin(), track.begin() + ptrdiff_t(count));
}

void AnimationState::ClearTrack(size_t track) {
    if (!GetCurrent(track)) return;
    ReleaseSlots(tracks[track].back());
    DropOldest(tracks[track], tracks[track].size());
}

bool AnimationState::SetAnimation(size_t track, const Animation& animation) {
    constexpr size_t MOST_FADING = 16;
    const TrackEntry* current = GetCurrent(track);
    const auto mix = current ? mixes.find({current->animation, &animation}) : mixes.end();
    const bool isMixed = mix != mixes.end() && mix->second > 0;
    if (isMixed)
        ReleaseSlots(*current);
    else
        ClearTrack(track);
    if (track >= tracks.size()) tracks.resize(track + 1);
    if (tracks[track].size() > MOST_FADING) DropOldest(tracks[track], 1);
    tracks[track].push_back({.animation = &animation, .mixDuration = isMixed ? mix->second : 0});
    SetTime(track, 0);
    return isMixed;
}

void AnimationState::SetTime(size_t track, double time) {
    if (!GetCurrent(track) || !std::isfinite(time)) return;
    tracks[track].back().time = time;
    tracks[track].back().eventsUpTo = time - SLACK; // a key right there is told
}

// --- playing -----------------------------------------------------------------------------------------------

void AnimationState::Update(double seconds) {
    if (!std::isfinite(seconds)) return;
    for (Track& track : tracks) {
        size_t covered = 0; // by an animation that has been mixed in completely
        for (size_t i = 0; i < track.size(); ++i) {
            track[i].time += seconds;
            track[i].mixTime += float(std::abs(seconds));
            if (MixedIn(track[i]) == 1) covered = i;
        }
        DropOldest(track, covered);
    }
}

void AnimationState::Apply(std::vector<PassedEvent>& events) {
    skeleton.TakeChangedData();
    for (const Animation* animation : ended)
        ResetNumbers(skeleton, *animation);
    ended.clear();
    for (const Track& track : tracks) {
        if (track.empty()) continue;
        ResetSlots(skeleton, *track.back().animation);
        if (track.size() == 1 && MixedIn(track[0]) == 1) continue; // overwrites whatever is there
        for (const TrackEntry& entry : track)
            ResetNumbers(skeleton, *entry.animation);
    }

    for (size_t number = 0; number < tracks.size(); ++number) {
        Track& track = tracks[number];
        for (size_t i = 0; i < track.size(); ++i) {
            ApplyNumbers(skeleton, std::span(track).subspan(i));
            track[i].applied = true;
        }
        if (track.empty()) continue;
        ApplySlots(skeleton, track.back());
        CollectEvents(track.back(), number, events);
    }
}

} // namespace rig

#include "system/video/video_sound.h"

#include <algorithm>

namespace {

constexpr HostSoundFormat FORMAT = HostSoundTrack::FORMAT;

} // namespace

VideoSound::VideoSound(std::unique_ptr<HostSoundTrack> track)
    : track(std::move(track)),
      device(Host_Sound().OpenOutput(FORMAT, [this](float* samples, int frames) { Play(samples, frames); })) {
}

void VideoSound::Play(float* samples, int frames) {
    const size_t wanted = size_t(frames) * FORMAT.channels;
    const float level = volume;
    ScopedLock lock(mutex);
    const size_t taken = std::min(wanted, store.size());
    std::transform(store.begin(), store.begin() + taken, samples,
                   [level](float sample) { return std::clamp(sample * level, -1.0f, 1.0f); });
    std::fill(samples + taken, samples + wanted, 0);
    store.erase(store.begin(), store.begin() + taken);
    playedFrames += (trackEnded ? wanted : taken) / FORMAT.channels;
}

size_t VideoSound::StoredSamples() {
    ScopedLock lock(mutex);
    return store.size();
}

void VideoSound::Refill() {
    while (!trackEnded && StoredSamples() < size_t(FORMAT.rate * FORMAT.channels)) {
        const bool more = track->Read(block); // without the lock, which the device waits for
        ScopedLock lock(mutex);
        if (more) store.insert(store.end(), block.begin(), block.end());
        trackEnded = !more;
    }
}

bool VideoSound::Seek(int64_t time) {
    const bool found = track->Seek(time);
    ScopedLock lock(mutex);
    store.clear();
    startTime = time;
    playedFrames = 0;
    trackEnded = false;
    return found;
}

int64_t VideoSound::Position() {
    ScopedLock lock(mutex);
    return startTime + playedFrames * 1'000'000 / FORMAT.rate;
}

bool VideoSound::IsOver() { return trackEnded && StoredSamples() == 0; }

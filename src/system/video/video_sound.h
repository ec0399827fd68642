// The sound of a video on its way to the loudspeakers. The frame keeps a second of it in store and the
// device's thread takes from that, so what has been played tells how far the video has come. When a game
// stands still for longer, sound and time stand still too, and the pictures stay in step.
#pragma once

#include <deque>

#include "core/threads.h"
#include "host/media/video_tracks.h"

class VideoSound {
  public:
    explicit VideoSound(std::unique_ptr<HostSoundTrack> track);

    bool HasOutput() const { return device != nullptr; } // else nothing below may be called
    bool HasFailed() const { return device->HasFailed(); }
    void SetPaused(bool paused) { device->SetPaused(paused); }
    void SetVolume(float level) { volume = level; }

    void Refill();
    bool Seek(int64_t time);
    int64_t Position(); // microseconds; goes on after the sound has ended
    bool IsOver();

  private:
    void Play(float* samples, int frames);
    size_t StoredSamples();

    const std::unique_ptr<HostSoundTrack> track;
    std::vector<float> block;
    int64_t startTime = 0;
    std::atomic<float> volume = 1;

    Mutex mutex{"VIDEOMutex"}; // for the next three
    std::deque<float> store;
    int64_t playedFrames = 0;
    bool trackEnded = false;

    std::unique_ptr<HostSoundDevice> device; // the last, so that its thread ends first
};

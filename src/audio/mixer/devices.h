// The two ends of the chain: the output, whose thread runs the mixer, and microphones. There is always an
// output once it has been asked for: where the machine has none, a silent one keeps the sources' time. All of
// this is opened and closed on the main thread.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "core/containers/ring_buffer.h"
#include "host/media/sound_devices.h"

namespace WZOpenAL {

// Plays from its construction to its destruction.
class ALCdevice_struct {
  public:
    virtual ~ALCdevice_struct() = default;
    virtual bool HasFailed() const = 0;
};

std::unique_ptr<ALCdevice_struct> alcOpenDevice(); // never null

// The process's one output, and the context with it.
class SoundHardware {
  public:
    static void Init();
    // Not before there is something to play: a game without sounds does not wait for the sound server.
    static void StartOutput();
    static void ReplaceFailedOutput(); // once a frame
    static void StopOutput();
};

// Collects one channel of 16-bit samples: silence at first, the microphone's once it has been started. What
// does not fit is lost.
class ALCdevice_capture {
  public:
    // The ring holds one byte less than its size, and must never end in half a sample.
    explicit ALCdevice_capture(int bufferSamples) : ring(int64_t{bufferSamples} * sizeof(int16_t) + 1) {}

    bool OpenCapture(const std::string& name, int frequency);
    void StartCapture() { recording = true; }
    int AvailableSamples() { return static_cast<int>(ring.Available() / sizeof(int16_t)); }
    void CaptureSamples(void* destination, int samples) { ring.Read(destination, samples * sizeof(int16_t)); }

  private:
    void Take(std::span<const int16_t> samples);

    RingBuffer ring;
    std::atomic<bool> recording = false;
    std::unique_ptr<HostSoundDevice> input; // last: its thread ends before the ring does
};

std::vector<std::string> alcGetCaptureDevices();
// Null when it does not open.
std::unique_ptr<ALCdevice_capture> alcCaptureOpenDevice(const std::string& name, int frequency,
                                                        int bufferSamples);

} // namespace WZOpenAL

// Loudspeakers and microphones. A device has a thread of its own, which calls back for every block; opening,
// closing and asking belong to the main thread. Several outputs may be open at once, and tests can put their
// own devices in place of the system's (tests/support).
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The channels of a frame, by their number (L and R in front, C centre, B back, S side):
//   1: C    2: L R    4: L R BL BR    6: L R C LFE BL BR    7: L R C LFE BC SL SR    8: L R C LFE BL BR SL SR
struct HostSoundFormat {
    int rate = 48000;
    int channels = 2;
};

// Opens paused. Its destructor waits for a call that is under way, so it must not be run with a lock that the
// callback takes. For a device that sleeps it waits two seconds at most.
class HostSoundDevice {
  public:
    virtual ~HostSoundDevice() = default;
    virtual HostSoundFormat Format() const = 0;
    virtual void SetPaused(bool paused) = 0;
    virtual bool HasFailed() const = 0; // as when it was unplugged; it never recovers
};

class HostSoundSystem {
  public:
    using Fill = std::function<void(float* samples, int frames)>; // about 20 ms, from -1 to 1
    using Take = std::function<void(std::span<const int16_t> samples)>;

    // The default output; null when there is none. Without a format it keeps its own rate and channels,
    // with one the sound is converted on its way.
    virtual std::unique_ptr<HostSoundDevice> OpenOutput(std::optional<HostSoundFormat> format, Fill fill) = 0;

    virtual std::vector<std::string> InputNames() = 0;
    // One channel at the given rate, whatever the microphone has. Null when it does not open.
    virtual std::unique_ptr<HostSoundDevice> OpenInput(const std::string& name, int rate, Take take) = 0;

  protected:
    ~HostSoundSystem() = default;
};

HostSoundSystem& Host_Sound();
void Host_ReplaceSound(HostSoundSystem* system); // null: the system's again
bool Host_IsClosingSound();                      // a device sleeps, and the library has not yet closed it

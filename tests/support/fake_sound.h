// Sound devices for tests. While one lives, no real device is opened: outputs play only when the test asks
// for their next frames, and microphones hear what the test tells them. It must outlive its devices.
#pragma once

#include <vector>

#include "host/media/sound_devices.h"

class HostFakeSound final : public HostSoundSystem {
  public:
    HostFakeSound() { Host_ReplaceSound(this); }
    ~HostFakeSound() { Host_ReplaceSound(nullptr); }
    HostFakeSound(const HostFakeSound&) = delete;
    HostFakeSound& operator=(const HostFakeSound&) = delete;

    // One block of the output that was opened last. Silence while it is paused; nothing when there is none.
    std::vector<float> Play(int frames);
    void Hear(std::span<const int16_t> samples);
    void Unplug(); // every device that is open fails

    HostSoundFormat ownFormat;
    bool opensDevices = true;
    std::vector<std::string> microphones;

    std::unique_ptr<HostSoundDevice> OpenOutput(std::optional<HostSoundFormat> format, Fill fill) override;
    std::vector<std::string> InputNames() override { return microphones; }
    std::unique_ptr<HostSoundDevice> OpenInput(const std::string& name, int rate, Take take) override;

  private:
    struct Device;
    std::vector<Device*> devices;
};

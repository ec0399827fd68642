#include "support/fake_sound.h"

#include <algorithm>

struct HostFakeSound::Device final : HostSoundDevice {
    Device(HostFakeSound& system, HostSoundFormat format, Fill fill, Take take)
        : system(system), format(format), fill(std::move(fill)), take(std::move(take)) {
        system.devices.insert(system.devices.begin(), this);
    }
    ~Device() override { std::erase(system.devices, this); }

    HostSoundFormat Format() const override { return format; }
    void SetPaused(bool value) override { paused = value; }
    bool HasFailed() const override { return failed; }
    bool Runs() const { return !paused && !failed; }

    HostFakeSound& system;
    const HostSoundFormat format;
    const Fill fill;
    const Take take;
    bool paused = true, failed = false;
};

std::vector<float> HostFakeSound::Play(int frames) {
    const auto output = std::ranges::find_if(devices, [](Device* device) { return bool(device->fill); });
    if (output == devices.end()) return {};
    std::vector<float> samples(static_cast<size_t>(frames) * (*output)->format.channels);
    if ((*output)->Runs()) (*output)->fill(samples.data(), frames);
    return samples;
}

void HostFakeSound::Hear(std::span<const int16_t> samples) {
    for (Device* device : devices)
        if (device->take && device->Runs()) device->take(samples);
}

void HostFakeSound::Unplug() {
    for (Device* device : devices)
        device->failed = true;
}

std::unique_ptr<HostSoundDevice> HostFakeSound::OpenOutput(std::optional<HostSoundFormat> format, Fill fill) {
    if (!opensDevices) return nullptr;
    return std::make_unique<Device>(*this, format.value_or(ownFormat), std::move(fill), nullptr);
}

std::unique_ptr<HostSoundDevice> HostFakeSound::OpenInput(const std::string&, int rate, Take take) {
    if (!opensDevices) return nullptr;
    return std::make_unique<Device>(*this, HostSoundFormat{rate, 1}, nullptr, std::move(take));
}

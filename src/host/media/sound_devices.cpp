#include "host/media/sound_devices.h"

#include <SDL.h>
#include <algorithm>
#include <atomic>
#include <bit>
#include <string_view>

#include "host/os/threads.h"

namespace {

// The power of two nearest to 20 ms: with half of that, sound breaks up where games keep all cores busy. Some
// drivers round any other number up after the library has made its buffer, and then ask for more than that
// holds.
Uint16 BlockFrames(int rate) {
    return static_cast<Uint16>(std::bit_floor(static_cast<unsigned>(rate) * 3 / 100));
}

// Not with the rest of the host: finding the sound server takes its time, and many games never need it.
bool Start() { return SDL_WasInit(SDL_INIT_AUDIO) || SDL_InitSubSystem(SDL_INIT_AUDIO) == 0; }

std::atomic<int> DevicesClosing = 0;

class SystemDevice final : public HostSoundDevice {
  public:
    using Block = std::function<void(Uint8* bytes, int size, int channels)>;

    explicit SystemDevice(Block block) : block(std::move(block)) {}
    ~SystemDevice() override {
        if (link->id) Close();
    }

    bool Open(const char* name, bool input, HostSoundFormat wish, int allowedChanges) {
        if (DevicesClosing > 0) return false; // newer libraries would wait until that one wakes
        SDL_AudioSpec wanted{};
        wanted.freq = wish.rate;
        wanted.format = input ? AUDIO_S16SYS : AUDIO_F32SYS;
        wanted.channels = static_cast<Uint8>(wish.channels);
        wanted.samples = BlockFrames(wish.rate);
        wanted.userdata = link.get();
        wanted.callback = [](void* data, Uint8* bytes, int size) {
            if (const SystemDevice* device = static_cast<Link*>(data)->device)
                device->block(bytes, size, device->obtained.channels);
            else
                std::fill_n(bytes, size, Uint8(0)); // silence
        };
        link->id = SDL_OpenAudioDevice(name, input, &wanted, &obtained, allowedChanges);
        return link->id != 0;
    }

    HostSoundFormat Format() const override { return {obtained.freq, obtained.channels}; }
    void SetPaused(bool paused) override { SDL_PauseAudioDevice(link->id, paused); }
    bool HasFailed() const override { return SDL_GetAudioDeviceStatus(link->id) == SDL_AUDIO_STOPPED; }

  private:
    // The library needs it until the device is closed, which can be long after nobody else does.
    struct Link {
        const SystemDevice* device;
        SDL_AudioDeviceID id = 0;
        HostSignal closed;
    };
    using SharedLink = std::shared_ptr<Link>;

    // The library closes no device that sleeps, as a loudspeaker does whose headset has hung up: it waits
    // until that wakes.
    void Close() {
        // Microseconds. Some servers hand over their sound in blocks of two seconds.
        constexpr int64_t LONGEST_WAIT = 2'500'000;
        SDL_LockAudioDevice(link->id); // waits for a call that is under way
        link->device = nullptr;
        SDL_UnlockAudioDevice(link->id);

        const auto close = [](void* data) -> int64_t {
            const std::unique_ptr<SharedLink> own(static_cast<SharedLink*>(data));
            SDL_CloseAudioDevice((*own)->id);
            --DevicesClosing;
            (*own)->closed.Set();
            return 0;
        };
        ++DevicesClosing;
        auto* const share = new SharedLink(link);
        if (!HostThread().Start("Sound closing", HostPriority::normal, close, share)) close(share);
        link->closed.Wait(LONGEST_WAIT);
    }

    const Block block;
    SDL_AudioSpec obtained{};
    const SharedLink link{new Link{this}};
};

bool IsKnownLayout(int channels) { return channels >= 1 && channels <= 8 && channels != 3 && channels != 5; }

// Sound servers take any format and convert it, so they have to be asked for their own.
HostSoundFormat OwnFormat() {
    SDL_AudioSpec own{};
    if (SDL_GetDefaultAudioInfo(nullptr, &own, false) != 0 || own.freq <= 0) return {};
    int channels = IsKnownLayout(own.channels) ? own.channels : 2;
    // SDL tells this server a wrong order for any other layout, or finds none. What has fewer channels the
    // server spreads over all the speakers it has.
    if (std::string_view(SDL_GetCurrentAudioDriver()) == "pulseaudio")
        channels = channels < 6 ? std::min(channels, 2) : 6;
    return {own.freq, channels};
}

std::unique_ptr<HostSoundDevice> OpenSpeakers(HostSoundFormat format, int allowedChanges,
                                              const HostSoundSystem::Fill& fill) {
    auto device = std::make_unique<SystemDevice>([fill](Uint8* bytes, int size, int channels) {
        fill(reinterpret_cast<float*>(bytes), size / static_cast<int>(sizeof(float)) / channels);
    });
    if (!device->Open(nullptr, false, format, allowedChanges)) return nullptr;
    return device;
}

class SystemSound final : public HostSoundSystem {
  public:
    std::unique_ptr<HostSoundDevice> OpenOutput(std::optional<HostSoundFormat> format, Fill fill) override {
        constexpr int ANY_PACE = SDL_AUDIO_ALLOW_FREQUENCY_CHANGE | SDL_AUDIO_ALLOW_SAMPLES_CHANGE;
        if (!Start()) return nullptr;
        if (format) return OpenSpeakers(*format, SDL_AUDIO_ALLOW_SAMPLES_CHANGE, fill);
        auto device = OpenSpeakers(OwnFormat(), ANY_PACE | SDL_AUDIO_ALLOW_CHANNELS_CHANGE, fill);
        if (!device || IsKnownLayout(device->Format().channels)) return device;
        device.reset();
        return OpenSpeakers({}, ANY_PACE, fill);
    }

    std::vector<std::string> InputNames() override {
        std::vector<std::string> names;
        const int count = Start() ? SDL_GetNumAudioDevices(true) : 0;
        for (int index = 0; index < count; ++index)
            if (const char* name = SDL_GetAudioDeviceName(index, true)) names.push_back(name);
        return names;
    }

    std::unique_ptr<HostSoundDevice> OpenInput(const std::string& name, int rate, Take take) override {
        auto device = std::make_unique<SystemDevice>([take](Uint8* bytes, int size, int) {
            take({reinterpret_cast<const int16_t*>(bytes), size / sizeof(int16_t)});
        });
        if (!Start() || !device->Open(name.c_str(), true, {rate, 1}, 0)) return nullptr;
        return device;
    }
} System;

HostSoundSystem* Replacement = nullptr;

} // namespace

HostSoundSystem& Host_Sound() { return Replacement ? *Replacement : System; }
void Host_ReplaceSound(HostSoundSystem* system) { Replacement = system; }
bool Host_IsClosingSound() { return DevicesClosing > 0; }

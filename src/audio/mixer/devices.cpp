#include "audio/mixer/devices.h"

#include <algorithm>
#include <optional>

#include "audio/mixer/mixer.h"
#include "core/consoles.h"
#include "core/time/timing.h"

namespace WZOpenAL {

// --- outputs ---

namespace {

class ALCdevice_host final : public ALCdevice_struct {
  public:
    bool OpenPlayback() {
        output = Host_Sound().OpenOutput(
            {}, [this](float* samples, int frames) { mixer->PlayBlock(samples, frames); });
        if (!output) return false;
        mixer.emplace(output->Format().rate, output->Format().channels);
        output->SetPaused(false);
        return true;
    }
    bool HasFailed() const override { return output->HasFailed(); }

  private:
    std::optional<ALMixer> mixer;
    std::unique_ptr<HostSoundDevice> output; // last: its thread ends before the mixer does
};

// Nothing is heard, but sounds take their time, end and report where they are. Where a loudspeaker sleeps
// that an earlier game has used, this stands in until it wakes.
class ALCdevice_null final : public ALCdevice_struct {
  public:
    ALCdevice_null() { Thread_Start(thread, Run, this, "ALCdevice_null thread", THREAD_NORMAL); }
    ~ALCdevice_null() override {
        Thread_RequestStop(thread);
        wake.Set();
        Thread_Wait(thread);
    }
    bool HasFailed() const override { return standsIn && !Host_IsClosingSound(); }

  private:
    static constexpr int FREQUENCY = 48000, CHANNELS = 2, UPDATE_FRAMES = 1600;
    static constexpr int64_t NAP = 1000;

    static int64_t Run(ThreadRecord* record) {
        auto& device = *static_cast<ALCdevice_null*>(record->userData);
        std::vector<float> discarded(UPDATE_FRAMES * CHANNELS);
        for (int64_t played = 0; !record->stopRequested;) {
            if ((Timing_Time() - device.start) * FREQUENCY / 1'000'000 - played < UPDATE_FRAMES) {
                device.wake.Wait(NAP);
                continue;
            }
            device.mixer.PlayBlock(discarded.data(), UPDATE_FRAMES);
            played += UPDATE_FRAMES;
        }
        return 0;
    }

    const bool standsIn = Host_IsClosingSound();
    const int64_t start = Timing_Time();
    ALMixer mixer{FREQUENCY, CHANNELS};
    HostSignal wake;
    ThreadRecord thread;
};

std::unique_ptr<ALCdevice_struct> OpenSilentDevice() {
    DebugConsole.Output("Could not initialize audio output device.  Falling back to use dummy output.\n");
    return std::make_unique<ALCdevice_null>();
}

// Never destroyed, as its thread may go on while the process ends.
auto& Output = *new std::unique_ptr<ALCdevice_struct>;
std::optional<int64_t> LastFailure;

} // namespace

std::unique_ptr<ALCdevice_struct> alcOpenDevice() {
    auto device = std::make_unique<ALCdevice_host>();
    if (device->OpenPlayback()) return device;
    return OpenSilentDevice();
}

void SoundHardware::Init() {
    WZOpenAL_Open();
    alCheckError();
}

void SoundHardware::StartOutput() {
    if (!Output) Output = alcOpenDevice();
}

void SoundHardware::ReplaceFailedOutput() {
    constexpr int64_t TRIAL = 1'000'000; // a device that fails again so soon would cost every frame its time
    if (!Output || !Output->HasFailed()) return;
    const bool hopeless = LastFailure && Timing_Time() - *LastFailure < TRIAL;
    Output.reset();
    Output = hopeless ? OpenSilentDevice() : alcOpenDevice();
    if (!Host_IsClosingSound()) LastFailure = Timing_Time(); // else no other device has had its trial
}

void SoundHardware::StopOutput() {
    Output.reset();
    LastFailure.reset();
}

// --- microphones ---

bool ALCdevice_capture::OpenCapture(const std::string& name, int frequency) {
    input =
        Host_Sound().OpenInput(name, frequency, [this](std::span<const int16_t> samples) { Take(samples); });
    if (input) input->SetPaused(false);
    return input != nullptr;
}

void ALCdevice_capture::Take(std::span<const int16_t> samples) {
    static constexpr int16_t SILENCE[2048] = {};
    while (!samples.empty()) {
        const auto piece = samples.first(std::min(samples.size(), std::size(SILENCE)));
        ring.Write(recording ? piece.data() : SILENCE, static_cast<uint32_t>(piece.size_bytes()));
        samples = samples.subspan(piece.size());
    }
}

std::vector<std::string> alcGetCaptureDevices() { return Host_Sound().InputNames(); }

std::unique_ptr<ALCdevice_capture> alcCaptureOpenDevice(const std::string& name, int frequency,
                                                        int bufferSamples) {
    if (std::ranges::count(alcGetCaptureDevices(), name) == 0) {
        OutputConsole.Output("could not find device %s\n", name.c_str());
        return nullptr;
    }
    auto device = std::make_unique<ALCdevice_capture>(bufferSamples);
    if (!device->OpenCapture(name, frequency)) return nullptr;
    return device;
}

} // namespace WZOpenAL

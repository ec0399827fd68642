#include "audio/recording.h"

#include "audio/audio.h"
#include "audio/mixer/devices.h"
#include "core/consoles.h"
#include "data/buffers/buffer_table.h"
#include "data/handle_table.h"
#include "data/structures/ds_maps.h"
#include "network/async_events.h"

using namespace WZOpenAL;

namespace {

constexpr int SAMPLE_RATE = 16000;
constexpr int KEPT_SAMPLES = 2 * SAMPLE_RATE;

struct CAudioRecorder {
    std::string deviceName;
    std::unique_ptr<ALCdevice_capture> device;
};

// Never destroyed, as their threads may go on while the process ends.
auto& Recorders = *new HandleTable<CAudioRecorder>;
std::vector<std::string> DeviceNames;

bool IsRecording(const std::string& deviceName) {
    for (int id = 0; id < Recorders.SlotCount(); ++id)
        if (Recorders.Get(id) && Recorders.Get(id)->deviceName == deviceName) return true;
    return false;
}

int32_t Refuse(const char* format, int32_t number) {
    OutputConsole.Output(format, number);
    return -1;
}

void Deliver(int32_t id, ALCdevice_capture& device) {
    const int samples = device.AvailableSamples(), bytes = samples * static_cast<int>(sizeof(int16_t));
    if (samples <= SAMPLE_RATE / 10) return;
    const int index = Buffer_Create(bytes, buffer_fixed, 1);
    IBuffer* buffer = Buffer_Get(index);
    if (!buffer) return;
    device.CaptureSamples(buffer->data, samples);
    buffer->usedSize = bytes;
    AsyncEvent_PostWithBuffer(
        DsMap_CreateWithValues({{"buffer_id", index}, {"channel_index", id}, {"data_len", bytes}}), index,
        ASYNC_AUDIO_RECORDING);
}

} // namespace

int32_t Audio_GetRecorderCount() {
    DeviceNames.clear();
    if (AudioEnabled) DeviceNames = alcGetCaptureDevices();
    return static_cast<int32_t>(DeviceNames.size());
}

int32_t Audio_GetRecorderInfo(int32_t device) {
    if (device == std::ssize(DeviceNames))
        return Refuse("audio_get_recorder_info: device %d no longer attached\n", device);
    if (device < 0 || device > std::ssize(DeviceNames))
        return Refuse("audio_get_recorder_info: device %d not available\n", device);
    return DsMap_CreateWithValues({{"name", DeviceNames[device].c_str()},
                                   {"index", device},
                                   {"data_format", int{buffer_s16}},
                                   {"sample_rate", SAMPLE_RATE},
                                   {"channels", 0}});
}

int32_t Audio_StartRecording(int32_t device) {
    if (device < 0 || device > std::ssize(DeviceNames))
        return Refuse("audio_start_recording: device %d out of range\n", device);
    if (device == std::ssize(DeviceNames))
        return Refuse("audio_start_recording: device %d not available\n", device);
    const std::string& name = DeviceNames[device];
    if (IsRecording(name)) return Refuse("audio_start_recording: device %d already recording\n", device);
    auto recorder = std::make_unique<CAudioRecorder>();
    *recorder = {name, alcCaptureOpenDevice(name, SAMPLE_RATE, KEPT_SAMPLES)};
    if (!recorder->device) {
        OutputConsole.Output("audio_start_recording : Unable to open recording device '%s'\n", name.c_str());
        return -1;
    }
    recorder->device->StartCapture();
    return Recorders.Add(std::move(recorder));
}

int32_t Audio_StopRecording(int32_t id) {
    return Recorders.Take(id) ? 0
                              : Refuse("audio_stop_recording : recorder %d is not currently recording\n", id);
}

void Audio_UpdateRecorders() {
    for (int id = 0; id < Recorders.SlotCount(); ++id)
        if (const CAudioRecorder* recorder = Recorders.Get(id)) Deliver(id, *recorder->device);
}

void Audio_FreeRecorders() {
    Recorders = {};
    DeviceNames.clear();
}

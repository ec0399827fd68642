#include <algorithm>

#include "audio/mixer/al_context.h"
#include "audio/mixer/wave_file.h"

namespace WZOpenAL {

// --- names ---

namespace {

void TakeOutOfQueue(ALSource& source, int place) {
    --source.queue[place]->timesQueued;
    if (place == source.currentPlace)
        source.SetCurrent(source.BufferAfter(place), place);
    else if (place < source.currentPlace)
        --source.currentPlace;
    if (place < source.processed) --source.processed;
    source.queue.erase(source.queue.begin() + place);
}

void Detach(ALSource& source, ALBuffer* buffer) {
    const bool hadData = source.current;
    for (int place = static_cast<int>(source.queue.size()) - 1; place >= 0 && buffer->timesQueued > 0;
         --place)
        if (source.queue[place] == buffer) TakeOutOfQueue(source, place);
    if (source.current == buffer) source.SetCurrent(nullptr);
    if (hadData && !source.current && source.state != AL_INITIAL) source.state = AL_STOPPED;
}

} // namespace

void alGenBuffers(int count, ALname* names) {
    const LockedContext context;
    for (int index = 0; context && index < count; ++index) {
        auto buffer = std::make_unique<ALBuffer>();
        names[index] = buffer->name = context->nextBufferName++;
        context->buffers.emplace(names[index], std::move(buffer));
    }
}

void alDeleteBuffers(int count, const ALname* names) {
    const LockedContext context;
    for (int index = 0; index < count; ++index) {
        ALBuffer* buffer = context.Buffer(names[index]);
        if (!buffer) continue;
        for (const auto& source : context->sourceRecords) // deleted ones too, as they come back
            Detach(*source, buffer);
        context->buffers.erase(names[index]);
    }
}

bool alIsBuffer(ALname name) { return LockedContext().Buffer(name); }

// --- contents ---

namespace {

struct SampleFormat {
    int32_t format, channels, sampleBytes;
};
constexpr SampleFormat FORMATS[] = {
    {AL_FORMAT_MONO8, 1, 1},           {AL_FORMAT_STEREO8, 2, 1},           {AL_FORMAT_MONO16, 1, 2},
    {AL_FORMAT_STEREO16, 2, 2},        {AL_FORMAT_MONO_FLOAT32, 1, 4},      {AL_FORMAT_STEREO_FLOAT32, 2, 4},
    {AL_FORMAT_MONO_DOUBLE_EXT, 1, 8}, {AL_FORMAT_STEREO_DOUBLE_EXT, 2, 8},
};

} // namespace

void alBufferData(ALname name, int32_t format, const void* data, int32_t size, int32_t frequency) {
    const LockedContext context;
    if (!context) return;
    ALBuffer* buffer = context.Buffer(name);
    if (!buffer) return alSetError(AL_INVALID_NAME);
    if (size < 1 || frequency < 1) return alSetError(AL_INVALID_VALUE);
    const auto samples = std::ranges::find(FORMATS, format, &SampleFormat::format);
    if (samples == std::end(FORMATS)) return alSetError(AL_INVALID_ENUM);
    const int32_t frameBytes = samples->channels * samples->sampleBytes;
    if (size % frameBytes != 0) return alSetError(AL_INVALID_VALUE);
    buffer->data = static_cast<const uint8_t*>(data);
    buffer->channels = samples->channels;
    buffer->sampleBytes = samples->sampleBytes;
    buffer->frequency = frequency;
    buffer->length = size / frameBytes;
}

void alSetBufferOwnsData(ALname name) {
    const LockedContext context;
    ALBuffer* buffer = context.Buffer(name);
    if (buffer && buffer->ownedData.get() != buffer->data)
        buffer->ownedData.reset(const_cast<uint8_t*>(buffer->data));
}

void alSetBufferName(ALname name, const char* label) {
    const LockedContext context;
    if (ALBuffer* buffer = context.Buffer(name)) buffer->label = label;
}

int32_t alGetBufferi(ALname name, int32_t parameter) {
    const LockedContext context;
    if (!context) return 0;
    const ALBuffer* buffer = context.Buffer(name);
    if (buffer && parameter == AL_FREQUENCY) return buffer->frequency;
    if (buffer && parameter == AL_BITS) return buffer->sampleBytes * 8;
    if (buffer && parameter == AL_CHANNELS) return buffer->channels;
    if (buffer && parameter == AL_SIZE) return buffer->length * buffer->channels * buffer->sampleBytes;
    alSetError(buffer ? AL_INVALID_ENUM : AL_INVALID_NAME);
    return 0;
}

// --- from memory ---

ALname alCreateBufferFromPCM(const void* data, int32_t size, int channels, int bits, int32_t frequency) {
    if (!WaveFile_CanPlay(channels, bits)) return 0;
    const int32_t format = (channels == 1 ? AL_FORMAT_MONO8 : AL_FORMAT_STEREO8) + (bits == 16);
    ALname name = 0;
    alGenBuffers(1, &name);
    alBufferData(name, format, data, size, frequency);
    if (alGetBufferi(name, AL_SIZE) > 0) return name;
    alDeleteBuffers(1, &name);
    return 0;
}

ALname alCreateBufferFromWAV(const void* data, size_t size) {
    const auto wave = WaveFile_Read({static_cast<const uint8_t*>(data), size});
    if (!wave) return 0;
    return alCreateBufferFromPCM(wave->samples.data(), static_cast<int32_t>(wave->samples.size()),
                                 wave->channels, wave->bits, wave->rate);
}

} // namespace WZOpenAL

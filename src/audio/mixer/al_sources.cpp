#include <algorithm>
#include <cmath>

#include "audio/mixer/al_context.h"
#include "core/time/timing.h"

namespace WZOpenAL {

// --- names ---

namespace {

ALSource* TakeSource(ALContext& context) {
    if (context.deletedSources.empty()) {
        ALSource* source = context.sourceRecords.emplace_back(std::make_unique<ALSource>()).get();
        source->name = static_cast<ALname>(context.sourceRecords.size());
        return source;
    }
    ALSource* source = context.deletedSources.back();
    context.deletedSources.pop_back();
    source->deleted = false;
    return source;
}

} // namespace

void alGenSources(int count, ALname* names) {
    const LockedContext context;
    for (int index = 0; context && index < count; ++index)
        names[index] = context->sources.emplace_back(TakeSource(*context))->name;
}

void alDeleteSources(int count, const ALname* names) {
    const LockedContext context;
    if (!context) return;
    for (int index = 0; index < count; ++index)
        if (ALSource* source = context.Source(names[index])) source->deleted = true;
    for (ALSource* source : context->sources)
        if (source->deleted) context->deletedSources.push_back(source);
    std::erase_if(context->sources, [](const ALSource* source) { return source->deleted; });
}

// --- playing ---

namespace {

// A block is mixed at once, but takes its time to be played: how much of the source's way through it is left.
int64_t StillToBeHeard(const ALContext& context, const ALSource& source) {
    if (source.state == AL_PAUSED || source.lastDistance == 0) return source.lastDistance;
    const auto played = static_cast<double>(Timing_Time() - context.lastMixTime);
    const double share = std::clamp(played / static_cast<double>(context.lastMixLength), 0.0, 1.0);
    return static_cast<int64_t>(static_cast<double>(source.lastDistance) * (1 - share));
}

// Below 0 in the buffer, or in the round of a loop, before the current one.
int64_t HeardFrame(const ALContext& context, const ALSource& source) {
    return (static_cast<int64_t>(source.position) - StillToBeHeard(context, source)) >> FRACTION_BITS;
}

} // namespace

void alSourcePlay(ALname name) {
    const LockedContext context;
    ALSource* source = context.Source(name);
    if (!source) return;
    source->state = AL_PLAYING;
    source->listenerMask = context->listenerMask;
    source->playTime = CurrentAudioTime;
    source->restartGains = true;
    source->lateStartLength = 0;
}

void alSourcePlayWithMask(ALname name, int32_t listenerMask) {
    const LockedContext context;
    alSetListenerMask(listenerMask);
    alSourcePlay(name);
}

void alSourcePause(ALname name) {
    const LockedContext context;
    ALSource* source = context.Source(name);
    if (!source) return;
    source->lastDistance = StillToBeHeard(*context, *source);
    source->state = AL_PAUSED;
}

void alSourceStop(ALname name) {
    const LockedContext context;
    ALSource* source = context.Source(name);
    if (!source) return;
    source->processed = static_cast<int32_t>(source->queue.size());
    source->state = AL_STOPPED;
}

void alSetSourceListenerMask(ALname name, int32_t mask) {
    const LockedContext context;
    if (ALSource* source = context.Source(name)) source->listenerMask = mask;
}

// --- the queue ---

void alSourceQueueBuffers(ALname name, int count, const ALname* buffers) {
    const LockedContext context;
    ALSource* source = context.Source(name);
    if (!source) return;
    for (int index = 0; index < count; ++index) {
        ALBuffer* buffer = context.Buffer(buffers[index]);
        if (!buffer) continue;
        source->queue.push_back(buffer);
        ++buffer->timesQueued;
    }
    // Not the queue's head, which may have been played and only waits to be taken out.
    if (!source->current && source->processed < std::ssize(source->queue))
        source->SetCurrent(source->queue[source->processed], source->processed);
}

void alSourceUnqueueBuffers(ALname name, int count, ALname* buffers) {
    const LockedContext context;
    ALSource* source = context.Source(name);
    if (!source) return;
    if (source->processed < count) return alSetError(AL_INVALID_VALUE);
    for (int index = 0; index < count; ++index) {
        ALBuffer* buffer = source->queue.front();
        source->queue.pop_front();
        --buffer->timesQueued;
        --source->processed;
        buffers[index] = buffer->name;
        if (source->currentPlace == 0) source->SetCurrent(nullptr);
        if (source->currentPlace > 0) --source->currentPlace;
    }
}

int64_t alGetFramesPlayed(ALname name) {
    const LockedContext context;
    const ALSource* source = context.Source(name);
    return source ? source->framesPassed + HeardFrame(*context, *source) : 0;
}

// --- properties ---

namespace {

struct NumberProperty {
    int32_t parameter;
    float ALSource::*member;
    float largest; // the smallest is 0
    bool readsAsInteger;
};
constexpr NumberProperty NUMBER_PROPERTIES[] = {
    {AL_GAIN, &ALSource::targetGain, INFINITY, false},
    {AL_PITCH, &ALSource::pitch, INFINITY, false},
    {AL_MAX_DISTANCE, &ALSource::maxDistance, INFINITY, true},
    {AL_REFERENCE_DISTANCE, &ALSource::referenceDistance, INFINITY, true},
    {AL_ROLLOFF_FACTOR, &ALSource::rolloffFactor, INFINITY, true},
    {AL_MIN_GAIN, &ALSource::minGain, 1, false},
    {AL_MAX_GAIN, &ALSource::maxGain, 1, false},
    {AL_DOPPLER_FACTOR, &ALSource::dopplerFactor, 1, true},
    {AL_CONE_INNER_ANGLE, &ALSource::coneInnerAngle, 360, true},
    {AL_CONE_OUTER_ANGLE, &ALSource::coneOuterAngle, 360, true},
    {AL_CONE_OUTER_GAIN, &ALSource::coneOuterGain, 1, false},
};

const NumberProperty* FindNumberProperty(int32_t parameter) {
    const auto found = std::ranges::find(NUMBER_PROPERTIES, parameter, &NumberProperty::parameter);
    return found != std::end(NUMBER_PROPERTIES) ? found : nullptr;
}

bool IsOffset(int32_t parameter) { return parameter >= AL_SEC_OFFSET && parameter <= AL_BYTE_OFFSET; }
bool IsUnderWay(const ALSource& source) { return source.state == AL_PLAYING || source.state == AL_PAUSED; }

void SetOffset(ALSource& source, int32_t parameter, float value) {
    if (!(value >= 0)) return alSetError(AL_INVALID_VALUE);
    if (parameter == AL_BYTE_OFFSET) return;
    if (parameter == AL_SEC_OFFSET) {
        if (!source.current) return;
        value *= static_cast<float>(source.current->frequency);
    }
    constexpr float FARTHEST = 4e9f;
    source.position = static_cast<uint64_t>(value < FARTHEST ? value : FARTHEST) << FRACTION_BITS;
    source.lastDistance = 0;
}

double GetOffset(const ALContext& context, const ALSource& source, int32_t parameter) {
    if (!IsUnderWay(source) || parameter == AL_BYTE_OFFSET) return 0;
    int64_t frame = HeardFrame(context, source);
    if (frame < 0 && source.looping) {
        const int64_t length = source.current->length;
        frame = (frame % length + length) % length;
    }
    const auto frames = static_cast<double>(std::max<int64_t>(frame, 0));
    if (parameter == AL_SAMPLE_OFFSET) return frames;
    return source.current && source.current->frequency > 0 ? frames / source.current->frequency : 0;
}

void SetBuffer(ALSource& source, ALBuffer* buffer) {
    if (IsUnderWay(source)) return alSetError(AL_INVALID_VALUE);
    source.SetCurrent(buffer);
    source.framesPassed = 0;
    if (!buffer) source.processed = 0;
}

void SetFlag(bool& flag, int32_t value) {
    if (value != 0 && value != 1) return alSetError(AL_INVALID_VALUE);
    flag = value;
}

int32_t Truncated(double value) { return static_cast<int32_t>(std::min<double>(value, INT32_MAX)); }

const ALSource* SourceToAsk(const LockedContext& context, ALname name) {
    const ALSource* source = context.Source(name);
    if (context && !source) alSetError(AL_INVALID_NAME);
    return source;
}

} // namespace

void alSourcef(ALname name, int32_t parameter, float value) {
    constexpr float LOWEST_PITCH = 0.001f;
    const LockedContext context;
    ALSource* source = context.Source(name);
    if (!source) return;
    if (IsOffset(parameter)) return SetOffset(*source, parameter, value);
    const NumberProperty* property = FindNumberProperty(parameter);
    if (!property) return alSetError(AL_INVALID_ENUM);
    if (!(value >= 0 && value <= property->largest)) return alSetError(AL_INVALID_VALUE);
    source->*property->member = parameter == AL_PITCH ? std::max(value, LOWEST_PITCH) : value;
}

void alSource3f(ALname name, int32_t parameter, float x, float y, float z) {
    const LockedContext context;
    ALSource* source = context.Source(name);
    if (!source) return;
    if (parameter == AL_POSITION)
        source->location = {x, y, z};
    else if (parameter == AL_VELOCITY)
        source->velocity = {x, y, z};
    else if (parameter == AL_DIRECTION)
        source->direction = {x, y, z};
    else
        alSetError(AL_INVALID_ENUM);
}

void alSourcei(ALname name, int32_t parameter, int32_t value) {
    const LockedContext context;
    ALSource* source = context.Source(name);
    if (!source) return;
    switch (parameter) {
    case AL_SOURCE_RELATIVE:
        return SetFlag(source->relative, value);
    case AL_LOOPING:
        return SetFlag(source->looping, value);
    case AL_BUFFER:
        return SetBuffer(*source, context.Buffer(value));
    case AL_DISTANCE_MODEL:
        source->distanceModel = value;
        return;
    case AL_SOURCE_NO_PANNING:
        source->noPanning = value != 0;
        return;
    default:
        return alSetError(AL_INVALID_ENUM);
    }
}

float alGetSourcef(ALname name, int32_t parameter) {
    const LockedContext context;
    const ALSource* source = SourceToAsk(context, name);
    if (!source) return 0;
    if (parameter == AL_GAIN) return source->gain;
    if (IsOffset(parameter)) return static_cast<float>(GetOffset(*context, *source, parameter));
    if (const NumberProperty* property = FindNumberProperty(parameter)) return source->*property->member;
    alSetError(AL_INVALID_ENUM);
    return 0;
}

int32_t alGetSourcei(ALname name, int32_t parameter) {
    const LockedContext context;
    const ALSource* source = SourceToAsk(context, name);
    if (!source) return 0;
    switch (parameter) {
    case AL_SOURCE_STATE:
        return source->state;
    case AL_BUFFERS_QUEUED:
        return static_cast<int32_t>(source->queue.size());
    case AL_BUFFERS_PROCESSED:
        return source->processed;
    case AL_BUFFER:
        return source->current != nullptr;
    case AL_SOURCE_RELATIVE:
        return source->relative;
    case AL_LOOPING:
        return source->looping;
    case AL_DISTANCE_MODEL:
        return source->distanceModel;
    case AL_SOURCE_TYPE:
        return AL_UNDETERMINED;
    }
    if (IsOffset(parameter)) return Truncated(GetOffset(*context, *source, parameter));
    const NumberProperty* property = FindNumberProperty(parameter);
    if (property && property->readsAsInteger) return Truncated(source->*property->member);
    alSetError(AL_INVALID_ENUM);
    return 0;
}

} // namespace WZOpenAL

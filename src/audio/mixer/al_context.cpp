#include "audio/mixer/al_context.h"

#include <utility>

#include "core/consoles.h"

namespace WZOpenAL {

std::atomic<int64_t> CurrentAudioTime = 0;

namespace {

ALContext* Current = nullptr;

// One for each thread: else a stream's thread would take the errors that the main thread is about to read.
thread_local int32_t LastError = 0;

} // namespace

bool WZOpenAL_Open() {
    if (Current) return false;
    Current = new ALContext;
    return true;
}

void WZOpenAL_Close() {
    delete std::exchange(Current, nullptr);
    CurrentAudioTime = 0;
    LastError = 0;
}

ALContext* alcGetCurrentContext() { return Current; }

ALSource* ALContext::FindSource(ALname name) const {
    ALSource* source = name > 0 && name <= sourceRecords.size() ? sourceRecords[name - 1].get() : nullptr;
    return source && !source->deleted ? source : nullptr;
}

ALBuffer* ALContext::FindBuffer(ALname name) const {
    const auto found = buffers.find(name);
    return found != buffers.end() ? found->second.get() : nullptr;
}

// --- errors ---

void alSetError(int32_t error) { LastError = error; }
int32_t alGetError() { return std::exchange(LastError, 0); }

void alCheckError() {
    if (const int32_t error = alGetError()) OutputConsole.Output("AL Error : %08x(%d)\n", error, error);
}

// --- the listener ---

void alListenerf(int32_t parameter, float value) {
    const LockedContext context;
    if (!context) return;
    if (parameter != AL_GAIN) return alSetError(AL_INVALID_ENUM);
    if (!(value >= 0)) return alSetError(AL_INVALID_VALUE);
    context->listener.gain = value;
}

void alListener3f(int32_t parameter, float x, float y, float z) {
    const LockedContext context;
    if (!context) return;
    if (parameter != AL_POSITION && parameter != AL_VELOCITY) return alSetError(AL_INVALID_ENUM);
    (parameter == AL_POSITION ? context->listener.position : context->listener.velocity) = {x, y, z};
}

void alListenerfv(int32_t parameter, const float* values) {
    const LockedContext context;
    if (!context) return;
    switch (parameter) {
    case AL_GAIN:
        return alListenerf(parameter, values[0]);
    case AL_POSITION:
    case AL_VELOCITY:
        return alListener3f(parameter, values[0], values[1], values[2]);
    case AL_ORIENTATION:
        context->listener.at = {values[0], values[1], values[2]};
        context->listener.up = {values[3], values[4], values[5]};
        return;
    default:
        return alSetError(AL_INVALID_ENUM);
    }
}

void alDistanceModel(int32_t model) {
    const LockedContext context;
    if (!context) return;
    const bool known =
        model == AL_NONE || (model >= AL_INVERSE_DISTANCE && model <= AL_EXPONENT_DISTANCE_FADE);
    if (!known) return alSetError(AL_INVALID_VALUE);
    context->distanceModel = model;
}

void alSetListenerMask(int32_t mask) {
    if (const LockedContext context; context) context->listenerMask = mask;
}

} // namespace WZOpenAL

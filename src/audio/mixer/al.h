// Sources, buffers and the listener: all that the rest of the engine knows of the mixer. Any thread may call;
// every call takes the context's lock, does nothing without a context, and reports a failure only through
// alGetError. The names stand in a namespace because libraries of the system may export the same ones.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace WZOpenAL {

using ALname = uint32_t; // of a source or a buffer; never 0

enum : int32_t {
    AL_NONE = 0,

    AL_SOURCE_RELATIVE = 0x202,
    AL_CONE_INNER_ANGLE = 0x1001,
    AL_CONE_OUTER_ANGLE,
    AL_PITCH,
    AL_POSITION,
    AL_DIRECTION,
    AL_VELOCITY,
    AL_LOOPING,
    AL_BUFFER = 0x1009,
    AL_GAIN, // a source answers that of its last mix
    AL_MIN_GAIN = 0x100D,
    AL_MAX_GAIN,
    AL_ORIENTATION,
    AL_SOURCE_STATE,
    AL_INITIAL,
    AL_PLAYING,
    AL_PAUSED,
    AL_STOPPED,
    AL_BUFFERS_QUEUED,
    AL_BUFFERS_PROCESSED,
    AL_REFERENCE_DISTANCE = 0x1020,
    AL_ROLLOFF_FACTOR,
    AL_CONE_OUTER_GAIN,
    AL_MAX_DISTANCE,
    AL_SEC_OFFSET, // these answer what is heard at this moment, not how far the mixer has come
    AL_SAMPLE_OFFSET,
    AL_BYTE_OFFSET,
    AL_SOURCE_TYPE,
    AL_UNDETERMINED = 0x1030,
    AL_DOPPLER_FACTOR = 0xC000,
    AL_SOURCE_NO_PANNING = 0xE000, // the same gain on every speaker, and no Doppler shift

    AL_FREQUENCY = 0x2001,
    AL_BITS,
    AL_CHANNELS,
    AL_SIZE,

    AL_INVALID_NAME = 0xA001,
    AL_INVALID_ENUM,
    AL_INVALID_VALUE,

    AL_DISTANCE_MODEL = 0xD000,
    AL_INVERSE_DISTANCE,
    AL_INVERSE_DISTANCE_CLAMPED,
    AL_LINEAR_DISTANCE,
    AL_LINEAR_DISTANCE_CLAMPED,
    AL_EXPONENT_DISTANCE,
    AL_EXPONENT_DISTANCE_CLAMPED,
    AL_INVERSE_DISTANCE_FADE, // these two reach silence at the maximum distance
    AL_EXPONENT_DISTANCE_FADE,

    AL_FORMAT_MONO8 = 0x1100,
    AL_FORMAT_MONO16,
    AL_FORMAT_STEREO8,
    AL_FORMAT_STEREO16,
    AL_FORMAT_MONO_FLOAT32 = 0x10010,
    AL_FORMAT_STEREO_FLOAT32,
    AL_FORMAT_MONO_DOUBLE_EXT, // buffers take these two, but nothing mixes them
    AL_FORMAT_STEREO_DOUBLE_EXT,
};

// --- the context ---

// Both on the main thread, while no other thread uses the layer. Opening answers false when it is open.
bool WZOpenAL_Open();
void WZOpenAL_Close();

// The last error of the calling thread, which is then forgotten.
int32_t alGetError();
void alCheckError(); // logs it

// The engine's clock at the frame's start. A source that is played begins that far into the next block, so
// that sounds of successive frames keep their distance.
extern std::atomic<int64_t> CurrentAudioTime;

void alListenerf(int32_t parameter, float value);
void alListener3f(int32_t parameter, float x, float y, float z);
void alListenerfv(int32_t parameter, const float* values);
void alDistanceModel(int32_t model);  // only kept: the mixer asks each source for its own
void alSetListenerMask(int32_t mask); // which sources take when they are played

// --- sources ---

// A name that was deleted comes back with all that its source had.
void alGenSources(int count, ALname* names);
void alDeleteSources(int count, const ALname* names);

void alSourcePlay(ALname source); // from where it stands
// The mask and the start in one step, so that no other thread's mask comes between.
void alSourcePlayWithMask(ALname source, int32_t listenerMask);
void alSourcePause(ALname source);
void alSourceStop(ALname source); // all of its queue counts as processed

void alSourcef(ALname source, int32_t parameter, float value);
void alSource3f(ALname source, int32_t parameter, float x, float y, float z);
void alSourcei(ALname source, int32_t parameter, int32_t value);
void alSetSourceListenerMask(ALname source, int32_t mask);
float alGetSourcef(ALname source, int32_t parameter); // these answer 0 when they fail
int32_t alGetSourcei(ALname source, int32_t parameter);

void alSourceQueueBuffers(ALname source, int count, const ALname* buffers);
void alSourceUnqueueBuffers(ALname source, int count, ALname* buffers); // processed ones only
// That have been heard of the whole queue, with what has been taken out of it, since AL_BUFFER was set.
int64_t alGetFramesPlayed(ALname source);

// --- buffers ---

void alGenBuffers(int count, ALname* names);
void alDeleteBuffers(int count, const ALname* names); // sources lose them, and stop when nothing is left
bool alIsBuffer(ALname buffer);

// The samples are not copied: they must stay where they are for as long as the buffer has them.
void alBufferData(ALname buffer, int32_t format, const void* data, int32_t size, int32_t frequency);
void alSetBufferOwnsData(ALname buffer); // a block of the memory manager, which then goes with the buffer
void alSetBufferName(ALname buffer, const char* label);
int32_t alGetBufferi(ALname buffer, int32_t parameter);

// Both answer 0 for what cannot be played, and leave the samples where they are.
ALname alCreateBufferFromPCM(const void* data, int32_t size, int channels, int bits, int32_t frequency);
ALname alCreateBufferFromWAV(const void* data, size_t size);

} // namespace WZOpenAL

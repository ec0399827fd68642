// What stands behind the names of al.h. The mixer and the debug overlay read these records; whoever does
// holds the context's lock.
#pragma once

#include <array>
#include <cfloat>
#include <deque>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "audio/mixer/al.h"
#include "core/memory_manager.h"
#include "core/threads.h"
#include "core/vector3.h"

namespace WZOpenAL {

constexpr int MOST_OUTPUT_CHANNELS = 8;
using ChannelGains = std::array<float, MOST_OUTPUT_CHANNELS>;

// Positions in a buffer have this many bits below the whole frame.
constexpr int FRACTION_BITS = 14;
constexpr uint64_t ONE_FRAME = 1 << FRACTION_BITS;

struct ALBuffer : EngineObject {
    ALname name = 0;
    std::string label = "test";
    const uint8_t* data = nullptr;
    OwnedBlock<uint8_t[]> ownedData;
    int32_t channels = 0, sampleBytes = 0, frequency = 0;
    uint32_t length = 0; // in frames
    int32_t timesQueued = 0;
};

struct ALSource : EngineObject {
    // The buffer that follows the one at `place` in the queue; null at its end, and outside of it.
    ALBuffer* BufferAfter(int place) const {
        return place >= 0 && place + 1 < static_cast<int>(queue.size()) ? queue[place + 1] : nullptr;
    }
    void SetCurrent(ALBuffer* buffer, int place = -1) {
        current = buffer;
        currentPlace = buffer ? place : -1;
        position = 0;
        lastDistance = 0;
    }

    ALname name = 0;
    bool deleted = false;
    int32_t state = AL_INITIAL;
    int32_t listenerMask = 1;

    std::deque<ALBuffer*> queue;
    int32_t processed = 0;
    ALBuffer* current = nullptr;
    int32_t currentPlace = -1; // in the queue; -1 for a buffer that was set
    uint64_t position = 0;     // with its fraction; may lie beyond the buffer until the next mix
    int64_t framesPassed = 0;  // of the queue's buffers before the current one, since a buffer was last set
    bool looping = false;
    int64_t playTime = 0;

    float pitch = 1, targetGain = 1, minGain = 0, maxGain = 1;
    float coneInnerAngle = 360, coneOuterAngle = 360, coneOuterGain = 0;
    float referenceDistance = 1, maxDistance = FLT_MAX, rolloffFactor = 1, dopplerFactor = 1;
    int32_t distanceModel = AL_INVERSE_DISTANCE_CLAMPED;
    Vector3 location, velocity, direction;
    bool relative = false, noPanning = false;

    // Of the last mix.
    float gain = 1, dopplerRatio = 1;
    ChannelGains channelGains{};
    bool restartGains = false;
    int32_t lateStartLength = 0; // the frames that were mixed, when it began inside the block
    int64_t lastDistance = 0;    // how far it moved; since it was paused, how much of that was not yet heard
};

struct ALListener {
    Vector3 position, velocity;
    Vector3 at{0, 0, -1}, up{0, 1, 0};
    float gain = 1;
};

struct ALContext : EngineObject {
    ALSource* FindSource(ALname name) const; // both null when there is none
    ALBuffer* FindBuffer(ALname name) const;

    Mutex lock{"ALC"};
    ALListener listener;
    int32_t distanceModel = AL_NONE;
    int32_t listenerMask = 1;
    int64_t lastMixTime = 0, lastMixLength = 0; // in microseconds

    std::vector<std::unique_ptr<ALSource>> sourceRecords; // by name, from 1
    std::vector<ALSource*> sources;                       // in the order in which they were generated
    std::vector<ALSource*> deletedSources;
    std::unordered_map<ALname, std::unique_ptr<ALBuffer>> buffers;
    ALname nextBufferName = 1;
};

ALContext* alcGetCurrentContext(); // null while the layer is closed
void alSetError(int32_t error);

// The current context, locked for as long as this lives; false when there is none. No block is mixed
// meanwhile, so it also serves to make several calls in one step.
class LockedContext {
  public:
    LockedContext() : context(alcGetCurrentContext()) {
        if (context) context->lock.Lock();
    }
    ~LockedContext() {
        if (context) context->lock.Unlock();
    }
    LockedContext(const LockedContext&) = delete;
    LockedContext& operator=(const LockedContext&) = delete;

    explicit operator bool() const { return context; }
    ALContext* operator->() const { return context; }
    ALContext& operator*() const { return *context; }
    ALSource* Source(ALname name) const { return context ? context->FindSource(name) : nullptr; }
    ALBuffer* Buffer(ALname name) const { return context ? context->FindBuffer(name) : nullptr; }

  private:
    ALContext* const context;
};

} // namespace WZOpenAL

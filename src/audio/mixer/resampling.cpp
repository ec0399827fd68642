#include "audio/mixer/resampling.h"

#include <algorithm>
#include <cstring>

namespace WZOpenAL {

namespace {

uint64_t EndOf(const ALBuffer& buffer) { return uint64_t{buffer.length} << FRACTION_BITS; }

} // namespace

uint64_t ALu_Step(const ALSource& source, int deviceFrequency) {
    constexpr double LONGEST = 1e12; // times the frames of a block, it still fits into 64 bits
    const double step =
        double{source.dopplerRatio} * source.pitch * source.current->frequency * ONE_FRAME / deviceFrequency;
    return step >= 1 ? static_cast<uint64_t>(std::min(step, LONGEST)) : 1;
}

void ALu_MoveOn(ALSource& source, uint64_t distance) {
    source.position += distance;
    while (source.position >= EndOf(*source.current)) {
        if (source.looping && source.current->length > 0) {
            source.position %= EndOf(*source.current);
            return;
        }
        if (source.currentPlace < 0) {
            source.state = AL_STOPPED;
            source.position = 0;
            return;
        }
        const uint64_t beyond = source.position - EndOf(*source.current);
        source.processed = std::max(source.processed, source.currentPlace + 1);
        source.framesPassed += source.current->length;
        source.SetCurrent(source.BufferAfter(source.currentPlace), source.currentPlace + 1);
        if (!source.current) {
            source.state = AL_STOPPED;
            return;
        }
        source.position = beyond;
    }
}

namespace {

template<class Sample, int CHANNELS> class Resampling {
  public:
    static int Run(const ALSource& source, uint64_t step, float* rows, int frames) {
        return Resampling(source, step, rows, frames).Run();
    }

  private:
    Resampling(const ALSource& source, uint64_t step, float* rows, int frames)
        : source(source), step(step), rows(rows), frames(frames) {}

    static constexpr float SCALE = sizeof(Sample) == 1 ? 1.0f / 128 : sizeof(Sample) == 2 ? 1.0f / 32768 : 1;
    static constexpr float SILENCE = sizeof(Sample) == 1 ? 128 : 0;

    // Samples lie wherever their file or byte buffer has them, aligned or not.
    static float Read(const uint8_t* data, size_t frame, int channel) {
        Sample sample;
        std::memcpy(&sample, data + (frame * CHANNELS + channel) * sizeof sample, sizeof sample);
        return sample;
    }
    static float Blend(float first, float second, uint64_t at) {
        const float share = static_cast<float>(static_cast<int32_t>(at % ONE_FRAME)) * (1.0f / ONE_FRAME);
        return (first + (second - first) * share - SILENCE) * SCALE;
    }

    int Run() {
        while (done < frames && (position < EndOf(*buffer) || EnterNextBuffer())) {
            const uint64_t lastFrame = EndOf(*buffer) - ONE_FRAME;
            if (position < lastFrame)
                Inside(static_cast<int>(
                    std::min<uint64_t>((lastFrame - position - 1) / step + 1, frames - done)));
            else
                AtLastFrame();
        }
        return done;
    }

    const ALBuffer* NextInQueue() const {
        const ALBuffer* next = source.BufferAfter(place);
        return next && next->channels == CHANNELS && next->sampleBytes == sizeof(Sample) ? next : nullptr;
    }

    bool EnterNextBuffer() {
        if (source.looping) position %= EndOf(*buffer);
        while (position >= EndOf(*buffer)) {
            position -= EndOf(*buffer);
            if (!(buffer = NextInQueue())) return false;
            ++place;
        }
        return true;
    }

    // Nearly all frames: both neighbours lie in this buffer, so the loops need no test.
    void Inside(int count) {
        const uint8_t* data = buffer->data;
        const size_t first = position >> FRACTION_BITS;
        for (int channel = 0; channel < CHANNELS; ++channel) {
            float* __restrict row = rows + channel * frames + done;
            if (step == ONE_FRAME && position % ONE_FRAME == 0) {
                for (int index = 0; index < count; ++index)
                    row[index] = (Read(data, first + index, channel) - SILENCE) * SCALE;
                continue;
            }
            uint64_t at = position;
            for (int index = 0; index < count; ++index, at += step) {
                const size_t frame = at >> FRACTION_BITS;
                row[index] = Blend(Read(data, frame, channel), Read(data, frame + 1, channel), at);
            }
        }
        position += count * step;
        done += count;
    }

    void AtLastFrame() {
        const ALBuffer* next = source.looping && done > 0 ? buffer : NextInQueue();
        for (int channel = 0; channel < CHANNELS; ++channel) {
            const float last = Read(buffer->data, buffer->length - 1, channel);
            rows[channel * frames + done] = Blend(last, next ? Read(next->data, 0, channel) : last, position);
        }
        position += step;
        ++done;
    }

    const ALSource& source;
    const uint64_t step;
    float* const rows;
    const int frames;
    const ALBuffer* buffer = source.current;
    int place = source.currentPlace;
    uint64_t position = source.position;
    int done = 0;
};

template<class Sample> Resampler ResamplerOf(int channels) {
    return channels == 1 ? Resampler{Resampling<Sample, 1>::Run} : Resampler{Resampling<Sample, 2>::Run};
}

} // namespace

Resampler ALu_FindResampler(const ALBuffer& buffer) {
    switch (buffer.sampleBytes) {
    case 1:
        return ResamplerOf<uint8_t>(buffer.channels);
    case 2:
        return ResamplerOf<int16_t>(buffer.channels);
    case 4:
        return ResamplerOf<float>(buffer.channels);
    default:
        return nullptr;
    }
}

} // namespace WZOpenAL

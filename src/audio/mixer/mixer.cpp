#include "audio/mixer/mixer.h"

#include <algorithm>
#include <cmath>

#include "audio/mixer/resampling.h"
#include "core/consoles.h"
#include "core/time/timing.h"

namespace WZOpenAL {

namespace {

constexpr int32_t DEVICE_MASK = 1;
constexpr int MOST_SOURCE_CHANNELS = 2;
constexpr float INAUDIBLE = 0.001f;

bool Plays(const ALSource& source) { return source.state == AL_PLAYING && source.current; }

// How many frames into the block a source begins that has just been played.
int StartOffset(const ALSource& source, int64_t lastMixTime, int frames) {
    if (source.position >= ONE_FRAME || lastMixTime == 0) return 0;
    const double delay = static_cast<double>(source.playTime - lastMixTime) * source.current->frequency / 1e6;
    return delay > 0 && delay < frames ? static_cast<int>(delay) : 0;
}

// The gain moves from `from` to `to` within `rampFrames`, so that no change of it clicks.
void ALu_MixChannel(float* __restrict sum, const float* __restrict samples, int count, float from, float to,
                    int rampFrames) {
    const float slope = (to - from) / static_cast<float>(rampFrames);
    if (std::abs(slope) > FLT_EPSILON) {
        for (int frame = 0; frame < count; ++frame)
            sum[frame] += samples[frame] * (from + slope * static_cast<float>(frame));
    } else if (std::abs(from) > INAUDIBLE) {
        for (int frame = 0; frame < count; ++frame)
            sum[frame] += samples[frame] * from;
    }
}

bool IsSilent(const ChannelGains& gains) {
    return std::ranges::all_of(gains, [](float gain) { return std::abs(gain) <= INAUDIBLE; });
}

} // namespace

void ALMixer::PlayBlock(float* destination, int frames) {
    const LockedContext context;
    if (!context || frames <= 0) return;
    ALu_Mix(*context, destination, frames);
    ALu_AdvanceSources(*context, frames);
}

void ALMixer::ALu_Mix(ALContext& context, float* destination, int frames) {
    const int channels = layout.Channels();
    sums.assign(static_cast<size_t>(frames) * channels, 0);
    resampled.resize(std::max(resampled.size(), static_cast<size_t>(frames) * MOST_SOURCE_CHANNELS));
    for (ALSource* source : context.sources) {
        if (!Plays(*source)) continue;
        source->lateStartLength = 0;
        ALu_MoveOn(*source, 0); // game code may have put it beyond its end
        if (Plays(*source) && source->listenerMask & DEVICE_MASK) MixSource(*source, context, frames);
    }
    for (int channel = 0; channel < channels; ++channel)
        for (int frame = 0; frame < frames; ++frame)
            destination[frame * channels + channel] = sums[channel * frames + frame];
    context.lastMixTime = Timing_Time();
    context.lastMixLength = int64_t{frames} * 1'000'000 / frequency;
}

void ALMixer::MixSource(ALSource& source, const ALContext& context, int frames) {
    const ALBuffer& buffer = *source.current;
    const Resampler resample = ALu_FindResampler(buffer);
    if (!resample) {
        OutputConsole.Output("no mixing function for %d source channels %d source bytes\n", buffer.channels,
                             buffer.sampleBytes);
        return;
    }
    const int offset = StartOffset(source, context.lastMixTime, frames), wanted = frames - offset;
    if (offset > 0) source.lateStartLength = wanted;

    const SourceGains now = ALu_ComputeSourceGains(source, context.listener, layout);
    const ChannelGains before = source.restartGains ? now.channels : source.channelGains;
    source.restartGains = false;
    source.channelGains = now.channels;
    source.dopplerRatio = now.dopplerRatio;
    source.gain = source.targetGain;
    if (before == now.channels && IsSilent(before)) return;

    const int count = resample(source, ALu_Step(source, frequency), resampled.data(), wanted);
    for (int side = 0; side < buffer.channels; ++side) {
        for (int channel = 0; channel < layout.Channels(); ++channel) {
            const float share = buffer.channels == 1 ? 1 : layout.stereoShares[side][channel];
            ALu_MixChannel(&sums[channel * frames + offset], &resampled[side * wanted], count,
                           share * before[channel], share * now.channels[channel], wanted);
        }
    }
}

void ALMixer::ALu_AdvanceSources(ALContext& context, int frames) const {
    for (ALSource* source : context.sources) {
        if (!Plays(*source)) continue;
        const int played = source->lateStartLength > 0 ? source->lateStartLength : frames;
        const uint64_t distance = played * ALu_Step(*source, frequency);
        ALu_MoveOn(*source, distance);
        source->lastDistance = Plays(*source) ? static_cast<int64_t>(distance) : 0;
    }
}

} // namespace WZOpenAL

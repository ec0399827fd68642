// Turns the sources that play into a device's blocks, on that device's thread. Every channel is summed in a
// row of its own, so that the loops run over neighbouring floats; the rows are woven together at the end.
#pragma once

#include <vector>

#include "audio/mixer/panning.h"

namespace WZOpenAL {

class ALMixer {
  public:
    ALMixer(int frequency, int channels) : frequency(frequency), layout(ALu_BuildPanning(channels)) {}

    // Mixes a block and moves the sources on by it, under one lock: a source that began between the two
    // would lose its first frames.
    void PlayBlock(float* destination, int frames);

  private:
    void ALu_Mix(ALContext& context, float* destination, int frames);
    void MixSource(ALSource& source, const ALContext& context, int frames);
    void ALu_AdvanceSources(ALContext& context, int frames) const;

    const int frequency;
    const SpeakerLayout layout;
    std::vector<float> sums, resampled; // only ever grow
};

} // namespace WZOpenAL

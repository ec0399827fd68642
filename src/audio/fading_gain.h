// The gain of a sound or a voice, which can be told to reach another value within some time. It moves when
// the frame's audio step advances it.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cstdint>

class FadingGain {
  public:
    // What is negative or no number counts as 0.
    void Set(float gain, int32_t milliseconds = 0, int64_t now = 0) {
        target = gain > 0 ? std::min(gain, FLT_MAX) : 0;
        from = value;
        start = now;
        duration = int64_t{milliseconds} * 1000;
        if (duration == 0) value = target;
    }

    void Advance(int64_t now) {
        if (duration == 0) return;
        if (now - start >= duration) return Set(target);
        value = from + (target - from) * (static_cast<float>(now - start) / static_cast<float>(duration));
    }

    float value = 1;

  private:
    float from = 1, target = 1;
    int64_t start = 0, duration = 0; // in microseconds
};

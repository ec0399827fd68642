// Walking through a source's buffers at another pace than their own. Reading and moving on are apart, and
// agree because both take the step from the same numbers.
#pragma once

#include "audio/mixer/al_context.h"

namespace WZOpenAL {

// How far a source that has a buffer moves with each frame of the device.
uint64_t ALu_Step(const ALSource& source, int deviceFrequency);

// Passes buffers, loops or stops as the distance asks. Afterwards a source that plays stands inside its
// buffer, wherever it was put before.
void ALu_MoveOn(ALSource& source, uint64_t distance);

// Writes up to `frames` frames from the source's position on, each channel in a row of `frames` floats.
// Answers how many there were.
using Resampler = int (*)(const ALSource& source, uint64_t step, float* rows, int frames);
Resampler ALu_FindResampler(const ALBuffer& buffer); // null for samples that cannot be mixed

} // namespace WZOpenAL

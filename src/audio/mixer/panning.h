// How loud a source is on each speaker, and how its motion shifts its pitch. The mixer asks once for each
// source and block; what depends only on the speakers is worked out when the device opens.
#pragma once

#include <array>
#include <vector>

#include "audio/mixer/al_context.h"

namespace WZOpenAL {

enum Speaker {
    FRONT_LEFT,
    FRONT_RIGHT,
    FRONT_CENTRE,
    LOW_FREQUENCY,
    BACK_LEFT,
    BACK_RIGHT,
    BACK_CENTRE,
    SIDE_LEFT,
    SIDE_RIGHT,
};

struct SpeakerLayout {
    static constexpr int DIRECTIONS = 512;

    int Channels() const { return static_cast<int>(speakers.size()); }

    std::vector<Speaker> speakers;                  // by the device's channels
    std::array<ChannelGains, DIRECTIONS> panning{}; // clockwise from straight ahead
    std::array<ChannelGains, 2> stereoShares{};     // of a stereo sound's left and right side
};

// For the numbers of channels that the host's devices have.
SpeakerLayout ALu_BuildPanning(int channels);

struct SourceGains {
    ChannelGains channels{};
    float dopplerRatio = 1;
};
// Always finite, whatever the game has given as positions and distances.
SourceGains ALu_ComputeSourceGains(const ALSource& source, const ALListener& listener,
                                   const SpeakerLayout& layout);

} // namespace WZOpenAL

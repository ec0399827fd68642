#include "audio/mixer/panning.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace WZOpenAL {

// --- the speakers ---

namespace {

constexpr int QUARTER = SpeakerLayout::DIRECTIONS / 4;
constexpr double DEGREES = 180 / std::numbers::pi;

struct PlacedSpeaker {
    Speaker speaker;
    int angle; // in degrees, to the right of straight ahead
};

// In the order of the host's channels.
std::vector<PlacedSpeaker> SpeakersOf(int channels) {
    if (channels == 1) return {{FRONT_CENTRE, 0}};
    if (channels == 2) return {{FRONT_LEFT, -90}, {FRONT_RIGHT, 90}};
    if (channels == 4) return {{FRONT_LEFT, -45}, {FRONT_RIGHT, 45}, {BACK_LEFT, -135}, {BACK_RIGHT, 135}};
    std::vector<PlacedSpeaker> all = {
        {FRONT_LEFT, -30}, {FRONT_RIGHT, 30}, {FRONT_CENTRE, 0}, {LOW_FREQUENCY, 0}};
    if (channels == 6) all.insert(all.end(), {{BACK_LEFT, -110}, {BACK_RIGHT, 110}});
    if (channels == 7) all.push_back({BACK_CENTRE, 180});
    if (channels == 8) all.insert(all.end(), {{BACK_LEFT, -150}, {BACK_RIGHT, 150}});
    if (channels >= 7) all.insert(all.end(), {{SIDE_LEFT, -90}, {SIDE_RIGHT, 90}});
    return all;
}

// The directions lie evenly on a square, not on a circle, so that finding one needs no arc tangent.
double AngleOf(int direction) {
    const int within = direction % QUARTER;
    return direction / QUARTER * 90 + std::atan2(within, QUARTER - within) * DEGREES;
}

// The nearest speaker on either side share the sound, at constant power.
ChannelGains PanBetweenNeighbours(const std::vector<PlacedSpeaker>& speakers, double angle) {
    size_t before = 0, after = 0;
    double toBefore = 720, toAfter = 720;
    for (size_t channel = 0; channel < speakers.size(); ++channel) {
        if (speakers[channel].speaker == LOW_FREQUENCY) continue;
        const double passed = std::fmod(angle - speakers[channel].angle + 360, 360);
        if (passed < toBefore) before = channel, toBefore = passed;
        if (360 - passed < toAfter) after = channel, toAfter = 360 - passed;
    }
    if (before == after) return {1};
    const double share = std::numbers::pi / 2 * toBefore / (toBefore + toAfter);
    ChannelGains gains{};
    gains[before] = static_cast<float>(std::cos(share));
    gains[after] = static_cast<float>(std::sin(share));
    return gains;
}

} // namespace

SpeakerLayout ALu_BuildPanning(int channels) {
    const std::vector<PlacedSpeaker> speakers = SpeakersOf(channels);
    SpeakerLayout layout;
    for (const auto& [speaker, angle] : speakers) {
        const float right = angle % 180 == 0 ? 0.5f : angle > 0 ? 1 : 0;
        layout.stereoShares[0][layout.speakers.size()] = 1 - right;
        layout.stereoShares[1][layout.speakers.size()] = right;
        layout.speakers.push_back(speaker);
    }
    for (int direction = 0; direction < SpeakerLayout::DIRECTIONS; ++direction)
        layout.panning[direction] = PanBetweenNeighbours(speakers, AngleOf(direction));
    return layout;
}

// --- a source, as the listener hears it ---

namespace {

float Length(Vector3 vector) { return std::sqrt(Vector_Dot(vector, vector)); }
Vector3 Scaled(Vector3 vector, float by) { return {vector.x * by, vector.y * by, vector.z * by}; }
Vector3 Normalised(Vector3 vector) {
    const float length = Length(vector);
    return length > 0 ? Scaled(vector, 1 / length) : vector;
}

// The listener stands at the origin and looks along -z, with +x to the right.
struct ListenerSpace {
    Vector3 position, direction, velocity, listenerVelocity;
};

ListenerSpace ToListenerSpace(const ALSource& source, const ALListener& listener) {
    if (source.relative) return {source.location, source.direction, source.velocity, {}};
    const Vector3 ahead = Normalised(listener.at), up = Normalised(listener.up);
    const Vector3 right = Normalised(Vector_Cross(ahead, up));
    const auto turned = [&](Vector3 vector) {
        return Vector3{Vector_Dot(right, vector), Vector_Dot(up, vector), -Vector_Dot(ahead, vector)};
    };
    const Vector3 offset = {source.location.x - listener.position.x, source.location.y - listener.position.y,
                            source.location.z - listener.position.z};
    return {turned(offset), turned(source.direction), turned(source.velocity), turned(listener.velocity)};
}

float Attenuation(const ALSource& source, float distance) {
    const float near = source.referenceDistance, far = source.maxDistance, rolloff = source.rolloffFactor;
    const float clamped = std::min(std::max(distance, near), far);
    const auto inverse = [&](float at) {
        const float divisor = near + rolloff * (at - near);
        return near > 0 && divisor > 0 ? near / divisor : 1;
    };
    const auto linear = [&](float at) { return far != near ? 1 - rolloff * (at - near) / (far - near) : 1; };
    const auto exponent = [&](float at) { return at > 0 && near > 0 ? std::pow(at / near, -rolloff) : 1; };
    const auto faded = [&](float attenuation) {
        if (near >= far || near <= 0) return 1.0f;
        return std::pow((far - clamped) / (far - near), clamped / far) * attenuation;
    };
    switch (source.distanceModel) {
    case AL_INVERSE_DISTANCE:
        return inverse(distance);
    case AL_INVERSE_DISTANCE_CLAMPED:
        return near > far ? 1 : inverse(clamped);
    case AL_LINEAR_DISTANCE:
        return linear(std::min(distance, far));
    case AL_LINEAR_DISTANCE_CLAMPED:
        return near > far ? 1 : linear(clamped);
    case AL_EXPONENT_DISTANCE:
        return exponent(distance);
    case AL_EXPONENT_DISTANCE_CLAMPED:
        return near > far ? 1 : exponent(clamped);
    case AL_INVERSE_DISTANCE_FADE:
        return faded(inverse(clamped));
    case AL_EXPONENT_DISTANCE_FADE:
        return faded(exponent(clamped));
    default:
        return 1;
    }
}

float ConeGain(const ALSource& source, Vector3 toListener, Vector3 direction) {
    const float inner = source.coneInnerAngle, outer = source.coneOuterAngle;
    if (inner > 180 && outer > 180) return 1; // no angle is that wide
    const float cosine = std::clamp(Vector_Dot(toListener, Normalised(direction)), -1.0f, 1.0f);
    const auto angle = static_cast<float>(std::acos(cosine) * DEGREES);
    if (angle > outer) return source.coneOuterGain;
    return angle > inner ? 1 + (source.coneOuterGain - 1) * (angle - inner) / (outer - inner) : 1;
}

float DopplerRatio(float factor, float sourceSpeed, float listenerSpeed) {
    constexpr float SPEED_OF_SOUND = 343.3f;
    if (factor == 0) return 1;
    const float limit = SPEED_OF_SOUND / factor;
    const auto relative = [&](float speed) {
        return SPEED_OF_SOUND - factor * (speed >= limit ? limit - 1 : speed <= -limit ? 1 - limit : speed);
    };
    const float ratio = relative(listenerSpeed) / relative(sourceSpeed);
    return std::isfinite(ratio) ? ratio : 1;
}

int ALu_PanTableIndex(float ahead, float right) {
    const float sideways = std::abs(right) / (std::abs(ahead) + std::abs(right));
    int direction = sideways > 0 ? static_cast<int>(QUARTER * sideways + 0.5f) : 0; // also for no number
    if (ahead < 0) direction = 2 * QUARTER - direction;
    if (right < 0) direction = 4 * QUARTER - direction;
    return direction % SpeakerLayout::DIRECTIONS;
}

// `position` is at most 1 long. The nearer it is, the more of the sound comes from all around.
ChannelGains Pan(const SpeakerLayout& layout, Vector3 position) {
    const ChannelGains& directed = layout.panning[ALu_PanTableIndex(-position.z, position.x)];
    const float share = std::sqrt(position.x * position.x + position.z * position.z);
    const float ambient = (1 - share) / std::sqrt(static_cast<float>(layout.Channels()));
    ChannelGains gains{};
    for (int channel = 0; channel < layout.Channels(); ++channel)
        gains[channel] = layout.speakers[channel] == LOW_FREQUENCY ? 1 : share * directed[channel] + ambient;
    return gains;
}

} // namespace

SourceGains ALu_ComputeSourceGains(const ALSource& source, const ALListener& listener,
                                   const SpeakerLayout& layout) {
    const ListenerSpace space = ToListenerSpace(source, listener);
    const float distance = Length(space.position);
    const Vector3 toListener = Normalised(Scaled(space.position, -1));
    const float wanted =
        source.targetGain * Attenuation(source, distance) * ConeGain(source, toListener, space.direction);
    const float gain = std::max(std::min(wanted, source.maxGain), source.minGain) * listener.gain;

    SourceGains gains;
    if (source.noPanning) {
        gains.channels.fill(1);
    } else {
        gains.dopplerRatio = DopplerRatio(source.dopplerFactor, Vector_Dot(toListener, space.velocity),
                                          Vector_Dot(toListener, space.listenerVelocity));
        const float reach = std::max(distance, source.referenceDistance);
        gains.channels = Pan(layout, reach > 0 ? Scaled(space.position, 1 / reach) : space.position);
    }
    for (float& channel : gains.channels)
        channel = std::isfinite(channel * gain) ? channel * gain : 0;
    return gains;
}

} // namespace WZOpenAL

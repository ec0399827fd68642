#include "graphics/images/neuquant.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr int RESERVED = 3; // black, white and the background never move
constexpr int CYCLES = 100;
constexpr int RADIUS_SHIFT = 6, FIRST_BIAS_RADIUS = 32 << RADIUS_SHIFT, RadiusDecrease = 30;
constexpr int FULL_ALPHA = 1024;
constexpr double BETA = 1.0 / 1024;

std::array<int, 3> Channels(uint32_t pixel) {
    return {int(pixel >> 16 & 255), int(pixel >> 8 & 255), int(pixel & 255)};
}

// A prime that does not divide the count comes by every pixel.
size_t SamplingStep(size_t count) {
    for (size_t prime : {499, 491, 487})
        if (count % prime != 0) return prime;
    return NeuQuant::FEWEST_PIXELS;
}

int RadiusOf(int biasRadius) {
    const int radius = biasRadius >> RADIUS_SHIFT;
    return radius <= 1 ? 0 : radius;
}

} // namespace

NeuQuant::NeuQuant(std::span<const uint32_t> pixels, int samplingFactor) {
    network[1].fill(255);
    for (int i = RESERVED; i < COLOURS; ++i)
        network[i].fill(255.0 * (i - RESERVED) / (COLOURS - RESERVED));
    frequency.fill(1.0 / COLOURS);
    Learn(pixels, samplingFactor);
    for (int i = 0; i < COLOURS; ++i)
        for (int channel = 0; channel < 3; ++channel)
            colours[i][channel] = std::clamp(int(network[i][channel] + 0.5), 0, 255);
    BuildIndex();
}

// --- learning ---------------------------------------------------------------------------------------------

void NeuQuant::Learn(std::span<const uint32_t> pixels, int samplingFactor) {
    const size_t samples = pixels.size() / size_t(samplingFactor), step = SamplingStep(pixels.size());
    const size_t samplesPerCycle = std::max<size_t>(samples / CYCLES, 1);
    const int alphaDecrease = 30 + (samplingFactor - 1) / 3;
    int alpha = FULL_ALPHA, biasRadius = FIRST_BIAS_RADIUS;
    for (size_t taken = 1, place = 0; taken <= samples; ++taken, place = (place + step) % pixels.size()) {
        const auto [blue, green, red] = Channels(pixels[place]);
        const Neuron pixel{double(blue), double(green), double(red)};
        if (taken == 1) network[2] = pixel;
        if (std::count(network.begin(), network.begin() + RESERVED, pixel) == 0)
            MoveTowards(Contest(pixel), pixel, double(alpha) / FULL_ALPHA, RadiusOf(biasRadius));
        if (taken % samplesPerCycle == 0) {
            alpha -= alpha / alphaDecrease;
            biasRadius -= biasRadius / RadiusDecrease;
        }
    }
}

// The nearest neuron wins, but one that has not won for long gets a head start: so all of them find a use.
int NeuQuant::Contest(const Neuron& pixel) {
    double nearest = std::numeric_limits<float>::max(), nearestBiased = nearest;
    int best = RESERVED, bestBiased = RESERVED;
    for (int i = RESERVED; i < COLOURS; ++i) {
        const Neuron& neuron = network[i];
        const double distance =
            std::abs(neuron[0] - pixel[0]) + std::abs(neuron[1] - pixel[1]) + std::abs(neuron[2] - pixel[2]);
        if (distance < nearest) {
            nearest = distance;
            best = i;
        }
        if (distance - bias[i] < nearestBiased) {
            nearestBiased = distance - bias[i];
            bestBiased = i;
        }
        frequency[i] -= frequency[i] * BETA;
        bias[i] += frequency[i];
    }
    frequency[best] += BETA;
    bias[best] -= 1.0;
    return bestBiased;
}

void NeuQuant::MoveTowards(int winner, const Neuron& pixel, double rate, int radius) {
    auto move = [&](int index, double weight) {
        for (int channel = 0; channel < 3; ++channel)
            network[index][channel] -= weight * (network[index][channel] - pixel[channel]);
    };
    move(winner, rate);
    for (int apart = 0; apart + 1 < radius; ++apart) {
        const double weight = rate * (radius * radius - apart * apart) / (radius * radius);
        if (winner + 1 + apart < COLOURS) move(winner + 1 + apart, weight);
        if (winner - 1 - apart >= RESERVED) move(winner - 1 - apart, weight);
    }
}

// --- finding colours --------------------------------------------------------------------------------------

void NeuQuant::BuildIndex() {
    int previous = 0, start = 0;
    for (int i = 0; i < COLOURS; ++i) {
        std::swap(colours[i], *std::min_element(colours.begin() + i, colours.end(),
                                                [](const auto& a, const auto& b) { return a[1] < b[1]; }));
        const int green = colours[i][1];
        if (green == previous) continue;
        greenIndex[previous] = (start + i) / 2;
        std::fill(greenIndex.begin() + previous + 1, greenIndex.begin() + green, i);
        previous = green;
        start = i;
    }
    greenIndex[previous] = (start + COLOURS - 1) / 2;
    std::fill(greenIndex.begin() + previous + 1, greenIndex.end(), COLOURS - 1);
}

uint32_t NeuQuant::Colour(int index) const {
    return uint32_t(colours[index][0] << 16 | colours[index][1] << 8 | colours[index][2]);
}

// Outwards from the pixel's green in both directions, each until green alone is too far off.
int NeuQuant::Search(uint32_t pixel) const {
    const std::array<int, 3> wanted = Channels(pixel);
    int nearest = 1000, best = -1;
    auto consider = [&](int index, int greenDistance) {
        if (greenDistance >= nearest) return false;
        const int distance = std::abs(greenDistance) + std::abs(colours[index][0] - wanted[0]) +
                             std::abs(colours[index][2] - wanted[2]);
        if (distance < nearest) {
            nearest = distance;
            best = index;
        }
        return true;
    };
    for (int up = greenIndex[wanted[1]], down = up - 1; up < COLOURS || down >= 0;) {
        if (up < COLOURS) up = consider(up, colours[up][1] - wanted[1]) ? up + 1 : COLOURS;
        if (down >= 0) down = consider(down, wanted[1] - colours[down][1]) ? down - 1 : -1;
    }
    return best;
}

// Finds the 256 colours that suit a picture best, for the frames of GIF files: a row of neurons is pulled
// towards samples of its pixels. Each step of the arithmetic is fixed, so that a picture always gives the
// same file.
#pragma once

#include <array>
#include <cstdint>
#include <span>

class NeuQuant {
  public:
    static constexpr int COLOURS = 256;
    static constexpr size_t FEWEST_PIXELS = 503; // the longest step from one sample to the next

    // Learns from one pixel in `samplingFactor`. Pixels and colours are 0xBBGGRR; alpha does not count.
    NeuQuant(std::span<const uint32_t> pixels, int samplingFactor);

    uint32_t Colour(int index) const;
    int Search(uint32_t pixel) const; // the index of the nearest colour

  private:
    using Neuron = std::array<double, 3>; // blue, green, red
    void Learn(std::span<const uint32_t> pixels, int samplingFactor);
    int Contest(const Neuron& pixel);
    void MoveTowards(int winner, const Neuron& pixel, double rate, int radius);
    void BuildIndex();

    std::array<Neuron, COLOURS> network{};
    std::array<double, COLOURS> bias{}, frequency{};
    std::array<std::array<int, 3>, COLOURS> colours{}; // sorted by green
    std::array<int, 256> greenIndex{};                 // where the search for a green begins
};

#include "graphics/colours.h"

#include <algorithm>
#include <cmath>

int GR_MakeColour(int red, int green, int blue) {
    return (blue & 255) << 16 | (green & 255) << 8 | (red & 255);
}

uint32_t Colour_AlphaToByte(float alpha) {
    // Written so that a NaN becomes 0.
    return uint32_t((alpha > 0 ? std::min(alpha, 1.0f) : 0.0f) * 255.0f);
}

uint32_t Colour_PackAlpha(uint32_t colour, uint32_t alphaByte) {
    return alphaByte << 24 | (colour & 0xFFFFFF);
}

uint32_t Colour_Merge(uint32_t first, uint32_t second, float amount) {
    uint32_t merged = 0;
    for (int shift = 0; shift < 24; shift += 8) {
        float channel = float(first >> shift & 255) * (1 - amount) + float(second >> shift & 255) * amount;
        // An amount outside 0 to 1 wraps around, as long as the number is one that an integer can hold.
        auto whole = std::abs(channel) < 1e9f ? int32_t(std::nearbyint(channel)) : 0;
        merged |= uint32_t(whole & 255) << shift;
    }
    return merged;
}

ColourHSV Colour_ToHSV(uint32_t colour) {
    float red = float(colour & 255) / 255, green = float(colour >> 8 & 255) / 255;
    float blue = float(colour >> 16 & 255) / 255;
    float most = std::max({red, green, blue}), least = std::min({red, green, blue});
    float delta = most - least;
    float saturation = most != 0 ? delta / most : 0;
    float hue = 0;
    if (saturation != 0) {
        if (red == most)
            hue = 60 * (green - blue) / delta;
        else if (green == most)
            hue = 60 * (blue - red) / delta + 120;
        else
            hue = 60 * (red - green) / delta + 240;
        if (hue < 0) hue += 360;
    }
    return Colour_MakeHSVTriple(hue * 255 / 360, saturation * 255, most * 255);
}

ColourHSV Colour_MakeHSVTriple(float hue, float saturation, float value) {
    return {std::clamp(hue, 0.0f, 255.0f), std::clamp(saturation, 0.0f, 255.0f),
            std::clamp(value, 0.0f, 255.0f)};
}

uint32_t Colour_HSVToRGB(const ColourHSV& hsv) {
    float hue = hsv.hue * 360 / 255;
    if (hue == 360) hue = 0;
    float saturation = hsv.saturation / 255, value = hsv.value / 255;
    std::array<float, 3> rgb = {value, value, value};
    if (saturation != 0) {
        hue /= 60;
        int sector = int(hue);
        float part = hue - float(sector);
        float low = value * (1 - saturation);
        float falling = value * (1 - part * saturation), rising = value * (1 - (1 - part) * saturation);
        switch (sector) {
        case 0:
            rgb = {value, rising, low};
            break;
        case 1:
            rgb = {falling, value, low};
            break;
        case 2:
            rgb = {low, value, rising};
            break;
        case 3:
            rgb = {low, falling, value};
            break;
        case 4:
            rgb = {rising, low, value};
            break;
        default:
            rgb = {value, low, falling};
            break;
        }
    }
    auto byte = [](float channel) { return std::clamp(int(channel * 255 + 0.5f), 0, 255); };
    return uint32_t(GR_MakeColour(byte(rgb[0]), byte(rgb[1]), byte(rgb[2])));
}

void Colour_ToBytes(uint8_t* out, int red, int green, int blue) {
    out[0] = uint8_t(blue);
    out[1] = uint8_t(green);
    out[2] = uint8_t(red);
}

uint32_t Colour_FromBytes(const uint8_t* bytes) {
    return uint32_t(bytes[0]) << 16 | uint32_t(bytes[1]) << 8 | bytes[2];
}

std::array<float, 4> Colour_ToFloats(uint32_t word) {
    return {float(word & 255) / 255.0f, float(word >> 8 & 255) / 255.0f, float(word >> 16 & 255) / 255.0f,
            float(word >> 24) / 255.0f};
}

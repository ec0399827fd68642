// Colours. Scripts hold them as 0xBBGGRR, red in the low byte; vertices and pixels as 0xAABBGGRR. Alpha is 0
// to 1 in scripts and a byte in a colour word.
#pragma once

#include <array>
#include <cstdint>

struct ColourHSV {
    float hue = 0, saturation = 0, value = 0; // each 0 to 255
};

int GR_MakeColour(int red, int green, int blue);
uint32_t Colour_AlphaToByte(float alpha);
uint32_t Colour_PackAlpha(uint32_t colour, uint32_t alphaByte);
uint32_t Colour_Merge(uint32_t first, uint32_t second, float amount); // 0 gives the first; has no alpha byte
ColourHSV Colour_ToHSV(uint32_t colour);
ColourHSV Colour_MakeHSVTriple(float hue, float saturation, float value);
uint32_t Colour_HSVToRGB(const ColourHSV& hsv);
// Three bytes in the order blue, green, red.
void Colour_ToBytes(uint8_t* out, int red, int green, int blue);
uint32_t Colour_FromBytes(const uint8_t* bytes);
// Red, green, blue, alpha from 0 to 1.
std::array<float, 4> Colour_ToFloats(uint32_t word);

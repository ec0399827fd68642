// Pixels between textures and memory: bytes red, green, blue, alpha, top row first, rows without gaps. Each
// transfer waits for the device, so none of this is meant for every frame.
#pragma once

#include <cstdint>
#include <memory>

class TextureD3D;

// Null when nothing of the rectangle lies inside. What lies outside comes back as 0.
std::unique_ptr<uint32_t[]> GR_Texture_ReadPixels(TextureD3D* texture, int x, int y, int width, int height);
std::unique_ptr<uint32_t[]> GR_ReadScreenPixels(int x, int y, int width, int height);
void GR_Texture_WritePixels(const uint32_t* pixels, TextureD3D* texture, int x, int y, int width, int height);

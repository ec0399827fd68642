// The pixels of surfaces in byte buffers, and back.
#include "data/buffers/byte_buffer.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"

void IBuffer::GetSurface(int id) {
    const SurfaceEntry* surface = GR_Surface_Get(id);
    if (!surface) return;
    const int width = surface->width, height = surface->height;
    const auto pixels = GR_Texture_ReadPixels(GR_Texture_GetTexture(surface->texture), 0, 0, width, height);
    for (int row = 0; pixels && row < height; ++row)
        if (WriteArray(buffer_u8, &pixels[size_t(row) * width], width * 4) != BUFFER_OK) return;
}

void IBuffer::SetSurface(int id, int offset) const {
    const SurfaceEntry* surface = GR_Surface_Get(id);
    if (!surface || offset < 0 || offset + int64_t(surface->width) * surface->height * 4 > size) return;
    // The device takes them as bytes, wherever they begin.
    GR_Texture_WritePixels(reinterpret_cast<const uint32_t*>(data + offset),
                           GR_Texture_GetTexture(surface->texture), 0, 0, surface->width, surface->height);
}

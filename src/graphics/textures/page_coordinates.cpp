#include "graphics/textures/page_coordinates.h"

#include "graphics/textures/texture_objects.h"
#include "graphics/textures/texture_pages.h"
#include "graphics/textures/textures.h"

std::array<double, 8> TexturePage_GetUVs(int64_t handle) {
    const TPageEntry* entry = TexturePage_FindEntry(handle);
    const TextureD3D* texture = entry ? GR_Texture_GetTexture(entry->texture) : nullptr;
    if (!texture) return {0, 0, 1, 1, 0, 0, 1, 1};
    const double width = texture->width, height = texture->height;
    return {entry->x / width,
            entry->y / height,
            (entry->x + entry->sourceWidth) / width,
            (entry->y + entry->sourceHeight) / height,
            double(entry->xOffset),
            double(entry->yOffset),
            entry->fullWidth ? double(entry->sourceWidth) / entry->fullWidth : 1,
            entry->fullHeight ? double(entry->sourceHeight) / entry->fullHeight : 1};
}

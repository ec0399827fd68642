#include "graphics/textures/texture_pixels.h"

#include <algorithm>
#include <vector>

#include "graphics/device/device.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/images/image_sizes.h"
#include "graphics/textures/texture_objects.h"

namespace {

// What of a rectangle lies inside the texture; its width or height is 0 or less when nothing does.
GpuRect Visible(const TextureD3D& texture, int x, int y, int width, int height) {
    int left = std::max(x, 0), top = std::max(y, 0);
    int64_t right = std::min<int64_t>(int64_t(x) + width, texture.width);
    int64_t bottom = std::min<int64_t>(int64_t(y) + height, texture.height);
    return {left, top, int(std::max<int64_t>(right - left, 0)), int(std::max<int64_t>(bottom - top, 0))};
}

bool Prepare(TextureD3D* texture, const GpuRect& area) {
    if (!texture || !GR_HasDevice()) return false;
    VertexBuilder_Flush();
    if (area.width < 1 || area.height < 1) return false;
    TextureD3D_EnsureGPU(texture, true, -1);
    return texture->gpu && texture->gpu->description.format == GpuFormat::rgba8;
}

// The device holds a page that the global texture scale has shrunk, while places on it still count in its
// full size. Each place gets the pixel that is shown there.
bool ReadShrunk(const TextureD3D& texture, const GpuRect& area, uint32_t* pixels, int rowLength) {
    const GpuTextureDescription& shrunk = texture.gpu->description;
    const auto column = [&](int x) { return int(int64_t(area.x + x) * shrunk.width / texture.width); };
    const auto row = [&](int y) { return int(int64_t(area.y + y) * shrunk.height / texture.height); };
    const GpuRect part{column(0), row(0), column(area.width - 1) - column(0) + 1,
                       row(area.height - 1) - row(0) + 1};
    std::vector<uint32_t> read(size_t(part.width) * size_t(part.height));
    if (!GR_Device()->ReadTexture(texture.gpu->texture, part, read.data(), part.width * 4)) return false;
    for (int y = 0; y < area.height; ++y, pixels += rowLength) {
        const uint32_t* line = &read[size_t(row(y) - part.y) * size_t(part.width)];
        for (int x = 0; x < area.width; ++x)
            pixels[x] = line[column(x) - part.x];
    }
    return true;
}

} // namespace

std::unique_ptr<uint32_t[]> GR_Texture_ReadPixels(TextureD3D* texture, int x, int y, int width, int height) {
    GpuRect area = texture ? Visible(*texture, x, y, width, height) : GpuRect{};
    if (!Image_IsSizeAllowed(width, height) || !Prepare(texture, area)) return nullptr;
    auto pixels = std::make_unique<uint32_t[]>(size_t(width) * size_t(height));
    uint32_t* first = &pixels[size_t(area.y - y) * size_t(width) + size_t(area.x - x)];
    const bool done = texture->gpu->description.width < texture->width
                          ? ReadShrunk(*texture, area, first, width)
                          : GR_Device()->ReadTexture(texture->gpu->texture, area, first, width * 4);
    if (!done) return nullptr;
    return pixels;
}

std::unique_ptr<uint32_t[]> GR_ReadScreenPixels(int x, int y, int width, int height) {
    return GR_Texture_ReadPixels(GR_D3D_GetDisplayTarget(), x, y, width, height);
}

void GR_Texture_WritePixels(const uint32_t* pixels, TextureD3D* texture, int x, int y, int width,
                            int height) {
    GpuRect area = texture ? Visible(*texture, x, y, width, height) : GpuRect{};
    if (!pixels || !Prepare(texture, area)) return;
    const uint32_t* first = pixels + size_t(area.y - y) * size_t(width) + size_t(area.x - x);
    const TextureGPUData& gpu = *texture->gpu;
    GR_Device()->WriteTexture(gpu.texture, 0, area, first, width * 4);
    // With antialiasing, drawing goes on in a second picture, which replaces this one afterwards.
    if (gpu.multisampled != GpuTexture::none)
        GR_Device()->Blit(gpu.multisampled, area, gpu.texture, area, false);
}

#include "graphics/textures/texture_objects.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cstdio>
#include <cstring>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/consoles.h"
#include "core/shared_work.h"
#include "graphics/device/device.h"
#include "graphics/device/device_errors.h"
#include "graphics/device/device_state.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/images/image_blocks.h"
#include "graphics/upcalls.h"
#include "script/errors.h"

int MaxTextureSize = 2048;

namespace {

TextureD3D* firstRecord = nullptr;
std::array<TextureD3D*, GPU_TEXTURE_STAGES> boundTextures{};
std::bitset<GPU_TEXTURE_STAGES> staleStages; // what the device was given for these is gone

constexpr int LARGEST_SIDE = 16384;
constexpr int ANY_MIPS = -1; // the caller does not care for mip levels

// The size of the padded picture: a power of two, as far as the device has textures of that size.
int PaddedSide(int side) {
    int power = int(std::bit_ceil(unsigned(side)));
    return power > MaxTextureSize ? MaxTextureSize : power;
}

} // namespace

// --- records ----------------------------------------------------------------------------------------------

TextureD3D::TextureD3D(int width, int height, int mipRequest)
    : width(width), height(height), mipRequest(mipRequest), next(firstRecord) {
    if (next) next->previous = this;
    firstRecord = this;
}

TextureD3D* TextureD3D_First() { return firstRecord; }

TextureD3D* TextureD3D_Create(int width, int height, int mipRequest, uint32_t flags, int format) {
    bool target = flags & CREATE_TARGET;
    if (width < 1 || height < 1) width = height = 0;
    if (width && !target) {
        width = PaddedSide(width);
        height = PaddedSide(height);
    }
    auto record = new TextureD3D(width, height, target ? 0 : mipRequest);
    record->format = format;
    if (target && flags & CREATE_DEPTH) record->flags |= TEXTURE_HAS_DEPTH;
    if (flags & CREATE_MIPS) record->flags |= TEXTURE_HAS_MIPS;
    if (flags & CREATE_SURVIVES_FLUSH) record->flags |= TEXTURE_SURVIVES_FLUSH;
    if (width && !target) record->pixels = std::make_unique<uint8_t[]>(size_t(width) * size_t(height) * 4);
    return record;
}

TextureD3D* TextureD3D_CreateFromRaw(const void* pixels, int width, int height) {
    TextureD3D* record = TextureD3D_Create(width, height, 0, 0, TEXTURE_RGBA8);
    TextureD3D_Upload(record, width, height, pixels);
    return record;
}

bool TextureD3D_Upload(TextureD3D* record, int width, int height, const void* pixels) {
    if (!record->width || !record->height || width < 1 || height < 1 || !record->pixels) return true;
    if (record->format != TEXTURE_RGB565) {
        size_t rows = size_t(std::min(height, record->height)),
               columns = size_t(std::min(width, record->width));
        size_t pitch = size_t(record->width);
        auto to = reinterpret_cast<uint32_t*>(record->pixels.get());
        // The edge is repeated once beyond the picture, so that a smooth filter finds its own colour there.
        bool spareColumn = width < record->width, spareRow = height < record->height;
        for (size_t y = 0; y < rows; ++y) {
            std::memcpy(to + y * pitch, static_cast<const uint32_t*>(pixels) + y * size_t(width),
                        columns * 4);
            if (spareColumn) to[y * pitch + columns] = to[y * pitch + columns - 1];
        }
        if (spareRow) std::copy_n(to + (rows - 1) * pitch, columns + spareColumn, to + rows * pitch);
    }
    TextureD3D_UpdateRegion(record, 0, 0, record->width, record->height);
    return true;
}

bool TextureD3D_UpdateRegion(TextureD3D* record, int x, int y, int width, int height) {
    if (!record || !record->pixels) return false;
    if (!record->gpu) return true;
    int left = std::clamp(x, 0, record->width), right = std::clamp(x + width, left, record->width);
    int top = std::clamp(y, 0, record->height), bottom = std::clamp(y + height, top, record->height);
    if (right == left || bottom == top) return true;
    int pixel = Gpu_BytesPerPixel(record->gpu->description.format);
    const uint8_t* first =
        &record->pixels[(size_t(top) * size_t(record->width) + size_t(left)) * size_t(pixel)];
    GR_Device()->WriteTexture(record->gpu->texture, 0, {left, top, right - left, bottom - top}, first,
                              record->width * pixel);
    record->gpu->mipsAreStale = record->gpu->hasMips;
    return true;
}

// --- making the device's objects --------------------------------------------------------------------------

namespace {

int CountLevels(const TextureD3D& record, int width, int height, int mipMode) {
    bool wanted = mipMode == 1 || (mipMode == 2 && record.flags & TEXTURE_HAS_MIPS);
    if (!wanted) return 1;
    int levels = std::bit_width(unsigned(std::max(width, height)));
    return record.mipRequest > 0 ? std::min(levels, record.mipRequest + 1) : levels;
}

uint32_t Mean(std::initializer_list<uint32_t> pixels) {
    uint32_t mean = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        uint32_t sum = 0;
        for (uint32_t pixel : pixels)
            sum += pixel >> shift & 255;
        mean |= sum / uint32_t(pixels.size()) << shift;
    }
    return mean;
}

// Every level is half the size of the one before; odd last rows and columns are left out.
void WriteMipLevels(const TextureGPUData& gpu, const void* pixels) {
    size_t width = size_t(gpu.description.width), height = size_t(gpu.description.height);
    std::vector<uint32_t> previous(static_cast<const uint32_t*>(pixels),
                                   static_cast<const uint32_t*>(pixels) + width * height);
    for (int level = 1; level < gpu.description.levels; ++level) {
        size_t newWidth = std::max<size_t>(width / 2, 1), newHeight = std::max<size_t>(height / 2, 1);
        std::vector<uint32_t> next(newWidth * newHeight);
        if (width == 1 || height == 1) {
            for (size_t i = 0; i < next.size(); ++i)
                next[i] = Mean({previous[2 * i], previous[2 * i + 1]});
        } else {
            for (size_t y = 0; y < newHeight; ++y)
                for (size_t x = 0; x < newWidth; ++x) {
                    const uint32_t* block = &previous[2 * y * width + 2 * x];
                    next[y * newWidth + x] = Mean({block[0], block[1], block[width], block[width + 1]});
                }
        }
        GR_Device()->WriteTexture(gpu.texture, level, {0, 0, int(newWidth), int(newHeight)}, next.data(),
                                  int(newWidth) * 4);
        previous = std::move(next);
        width = newWidth;
        height = newHeight;
    }
}

GpuTexture MakeTexture(const GpuTextureDescription& description) {
    GpuTexture texture = GR_Device()->CreateTexture(description);
    GR_CHECK(GR_Device()->LastResult(), "GR_D3D_Device->CreateTexture2D");
    return texture;
}

bool RefuseOversize(const TextureD3D& record, int width, int height) {
    if (std::max(width, height) <= LARGEST_SIDE) return false;
    char text[256];
    std::snprintf(
        text, sizeof text,
        "Attempting to create a texture of size %d x %d in SetupD3DTexture, this is bigger than the maximum "
        "allowable dimension (%d)\n",
        record.width, record.height, LARGEST_SIDE);
    Runner_ShowMessage(text);
    return true;
}

void MakeTargetBuffers(const TextureD3D& record, TextureGPUData& gpu) {
    GpuTextureDescription description = gpu.description;
    int samples = GameDisplay.antialiasLevel;
    if (samples > 1 && GR_Device()->SupportsSamples(description.format, samples)) {
        description.samples = samples;
        gpu.multisampled = MakeTexture(description);
    }
    if (record.flags & TEXTURE_HAS_DEPTH) {
        description.format = GpuFormat::depth24Stencil8;
        gpu.depth = MakeTexture(description);
    }
}

bool MayBeMade(const TextureD3D& record) {
    return !record.failed && GR_HasDevice() && record.width && record.height;
}

// Any thread.
ImageBlockPixels Unpack(const TextureD3D& record) {
    return ImageBlock_Decode(record.block, record.blockSize, !(record.flags & TEXTURE_KEEPS_SIZE));
}

// A record that cannot get its objects is marked, so that the failure is told once and not in every frame.
// `unpacked` is its block, if somebody has done that.
void SetupD3DTexture(TextureD3D* record, int mipMode, ImageBlockPixels* unpacked) {
    if (!MayBeMade(*record)) return;
    record->failed = true;
    ImageBlockPixels decoded;
    const void* pixels = record->pixels.get();
    int width = record->width, height = record->height;
    bool target = !record->block && !pixels;
    if (record->block) {
        decoded = unpacked ? std::move(*unpacked) : Unpack(*record);
        if (!decoded.pixels) return;
        pixels = decoded.pixels;
        width = decoded.width;
        height = decoded.height;
    }
    if (RefuseOversize(*record, width, height)) return;

    auto gpu = std::make_unique<TextureGPUData>();
    GpuFormat format = record->format == TEXTURE_RGB565 ? GpuFormat::rgb565 : GpuFormat::rgba8;
    gpu->mayHaveMips = !target && format == GpuFormat::rgba8 && std::max(width, height) > 1;
    int levels = gpu->mayHaveMips ? CountLevels(*record, width, height, mipMode) : 1;
    gpu->description = {
        .width = width, .height = height, .levels = levels, .format = format, .target = target};
    gpu->texture = MakeTexture(gpu->description);
    if (gpu->texture == GpuTexture::none) return;
    if (pixels) {
        GR_Device()->WriteTexture(gpu->texture, 0, {0, 0, width, height}, pixels,
                                  width * Gpu_BytesPerPixel(format));
        if (levels > 1) WriteMipLevels(*gpu, pixels);
        gpu->hasMips = levels > 1;
    }
    if (target) MakeTargetBuffers(*record, *gpu);
    record->gpu = std::move(gpu);
    record->failed = false;
    if (!(record->flags & TEXTURE_ON_GPU)) {
        record->flags |= TEXTURE_ON_GPU;
        Texture_ReportGpuData(record, true);
    }
}

bool SuitsMipMode(const TextureD3D& record, int mode) {
    const TextureGPUData& gpu = *record.gpu;
    switch (mode) {
    case 0:
        return !gpu.hasMips;
    case 1:
        return gpu.hasMips || !gpu.mayHaveMips;
    case 2:
        return !gpu.mayHaveMips || gpu.hasMips == ((record.flags & TEXTURE_HAS_MIPS) != 0);
    default:
        return true;
    }
}

bool NeedsUnpacking(const TextureD3D& record, int mipMode) {
    return record.block && MayBeMade(record) && !(record.gpu && SuitsMipMode(record, mipMode));
}

bool IsDrawnInto(const TextureD3D* record);

void EnsureGPU(TextureD3D* record, bool resolve, int mipMode, ImageBlockPixels* unpacked) {
    if (record->gpu && !SuitsMipMode(*record, mipMode)) TextureD3D_ReleaseGPU(record);
    if (!record->gpu) SetupD3DTexture(record, mipMode, unpacked);
    if (record->gpu && std::exchange(record->gpu->mipsAreStale, false))
        WriteMipLevels(*record->gpu, record->pixels.get());
    if (!resolve || !record->gpu || !record->gpu->needsResolve) return;
    GR_Device()->ResolveTexture(record->gpu->texture, record->gpu->multisampled);
    record->gpu->needsResolve = IsDrawnInto(record); // what is drawn from now on is not in yet
}

} // namespace

void TextureD3D_EnsureGPU(TextureD3D* record, bool resolve, int mipMode) {
    EnsureGPU(record, resolve, mipMode, nullptr);
}

void TextureD3D_Prefetch(TextureD3D* record) {
    TextureD3D_EnsureGPU(record, true, RenderStates.GetSamplerState(0, SS_MIP_ENABLE));
}

namespace {

struct Page {
    TextureD3D* record;
    bool isPacked;
    ImageBlockPixels pixels{};
};

// Each takes the memory of its pixels until it is on the device.
size_t PagesAtOnce(std::span<const Page> pages) {
    constexpr size_t LITTLE = 1 << 20, MOST_BYTES = 128 << 20, MOST = 4;
    size_t count = 0, all = 0, largest = 1;
    for (const Page& page : pages) {
        if (!page.isPacked) continue;
        const size_t bytes = size_t(page.record->width) * size_t(page.record->height) * 4;
        ++count;
        all += bytes;
        largest = std::max(largest, bytes);
    }
    return all < LITTLE ? 1 : std::clamp<size_t>(MOST_BYTES / largest, 1, std::min(count, MOST));
}

} // namespace

void TextureD3D_PrefetchAll(std::span<TextureD3D* const> records) {
    const int mipMode = RenderStates.GetSamplerState(0, SS_MIP_ENABLE);
    std::vector<Page> pages;
    std::unordered_set<const TextureD3D*> known; // a list may name one twice
    for (TextureD3D* record : records)
        if (known.insert(record).second) pages.push_back({record, NeedsUnpacking(*record, mipMode)});
    const auto unpack = [&](size_t index) {
        if (pages[index].isPacked) pages[index].pixels = Unpack(*pages[index].record);
    };
    const auto make = [&](size_t index) {
        ImageBlockPixels pixels = std::move(pages[index].pixels);
        EnsureGPU(pages[index].record, true, mipMode, pages[index].isPacked ? &pixels : nullptr);
    };
    Work_Share({pages.size(), PagesAtOnce(pages), unpack, make});
}

void TextureD3D_ReleaseGPU(TextureD3D* record) {
    record->failed = false; // worth another try
    if (!record->gpu) return;
    if (record->flags & TEXTURE_ON_GPU) {
        record->flags &= ~uint32_t(TEXTURE_ON_GPU);
        Texture_ReportGpuData(record, false);
    }
    for (GpuTexture texture : {record->gpu->texture, record->gpu->multisampled, record->gpu->depth})
        if (texture != GpuTexture::none && GR_Device()) GR_Device()->DestroyTexture(texture);
    record->gpu.reset();
    for (size_t stage = 0; stage < GPU_TEXTURE_STAGES; ++stage)
        if (boundTextures[stage] == record) staleStages.set(stage);
}

// --- render targets ---------------------------------------------------------------------------------------

namespace {

std::array<RenderTargetSet, 9> targetStack;
size_t targetLevel = 0;
TextureD3D* fallbackTexture = nullptr; // white, on every stage that has no texture
TextureD3D* displayTarget = nullptr;

bool Contains(const RenderTargetSet& set, const TextureD3D* record) {
    return std::find(set.colour.begin(), set.colour.end(), record) != set.colour.end();
}

bool IsDrawnInto(const TextureD3D* record) { return Contains(targetStack[targetLevel], record); }

void RemoveFromTargets(const TextureD3D* record) {
    for (RenderTargetSet& set : targetStack) {
        std::replace(set.colour.begin(), set.colour.end(), const_cast<TextureD3D*>(record),
                     static_cast<TextureD3D*>(nullptr));
        if (set.depth == record) set.depth = nullptr;
    }
}

void Unbind(const TextureD3D* record) {
    for (int stage = 0; stage < GPU_TEXTURE_STAGES; ++stage)
        if (boundTextures[size_t(stage)] == record) GR_D3D_BindTexture(stage, nullptr, true);
}

} // namespace

const RenderTargetSet& GR_D3D_GetRenderTargets() { return targetStack[targetLevel]; }

bool GR_D3D_PushRenderTargets() {
    if (targetLevel + 1 >= targetStack.size()) return false;
    targetStack[targetLevel + 1] = targetStack[targetLevel];
    ++targetLevel;
    return true;
}

bool GR_D3D_PopRenderTargets() {
    VertexBuilder_Flush();
    if (targetLevel > 0) --targetLevel;
    GR_D3D_ApplyRenderTargets();
    return true;
}

bool GR_D3D_SetRenderTarget(int slot, TextureD3D* record) {
    VertexBuilder_Flush();
    if (slot < 0 || slot >= GPU_COLOUR_TARGETS) return false;
    targetStack[targetLevel].colour[size_t(slot)] = record;
    if (slot == 0) targetStack[targetLevel].depth = record;
    GR_D3D_ApplyRenderTargets();
    return true;
}

void GR_D3D_ApplyRenderTargets() {
    if (!GR_HasDevice()) return;
    const RenderTargetSet& set = targetStack[targetLevel];
    GpuTargets targets;
    for (size_t slot = 0; slot < GPU_COLOUR_TARGETS; ++slot) {
        TextureD3D* record = set.colour[slot];
        if (!record) continue;
        TextureD3D_EnsureGPU(record, false, ANY_MIPS);
        if (!record->gpu) continue;
        bool smooth = record->gpu->multisampled != GpuTexture::none;
        record->gpu->needsResolve |= smooth;
        targets.colour[slot] = smooth ? record->gpu->multisampled : record->gpu->texture;
        Unbind(record);
    }
    if (set.depth) {
        TextureD3D_EnsureGPU(set.depth, false, ANY_MIPS);
        if (set.depth->gpu) targets.depth = set.depth->gpu->depth;
    }
    GR_Device()->SetTargets(targets);
}

void GR_D3D_SetViewport(int x, int y, int width, int height) {
    GR_Device()->SetViewport({x, y, width, height});
    GR_Device()->SetScissor({x, y, width, height});
}

bool GR_D3D_CopyToTarget(TextureD3D* picture, int x, int y) {
    VertexBuilder_Flush();
    const TextureD3D* target = targetStack[targetLevel].colour[0];
    if (!GR_HasDevice() || !picture || picture == target) return false;
    HostSize size = target ? HostSize{target->width, target->height} : GameDisplay.swapChainSize;
    if (x < 0 || y < 0 || x + picture->width > size.width || y + picture->height > size.height) return false;
    if (target && (!target->gpu || target->gpu->multisampled != GpuTexture::none)) return false;
    TextureD3D_EnsureGPU(picture, true, ANY_MIPS);
    if (!picture->gpu) return false;
    GR_Device()->Blit(target ? target->gpu->texture : GpuTexture::none,
                      {x, y, picture->width, picture->height}, picture->gpu->texture,
                      {0, 0, picture->width, picture->height}, false);
    return true;
}

// --- texture stages ---------------------------------------------------------------------------------------

namespace {

// Whatever is bound already, and still is what it was, need not be bound again.
bool IsBoundAsWanted(size_t stage, TextureD3D* record) {
    if (boundTextures[stage] != record || staleStages[stage]) return false;
    return !record || (record->gpu && !record->gpu->mipsAreStale &&
                       SuitsMipMode(*record, RenderStates.GetDeviceSamplerState(int(stage), SS_MIP_ENABLE)));
}

bool RefuseCurrentTarget(const TextureD3D* record) {
    const RenderTargetSet& set = targetStack[targetLevel];
    if (!record || targetLevel == 0 || (set.depth != record && !Contains(set, record))) return false;
    OutputConsole.Output("Trying to set texture that is also bound as %s - bailing...\n",
                         set.depth == record ? "depth buffer" : "surface");
    return true;
}

void SendTexture(int stage) {
    TextureD3D* shown = boundTextures[size_t(stage)] ? boundTextures[size_t(stage)] : fallbackTexture;
    if (shown) TextureD3D_EnsureGPU(shown, false, ANY_MIPS);
    GR_Device()->SetTexture(stage, shown && shown->gpu ? shown->gpu->texture : GpuTexture::none);
    staleStages.reset(size_t(stage));
    ++GR_FrameCounters.textureSwitches;
}

} // namespace

void GR_D3D_BindTexture(int stage, TextureD3D* record, bool force) {
    if (stage < 0 || stage >= GPU_TEXTURE_STAGES) return;
    TextureD3D*& bound = boundTextures[size_t(stage)];
    if (!force && (IsBoundAsWanted(size_t(stage), record) || RefuseCurrentTarget(record))) return;
    if (!GR_HasDevice()) return;
    if (record) {
        if (!bound) StateManager_MarkDirty(uint32_t(GROUP_SAMPLER0) << stage);
        TextureD3D_EnsureGPU(record, true, RenderStates.GetDeviceSamplerState(stage, SS_MIP_ENABLE));
    }
    bound = record && record->gpu ? record : nullptr;
    SendTexture(stage);
}

// A texture that another stage has brought back stays as it is, or that stage would lose it in turn.
void GR_D3D_RestoreTextures() {
    for (int stage = 0; staleStages.any() && stage < GPU_TEXTURE_STAGES; ++stage) {
        if (!staleStages[size_t(stage)]) continue;
        if (TextureD3D* record = boundTextures[size_t(stage)]; record && !record->gpu)
            TextureD3D_EnsureGPU(record, true, RenderStates.GetDeviceSamplerState(stage, SS_MIP_ENABLE));
        SendTexture(stage);
    }
}

void GR_SetTexture(int stage, TextureD3D* record) { GR_D3D_BindTexture(stage, record, false); }

void GR_D3D_UnbindAllTextures() {
    for (int stage = 0; stage < GPU_TEXTURE_STAGES; ++stage)
        GR_D3D_BindTexture(stage, nullptr, true);
}

TextureD3D* GR_D3D_GetBoundTexture(int stage) { return boundTextures[size_t(stage)]; }

// --- giving back ------------------------------------------------------------------------------------------

void TextureD3D_Flush(TextureD3D* record) {
    VertexBuilder_ForgetTexture(record);
    RemoveFromTargets(record);
    TextureD3D_ReleaseGPU(record);
}

bool TextureD3D_Free(TextureD3D* record) {
    if (!record) return true;
    VertexBuilder_ForgetTexture(record);
    if (record != displayTarget)
        for (size_t level = 0; level <= targetLevel; ++level)
            if (Contains(targetStack[level], record)) {
                Error_Raise(
                    "Cannot free this surface - call surface_reset_target before calling surface_free\n");
                return false;
            }
    RemoveFromTargets(record);
    Unbind(record);
    TextureD3D_ReleaseGPU(record);
    (record->previous ? record->previous->next : firstRecord) = record->next;
    if (record->next) record->next->previous = record->previous;
    delete record;
    return true;
}

// --- the display's own textures ---------------------------------------------------------------------------

void GR_D3D_UpdateMaxTextureSize() {
    MaxTextureSize = std::min(GR_Device()->Capabilities().largestTexture, LARGEST_SIDE);
}

TextureD3D* GR_D3D_GetDisplayTarget() { return displayTarget; }

void GR_D3D_CreateFallbackTexture() {
    const std::vector<uint32_t> white(16 * 16, 0xFFFFFFFF);
    fallbackTexture = TextureD3D_Create(16, 16, 1, CREATE_SURVIVES_FLUSH, TEXTURE_RGBA8);
    TextureD3D_Upload(fallbackTexture, 16, 16, white.data());
    TextureD3D_EnsureGPU(fallbackTexture, false, ANY_MIPS);
    staleStages.set(); // the empty ones showed the one before
}

void GR_D3D_CreateDisplayTarget() {
    HostSize size = GameDisplay.backBufferSize;
    displayTarget = TextureD3D_Create(std::max(size.width, 1), std::max(size.height, 1), 1,
                                      CREATE_TARGET | CREATE_DEPTH | CREATE_SURVIVES_FLUSH, TEXTURE_RGBA8);
    TextureD3D_EnsureGPU(displayTarget, true, ANY_MIPS);
}

void GR_D3D_FreeDefaultTextures() {
    TextureD3D* fallback = std::exchange(fallbackTexture, nullptr);
    TextureD3D_Free(fallback);
    TextureD3D_Free(displayTarget);
    displayTarget = nullptr;
}

void GR_D3D_ResetDefaultTextures() {
    GR_D3D_FreeDefaultTextures();
    GR_D3D_CreateFallbackTexture();
    GR_D3D_CreateDisplayTarget();
}

void GR_D3D_ResetDisplayTarget() {
    TextureD3D_Free(displayTarget);
    GR_D3D_CreateDisplayTarget();
}

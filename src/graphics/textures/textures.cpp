#include "graphics/textures/textures.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "core/consoles.h"
#include "core/start_value.h"
#include "graphics/images/bitmaps.h"
#include "graphics/images/image_blocks.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_groups.h"
#include "graphics/textures/texture_objects.h"

int TextureGlobalScale = 1;
int TextureDebugMessageLevel = 0;
const StartValue TexturesAtStart(TextureGlobalScale, TextureDebugMessageLevel);

namespace {

// Entries stay where they are, so that pointers to them hold. The table is never destroyed, for static
// objects elsewhere may still free textures when the program ends.
auto& table = *new std::vector<std::unique_ptr<TextureEntry>>;
size_t searchFrom = 0; // no slot before it is free

int GR_Texture_AllocSlot() {
    while (searchFrom < table.size() && table[searchFrom]->valid)
        ++searchFrom;
    if (searchFrom == table.size()) table.push_back(std::make_unique<TextureEntry>());
    return int(searchFrom);
}

// The head of a block is read at once, its pixels when the texture is first used.
int AddBlock(TextureD3D* texture) {
    return texture ? GR_Texture_AddTexture(texture, texture->width, texture->height) : -1;
}

TextureD3D* DecodeCopy(const uint8_t* block, size_t size, const std::string& name) {
    auto copy = std::make_unique_for_overwrite<uint8_t[]>(size);
    std::copy_n(block, size, copy.get());
    TextureD3D* texture = Texture_Decode(copy.get(), size, false, name);
    if (texture) texture->ownedBlock = std::move(copy);
    return texture;
}

} // namespace

// --- new textures -----------------------------------------------------------------------------------------

int GR_Texture_AddTexture(TextureD3D* texture, int width, int height) {
    if (!texture) return -1;
    if (width != int16_t(width) || height != int16_t(height)) { // larger than any device's
        TextureD3D_Free(texture);
        return -1;
    }
    int id = GR_Texture_AllocSlot();
    texture->textureId = id;
    *table[size_t(id)] = {.texture = texture,
                          .width = int16_t(width),
                          .height = int16_t(height),
                          .texelWidth = 1 / float(std::max(texture->width, 1)),
                          .texelHeight = 1 / float(std::max(texture->height, 1)),
                          .valid = true};
    return id;
}

int GR_Texture_CreateFromTXTR(const uint8_t* block, size_t size, bool mayShrink, const std::string& name) {
    return AddBlock(Texture_Decode(block, size, mayShrink, name));
}

int GR_Texture_CreateFromEncoded(const uint8_t* block, size_t size, const std::string& name) {
    return AddBlock(DecodeCopy(block, size, name));
}

int GR_Texture_CreateFromMemory(int width, int height, const void* data, size_t size) {
    if (width < 0 || height < 0 || !data || !size) return -1;
    if (size == size_t(width) * size_t(height) * 4)
        return GR_Texture_AddTexture(TextureD3D_CreateFromRaw(data, width, height), width, height);
    return GR_Texture_AddTexture(DecodeCopy(static_cast<const uint8_t*>(data), size, "a picture in memory"),
                                 width, height);
}

int GR_Texture_CreateFromAlpha(int width, int height, const uint8_t* alpha) {
    if (width < 1 || height < 1) return -1;
    std::vector<uint32_t> pixels(size_t(width) * size_t(height));
    std::transform(alpha, alpha + pixels.size(), pixels.begin(),
                   [](uint8_t byte) { return uint32_t(byte) << 24 | 0xFFFFFF; });
    return GR_Texture_CreateFromMemory(width, height, pixels.data(), pixels.size() * 4);
}

int GR_Texture_CreateFromBitmap32(const CBitmap32* bitmap) {
    if (!bitmap) return -1;
    auto pixels = bitmap->GetData();
    return GR_Texture_CreateFromMemory(bitmap->GetWidth(), bitmap->GetHeight(), pixels.data(),
                                       pixels.size_bytes());
}

int GR_Texture_Create(int width, int height, bool target) {
    // What was drawn into a target is nowhere else.
    uint32_t flags = target ? CREATE_TARGET | CREATE_SURVIVES_FLUSH : 0;
    if (target && NewSurfacesHaveDepth) flags |= CREATE_DEPTH;
    return GR_Texture_AddTexture(TextureD3D_Create(width, height, 0, flags, TEXTURE_RGBA8), width, height);
}

// --- by id ------------------------------------------------------------------------------------------------

TextureEntry* GR_Texture_GetEntry(int id) {
    return id >= 0 && size_t(id) < table.size() && table[size_t(id)]->valid ? table[size_t(id)].get()
                                                                            : nullptr;
}

int GR_Texture_TableSize() { return static_cast<int>(table.size()); }
bool GR_Texture_Exists(int id) { return GR_Texture_GetEntry(id) != nullptr; }

TextureD3D* GR_Texture_GetTexture(int id) {
    TextureEntry* entry = GR_Texture_GetEntry(id);
    return entry ? entry->texture : nullptr;
}

void GR_Texture_Free(int id) {
    TextureEntry* entry = GR_Texture_GetEntry(id);
    if (!entry || !TextureD3D_Free(entry->texture)) return;
    entry->texture = nullptr;
    entry->valid = false;
    searchFrom = std::min(searchFrom, size_t(id));
}

float GR_Texture_GetUMax(int id) {
    const TextureEntry* entry = GR_Texture_GetEntry(id);
    return entry ? float(entry->width) * entry->texelWidth : 1;
}

float GR_Texture_GetVMax(int id) {
    const TextureEntry* entry = GR_Texture_GetEntry(id);
    return entry ? float(entry->height) * entry->texelHeight : 1;
}

int Texture_FromHandle(int64_t handle) {
    if (handle == int32_t(handle) && GR_Texture_Exists(int32_t(handle))) return int32_t(handle);
    const TPageEntry* entry = TexturePage_FindEntry(handle);
    return entry && GR_Texture_Exists(entry->texture) ? entry->texture : -1;
}

// --- all of them ------------------------------------------------------------------------------------------

void GR_Texture_FlushAll(bool force) {
    for (TextureD3D* texture = TextureD3D_First(); texture; texture = texture->next)
        if (force || !(texture->flags & TEXTURE_SURVIVES_FLUSH)) TextureD3D_Flush(texture);
}

void GR_Texture_ResetTable() {
    table.clear();
    searchFrom = 0;
}

void GR_Texture_FreeAll() {
    GR_Surface_FreeAll(); // first, for what is drawn into cannot be freed
    for (size_t id = 0; id < table.size(); ++id)
        GR_Texture_Free(int(id));
    GR_Texture_ResetTable();
}

void Texture_ReportGpuData(const TextureD3D* record, bool present) {
    if (TextureDebugMessageLevel < 1 || record->textureId == -1) return;
    const char* what = present ? "unpacked" : "flushed";
    if (const TextureGroup* group = TextureGroup_OfTexture(record->textureId))
        DebugConsole.Output("Texture %s - Group: \"%s\", Texture ID: %d, Width: %d, Height %d\n", what,
                            group->name.c_str(), record->textureId, record->width, record->height);
    else if (TextureDebugMessageLevel >= 2)
        DebugConsole.Output("Texture %s - Group: None, Texture ID: %d, Width: %d, Height %d\n", what,
                            record->textureId, record->width, record->height);
}

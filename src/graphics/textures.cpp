#include "graphics/textures.h"

#include <memory>
#include <vector>

#include "graphics/texture_objects.h"

namespace {

std::vector<std::unique_ptr<TextureEntry>>
    table; // entries stay where they are, so that pointers to them hold

int AllocSlot() {
    for (size_t id = 0; id < table.size(); id++)
        if (!table[id]->valid) return int(id);
    table.push_back(std::make_unique<TextureEntry>());
    return int(table.size()) - 1;
}

} // namespace

int GR_Texture_CreateFromMemory(int width, int height, const void* data, size_t size) {
    if (width < 1 || height < 1 || size != size_t(width) * size_t(height) * 4) return -1;
    int id = AllocSlot();
    TextureD3D* texture = TextureD3D_CreateFromRaw(data, width, height);
    texture->textureId = id;
    *table[size_t(id)] = {
        texture, int16_t(width), int16_t(height), 1 / float(texture->width), 1 / float(texture->height),
        true};
    return id;
}

TextureEntry* GR_Texture_GetEntry(int id) {
    return id >= 0 && size_t(id) < table.size() && table[size_t(id)]->valid ? table[size_t(id)].get()
                                                                            : nullptr;
}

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
}

void GR_Texture_FlushAll(bool force) {
    for (TextureD3D* texture = TextureD3D_First(); texture; texture = texture->next)
        if (force || !(texture->flags & textureSurvivesFlush)) TextureD3D_Flush(texture);
}

void GR_Texture_ResetTable() { table.clear(); }

void GR_Texture_FreeAll() {
    for (size_t id = 0; id < table.size(); id++)
        GR_Texture_Free(int(id));
    table.clear();
}

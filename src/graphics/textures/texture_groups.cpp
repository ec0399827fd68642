#include "graphics/textures/texture_groups.h"

#include <algorithm>
#include <cstring>

#include "core/consoles.h"
#include "graphics/textures/texture_pages.h"
#include "graphics/upcalls.h"

namespace {

struct EmbeddedImage {
    std::string name;
    const TPageEntry* entry;
};

std::vector<TextureGroup> groups;
std::vector<EmbeddedImage> embeddedImages;

std::vector<int> ReadNumbers(const ByteReader& file, uint32_t offset) {
    ByteReader list = file.At(offset);
    std::vector<int> numbers(size_t(list.ReadCount(sizeof(uint32_t))));
    for (int& number : numbers)
        number = list.ReadInt32();
    return numbers;
}

TextureGroup ReadGroup(const ByteReader& file, uint32_t offset) {
    ByteReader record = file.At(offset);
    TextureGroup group;
    group.name = file.TextAt(record.ReadUInt32());
    for (auto* list : {&group.pages, &group.sprites, &group.skeletonSprites, &group.fonts, &group.tilesets})
        if (const uint32_t listOffset = record.ReadUInt32()) *list = ReadNumbers(file, listOffset);
    return group;
}

} // namespace

void TextureGroup_Init() {
    groups.clear();
    embeddedImages.clear();
}

bool TextureGroup_Load(ByteReader chunk, const ByteReader& file) {
    if (uint32_t version = chunk.ReadUInt32(); version > 1) {
        DebugConsole.Output("Texture groups of version %u are not known\n", version);
        return true;
    }
    for (int count = chunk.ReadCount(sizeof(uint32_t)); count > 0; --count)
        try {
            groups.push_back(ReadGroup(file, chunk.ReadUInt32()));
        } catch (const DamagedData& damage) {
            DebugConsole.Output("A texture group is lost: %s\n", damage.what());
        }
    TextureGroup_ResolveTextures();
    return true;
}

void TextureGroup_ResolveTextures() {
    for (TextureGroup& group : groups) {
        group.textures.clear();
        for (int page : group.pages)
            if (int id = TexturePage_GetTexture(page); id >= 0) group.textures.push_back(id);
        for (int sprite : group.skeletonSprites)
            std::ranges::copy(Skeleton_GetPageTextures(sprite), std::back_inserter(group.textures));
    }
}

const TextureGroup* TextureGroup_Find(const char* name) {
    auto found = std::ranges::find(groups, name, &TextureGroup::name);
    return found == groups.end() ? nullptr : &*found;
}

const TextureGroup* TextureGroup_OfTexture(int textureId) {
    auto found = std::ranges::find_if(
        groups, [&](const TextureGroup& group) { return std::ranges::count(group.textures, textureId) > 0; });
    return found == groups.end() ? nullptr : &*found;
}

bool EmbeddedImage_Load(ByteReader chunk, const ByteReader& file) {
    if (uint32_t version = chunk.ReadUInt32(); version != 1) {
        DebugConsole.Output("Embedded images of version %u are not known\n", version);
        return true;
    }
    for (int count = chunk.ReadCount(2 * sizeof(uint32_t)); count > 0; --count) {
        const char* name = file.TextAt(chunk.ReadUInt32());
        if (const TPageEntry* entry = TexturePage_At(file, chunk.ReadUInt32()))
            embeddedImages.push_back({name, entry});
    }
    return true;
}

const TPageEntry* EmbeddedImage_Find(const char* name, bool substring) {
    for (const EmbeddedImage& image : embeddedImages)
        if (substring ? std::strstr(image.name.c_str(), name) != nullptr : image.name == name)
            return image.entry;
    return nullptr;
}

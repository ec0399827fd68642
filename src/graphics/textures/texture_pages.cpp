#include "graphics/textures/texture_pages.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/consoles.h"
#include "graphics/textures/texture_groups.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"

namespace {

// The data file's and those made while the game runs. The set is never destroyed, for static objects
// elsewhere may still give back entries when the program ends.
auto& knownEntries = *new std::unordered_set<const TPageEntry*>;

struct LoadedEntry {
    TPageEntry entry;
    int page; // by its number in the data file
};
std::deque<LoadedEntry> loadedEntries; // they stay where they are
std::unordered_map<uint32_t, TPageEntry*> entriesByOffset;
std::vector<int> pageTextures;
bool pagesLoaded = false;

void FindTexture(LoadedEntry& loaded) {
    loaded.entry.texture = TexturePage_GetTexture(loaded.page);
    if (loaded.entry.texture < 0) OutputConsole.Output("what!!!!\n"); // it names a page that is not there
}

LoadedEntry ReadEntry(ByteReader at) {
    TPageEntry entry;
    for (int16_t* field :
         {&entry.x, &entry.y, &entry.sourceWidth, &entry.sourceHeight, &entry.xOffset, &entry.yOffset,
          &entry.targetWidth, &entry.targetHeight, &entry.fullWidth, &entry.fullHeight})
        *field = at.ReadInt16();
    return {entry, at.ReadInt16()};
}

} // namespace

// --- entries ----------------------------------------------------------------------------------------------

TPageEntry* TexturePage_At(const ByteReader& file, uint32_t offset) {
    if (!offset) return nullptr;
    auto [place, isNew] = entriesByOffset.try_emplace(offset);
    if (!isNew) return place->second;
    try {
        loadedEntries.push_back(ReadEntry(file.At(offset)));
    } catch (const DamagedData& damage) {
        DebugConsole.Output("A picture's place on its texture page is lost: %s\n", damage.what());
        return nullptr;
    }
    if (pagesLoaded) FindTexture(loadedEntries.back());
    place->second = &loadedEntries.back().entry;
    knownEntries.insert(place->second);
    return place->second;
}

OwnedPageEntry TexturePage_NewEntry() {
    OwnedPageEntry entry(new TPageEntry);
    knownEntries.insert(entry.get());
    return entry;
}

void PageEntryDeleter::operator()(TPageEntry* entry) const {
    knownEntries.erase(entry);
    delete entry;
}

const TPageEntry* TexturePage_FindEntry(int64_t handle) {
    auto found = knownEntries.find(reinterpret_cast<const TPageEntry*>(handle));
    return found == knownEntries.end() ? nullptr : *found;
}

// --- loading ----------------------------------------------------------------------------------------------

void TexturePages_Init() {
    for (const LoadedEntry& loaded : loadedEntries)
        knownEntries.erase(&loaded.entry);
    loadedEntries.clear();
    entriesByOffset.clear();
    pageTextures.clear();
    pagesLoaded = false;
}

bool TexturePages_LoadEntries(ByteReader chunk, const ByteReader& file) {
    for (int count = chunk.ReadCount(sizeof(uint32_t)); count > 0; --count)
        TexturePage_At(file, chunk.ReadUInt32());
    return true;
}

namespace {

int LoadPage(const ByteReader& file, uint32_t offset) {
    ByteReader record = file.At(offset);
    bool mayShrink = record.ReadUInt32() & 1;
    uint32_t mipLevels = record.ReadUInt32(), size = record.ReadUInt32(), block = record.ReadUInt32();
    if (!block) return -1;
    ByteReader picture = file.At(block);
    if (!size) size = uint32_t(picture.Remaining()); // a picture knows its own end
    int id = GR_Texture_CreateFromTXTR(picture.ReadBytes(size), size, mayShrink,
                                       "texture page " + std::to_string(pageTextures.size()));
    if (id < 0) picture.Fail("this is no picture");
    if (mipLevels) {
        TextureD3D* texture = GR_Texture_GetTexture(id);
        texture->flags |= TEXTURE_HAS_MIPS;
        texture->mipRequest = int(std::min(mipLevels, 15u));
    }
    return id;
}

} // namespace

bool Texture_Load(ByteReader chunk, const ByteReader& file) {
    for (int count = chunk.ReadCount(sizeof(uint32_t)); count > 0; --count) {
        int id = -1;
        try {
            id = LoadPage(file, chunk.ReadUInt32());
        } catch (const DamagedData& damage) {
            DebugConsole.Output("Texture page %d is lost: %s\n", int(pageTextures.size()), damage.what());
        }
        pageTextures.push_back(id);
    }
    pagesLoaded = true;
    for (LoadedEntry& loaded : loadedEntries)
        FindTexture(loaded);
    TextureGroup_ResolveTextures();
    return true;
}

int TexturePage_GetTexture(int64_t page) {
    return page >= 0 && size_t(page) < pageTextures.size() ? pageTextures[size_t(page)] : -1;
}

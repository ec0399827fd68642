#include "sprite/tags/asset_tags.h"

#include <algorithm>

#include "core/consoles.h"

TagManager AssetTags;

namespace {

constexpr int INDEX_BITS = 24;
constexpr int32_t INDEX_MASK = (1 << INDEX_BITS) - 1;

int32_t KeyOf(Asset asset) { return asset.type << INDEX_BITS | (asset.index & INDEX_MASK); }
Asset AssetOf(int32_t key) { return {key >> INDEX_BITS, key & INDEX_MASK}; }

bool Contains(const TagManager::TagList& list, const char* tag) {
    return std::ranges::find(list, tag) != list.end();
}

} // namespace

// --- the data file -----------------------------------------------------------------------------------------

void Tags_Init() { AssetTags = {}; }

bool Tags_Load(ByteReader chunk, const ByteReader& file) {
    try {
        AssetTags.Load(chunk, file);
    } catch (const DamagedData& damage) {
        DebugConsole.Output("The tags of assets are damaged: %s\n", damage.what());
    }
    return true;
}

void TagManager::Load(ByteReader chunk, const ByteReader& file) {
    constexpr int32_t VERSION = 1;
    if (const int32_t version = chunk.ReadInt32(); version != VERSION)
        return DebugConsole.Output("unknown TAGS_VERSION:%d expected:%d\n", version, VERSION);
    const auto forEachOffset = [&](auto read) {
        for (int32_t left = chunk.ReadCount(sizeof(uint32_t)); left > 0; --left) {
            const uint32_t offset = chunk.ReadUInt32();
            try {
                read(offset);
            } catch (const DamagedData& damage) {
                DebugConsole.Output("A record of tags is lost: %s\n", damage.what());
            }
        }
    };
    forEachOffset([&](uint32_t text) { known.insert(file.TextAt(text)); });
    forEachOffset([&](uint32_t record) { LoadRecord(file.At(record), file); });
}

void TagManager::LoadRecord(ByteReader record, const ByteReader& file) {
    const Asset asset = AssetOf(record.ReadInt32());
    TagList texts(size_t(record.ReadCount(sizeof(uint32_t))));
    for (const char*& text : texts)
        text = file.TextAt(record.ReadUInt32());
    AddTags(asset, texts);
}

// --- changes -----------------------------------------------------------------------------------------------

TagManager::TagList TagManager::ResolveTags(Texts texts, bool add) {
    TagList tags;
    for (const char* text : texts) {
        const auto tag = add && *text ? known.insert(text).first : known.find(text);
        if (tag != known.end()) tags.push_back(tag->c_str());
    }
    return tags;
}

bool TagManager::AddTags(Asset asset, Texts texts) {
    if (asset.index < 0) return false;
    if (!GetTags(asset)) {
        listByAsset.Insert(KeyOf(asset), uint32_t(lists.size()));
        lists.emplace_back();
    }
    TagList& list = *GetTags(asset);
    const size_t before = list.size();
    for (const char* tag : ResolveTags(texts, true))
        if (!Contains(list, tag)) list.push_back(tag);
    return list.size() > before;
}

bool TagManager::RemoveTags(Asset asset, Texts texts) {
    TagList* list = GetTags(asset);
    if (!list) return false;
    const size_t before = list->size();
    for (const char* tag : ResolveTags(texts, false))
        if (const auto place = std::ranges::find(*list, tag); place != list->end()) {
            *place = list->back();
            list->pop_back();
        }
    return list->size() < before;
}

bool TagManager::ClearTags(Asset asset) {
    TagList* list = GetTags(asset);
    if (list) list->clear();
    return list;
}

// --- questions ---------------------------------------------------------------------------------------------

TagManager::TagList* TagManager::GetTags(Asset asset) {
    const auto* entry = asset.index < 0 ? nullptr : listByAsset.Find(KeyOf(asset));
    return entry ? &lists[entry->value] : nullptr;
}

bool TagManager::HasTags(Asset asset, Texts texts, bool all) {
    const TagList* list = GetTags(asset);
    if (!list) return false;
    const TagList tags = ResolveTags(texts, false);
    const auto has = [&](const char* tag) { return Contains(*list, tag); };
    if (!all) return std::ranges::any_of(tags, has);
    return tags.size() == texts.size() && std::ranges::all_of(tags, has); // nobody has an unknown one
}

std::vector<Asset> TagManager::GetAssets(Texts texts, int32_t type) {
    const TagList tags = ResolveTags(texts, false);
    std::vector<Asset> assets;
    for (const auto& entry : listByAsset) {
        const Asset asset = AssetOf(entry.key);
        const TagList& list = lists[entry.value];
        if ((type == ASSET_NONE || type == asset.type) &&
            std::ranges::find_first_of(list, tags) != list.end())
            assets.push_back(asset);
    }
    return assets;
}

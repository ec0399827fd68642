// Tags: short texts by which a game groups its assets. The data file brings some, and game code adds more,
// which last until the game ends. Each text is kept once, so tags are compared by their address.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "core/byte_reader.h"
#include "core/containers/robin_hood_map.h"

enum AssetType : int32_t {
    ASSET_NONE = -1,
    ASSET_OBJECT = 0,
    ASSET_SPRITE = 1,
    ASSET_SOUND = 2,
    ASSET_ROOM = 3,
    ASSET_BACKGROUND = 4, // of games without layers
    ASSET_PATH = 5,
    ASSET_SCRIPT = 6,
    ASSET_FONT = 7,
    ASSET_TIMELINE = 8,
    ASSET_TILESET = 9, // of games with layers
    ASSET_SHADER = 10,
    ASSET_SEQUENCE = 11,
    ASSET_ANIMATION_CURVE = 12,
};

struct Asset {
    int32_t type = ASSET_NONE;
    int32_t index = -1;
};

class TagManager {
  public:
    using Texts = std::span<const char* const>;
    using TagList = std::vector<const char*>;

    void Load(ByteReader chunk, const ByteReader& file);

    // These answer whether anything changed; ClearTags whether the asset ever had tags.
    bool AddTags(Asset asset, Texts texts);
    bool RemoveTags(Asset asset, Texts texts);
    bool ClearTags(Asset asset);

    // Texts that are no tag of any asset are left out of the question.
    bool HasTags(Asset asset, Texts texts, bool all);
    std::vector<Asset> GetAssets(Texts texts, int32_t type); // with any of them; ASSET_NONE for every type
    TagList* GetTags(Asset asset);                           // null when it never had any

  private:
    TagList ResolveTags(Texts texts, bool add);
    void LoadRecord(ByteReader record, const ByteReader& file);

    std::unordered_set<std::string> known;
    CRobinHoodMap<int32_t, uint32_t> listByAsset{128}; // game code sees its order
    std::vector<TagList> lists;
};
extern TagManager AssetTags;

void Tags_Init();
bool Tags_Load(ByteReader chunk, const ByteReader& file);

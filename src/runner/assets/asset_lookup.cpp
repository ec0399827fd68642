#include "runner/assets/asset_lookup.h"

#include "audio/sounds.h"
#include "core/game_format.h"
#include "graphics/shaders/shaders.h"
#include "motion/paths.h"
#include "object/objects.h"
#include "object/time/timelines.h"
#include "room/rooms.h"
#include "script/scripts.h"
#include "sequence/sequences.h"
#include "sprite/backgrounds.h"
#include "sprite/sprites.h"
#include "text/fonts.h"

namespace {

struct AssetKind {
    AssetType type;
    int32_t (*find)(const char* name);
    bool (*exists)(int32_t index);
    const char* (*getName)(int32_t index);
};

// Of several assets with one name the first in this order is found.
constexpr AssetKind KINDS[] = {
    {ASSET_OBJECT, Object_Find, Object_Exists, Object_GetName},
    {ASSET_SPRITE, Sprite_Find, Sprite_Exists, Sprite_GetName},
    {ASSET_SOUND, Audio_Find, Audio_Exists, Audio_GetName},
    {ASSET_BACKGROUND, Background_Find, Background_Exists, Background_GetName},
    {ASSET_PATH, Path_Find, Path_Exists, Path_GetName},
    {ASSET_FONT, Font_Find, Font_Exists, Font_GetName},
    {ASSET_TIMELINE, TimeLine_Find, TimeLine_Exists, TimeLine_GetName},
    {ASSET_SCRIPT, Script_FindByName, Script_Exists, Script_GetName},
    {ASSET_ROOM, Room_Find, Room_Exists, Room_Name},
    {ASSET_SHADER, Shader_Find, Shader_Exists, Shader_GetName},
    {ASSET_SEQUENCE, Sequence_Find, Sequence_Exists, Sequence_Name},
    {ASSET_ANIMATION_CURVE, AnimCurve_Find, AnimCurve_Exists, AnimCurve_Name},
};

} // namespace

Asset Asset_FindByName(const char* name) {
    for (const AssetKind& kind : KINDS)
        if (const int32_t index = kind.find(name); index >= 0)
            return {kind.type == ASSET_BACKGROUND && LayersEnabled ? ASSET_TILESET : kind.type, index};
    return {};
}

const char* Asset_GetNameByType(Asset asset) {
    const int32_t type = asset.type == ASSET_TILESET ? ASSET_BACKGROUND : asset.type; // they share a table
    for (const AssetKind& kind : KINDS)
        if (kind.type == type && kind.exists(asset.index)) return kind.getName(asset.index);
    return nullptr;
}

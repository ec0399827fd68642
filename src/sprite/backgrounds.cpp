#include "sprite/backgrounds.h"

#include "core/directions.h"
#include "core/game_format.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/textures/page_coordinates.h"
#include "script/errors.h"
#include "sprite/builtin_tables.h"
#include "sprite/resource_table.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

ResourceTable<CBackground> Backgrounds("Background");

} // namespace

// --- the table ---------------------------------------------------------------------------------------------

void Background_Init() { Backgrounds.Clear(); }
void Background_Free() { Backgrounds.Clear(); }

bool Background_Load(ByteReader chunk, const ByteReader& file) {
    Backgrounds.Load(chunk, file, &CBackground::Load);
    return true;
}

// Backgrounds lie on texture pages, whose textures are made when they are first drawn.
void Background_InitTextures() {}

CBackground* Background_Get(int32_t index) { return Backgrounds.Get(index); }
bool Background_Exists(int32_t index) { return Background_Get(index); }
const char* Background_GetName(int32_t index) { return Backgrounds.GetName(index); }
int32_t Background_Find(const char* name) { return Backgrounds.Find(name); }

// --- one background ----------------------------------------------------------------------------------------

void CBackground::Load(ByteReader record, const ByteReader& file) {
    constexpr int32_t WITH_TILES = 2;
    record.Skip(3 * sizeof(uint32_t)); // how its picture was once made into a texture
    pageEntry = TexturePage_At(file, record.ReadUInt32());
    if (pageEntry) {
        width = pageEntry->fullWidth;
        height = pageEntry->fullHeight;
    }
    if (record.ReadInt32() >= WITH_TILES && LayersEnabled) tiles.Load(record);
}

void TileGrid::Load(ByteReader record) {
    for (int32_t* field :
         {&tileWidth, &tileHeight, &tileBorderX, &tileBorderY, &tileColumns, &framesPerTile, &tileCount})
        *field = record.ReadInt32();
    record.Skip(sizeof(uint32_t));
    frameTime = record.ReadInt64();
    if (tileCount < 0 || framesPerTile < 0) record.Fail("a tileset cannot have a negative number of tiles");
    const uint64_t entries = static_cast<uint64_t>(tileCount) * static_cast<uint64_t>(framesPerTile);
    if (entries > record.Remaining() / sizeof(uint32_t))
        record.Fail("a tileset has too few tiles for its size");
    tileFrames = record.ReadBytes(entries * sizeof(uint32_t));
}

int64_t CBackground::GetTexture() const { return pageEntry ? reinterpret_cast<intptr_t>(pageEntry) : -1; }

bool CBackground::DrawGeneral(float left, float top, float partWidth, float partHeight, float x, float y,
                              float xScale, float yScale, float angle, uint32_t colour1, uint32_t colour2,
                              uint32_t colour3, uint32_t colour4, float alpha) const {
    return GR_TPE_DrawGeneral(pageEntry, left, top, partWidth, partHeight, x, y, xScale, yScale,
                              Degrees_ToRadians(angle), colour1, colour2, colour3, colour4, alpha);
}

bool CBackground::DrawPart(float left, float top, float partWidth, float partHeight, float x, float y,
                           float xScale, float yScale, uint32_t colour, float alpha) const {
    return GR_TPE_DrawPart(pageEntry, left, top, partWidth, partHeight, x, y, xScale, yScale, 0, colour,
                           alpha);
}

bool CBackground::DrawTiled(float x, float y, float xScale, float yScale, bool across, bool down,
                            uint32_t colour, float alpha) const {
    return GR_TPE_DrawTiled(pageEntry, 0, 0, x, y, xScale, yScale, across, down, colour, alpha);
}

// --- functions of game code --------------------------------------------------------------------------------

namespace {

void tileset_get_name(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::String(Background_GetName(Arg_GetInt32(args, 0)));
}

const CBackground* RequireTileset(const RValue* args) {
    const CBackground* tileset = Background_Get(Arg_GetInt32(args, 0));
    if (!tileset) Error_Raise("Trying to get texture from non-existing background.");
    return tileset;
}

void tileset_get_texture(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (const CBackground* tileset = RequireTileset(args))
        result = RValue::Ptr(reinterpret_cast<void*>(static_cast<intptr_t>(tileset->GetTexture())));
}

void tileset_get_uvs(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CBackground* tileset = RequireTileset(args);
    if (!tileset) return;
    const auto uvs = TexturePage_GetUVs(tileset->GetTexture());
    Array_CreateFromReals(result, int(uvs.size()), uvs.data());
}

constexpr BuiltinRow TABLE[] = {
    {"tileset_get_texture", tileset_get_texture, 1},
    {"tileset_get_uvs", tileset_get_uvs, 1},
    {"tileset_get_name", tileset_get_name, 1},
};

} // namespace

BuiltinTable Background_Builtins() { return TABLE; }

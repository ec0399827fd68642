// Tilemaps as game code sees them, and the numbers that their cells hold. Games ask for cells by the thousand
// in every frame, to collide with them.
#include <algorithm>
#include <cmath>
#include <optional>

#include "room/builtin_tables.h"
#include "room/layers/layer_arguments.h"
#include "room/layers/layer_links.h"
#include "sprite/backgrounds.h"

namespace {

using Tilemap = LayerTilemapElement;

// --- the number of a cell ----------------------------------------------------------------------------------

uint32_t Arg_GetTile(const RValue* args, int index) {
    return static_cast<uint32_t>(Arg_GetInt32(args, index));
}
void AnswerTile(RValue& result, uint32_t tile) { result = RValue::Real(static_cast<int32_t>(tile)); }

void tile_set_empty(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Layer_BeginCall(result, -1, argc, 1)) AnswerTile(result, Arg_GetTile(args, 0) & ~TILE_INDEX);
}
void tile_set_index(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 2)) return;
    const uint32_t others = Arg_GetTile(args, 0) & ~TILE_INDEX;
    AnswerTile(result, others | Arg_GetTile(args, 1));
}
template<uint32_t Bit> void SetTileBit(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 2)) return;
    const bool on = Arg_GetFloat(args, 1) > 0.5f;
    const uint32_t tile = Arg_GetTile(args, 0);
    AnswerTile(result, on ? tile | Bit : tile & ~Bit);
}

// These complain under a longer name than they have.
bool BeginTileQuestion(RValue& result, int argc) {
    result = RValue::Real(-1);
    if (argc != 1) Error_Raise("tilemap_%s() - wrong number of arguments", Function_CurrentName());
    return argc == 1;
}
void tile_get_empty(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (BeginTileQuestion(result, argc)) result = RValue::Real((Arg_GetTile(args, 0) & TILE_INDEX) == 0);
}
void tile_get_index(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (BeginTileQuestion(result, argc)) result = RValue::Real(Arg_GetTile(args, 0) & TILE_INDEX);
}
template<uint32_t Bit> void GetTileBit(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (BeginTileQuestion(result, argc)) result = RValue::Real((Arg_GetTile(args, 0) & Bit) != 0);
}

// --- what a function needs before it can go on -------------------------------------------------------------

constexpr const char* NO_SUCH_TILEMAP = "couldn't find specified tilemap";
constexpr const char* BEYOND_TILESET = "tile index outside tile set count";

Tilemap* FindTilemap(const RValue* args) {
    Tilemap* tilemap = Arg_GetElementOf<Tilemap>(args, 0);
    if (!tilemap) Layer_Complain(NO_SUCH_TILEMAP);
    return tilemap;
}
Tilemap* Begin(RValue& result, int argc, int wanted, RValue* args) {
    Args_SettleNumbers(argc, args);
    return Layer_BeginCall(result, -1, argc, wanted) ? FindTilemap(args) : nullptr;
}

// The runtime errors of these two have the given ending.
bool RequireCells(const Tilemap& tilemap, const char* ending = "") {
    if (!tilemap.cells.empty()) return true;
    Error_Raise("%s() - tilemap element corrupted%s", Function_CurrentName(), ending);
    return false;
}
const TileGrid* RequireTiles(const Tilemap& tilemap, const char* ending = "") {
    if (const CBackground* tileset = Background_Get(tilemap.tileset)) return &tileset->GetTiles();
    Error_Raise("%s() - could not find tileset for this map%s", Function_CurrentName(), ending);
    return nullptr;
}

bool HasTile(const TileGrid& tiles, uint32_t tile) {
    return static_cast<int32_t>(tile & TILE_INDEX) < tiles.tileCount;
}

// --- cells -------------------------------------------------------------------------------------------------

struct CellPlace {
    int32_t column, row;
};

uint32_t& CellAt(Tilemap& tilemap, CellPlace place) {
    return tilemap.cells[size_t(place.row) * size_t(tilemap.width) + size_t(place.column)];
}

// Null outside of the map.
uint32_t* Arg_GetCell(Tilemap& tilemap, const RValue* args, int first) {
    const CellPlace place{Arg_GetInt32(args, first), Arg_GetInt32(args, first + 1)};
    const bool isInside =
        place.column >= 0 && place.column < tilemap.width && place.row >= 0 && place.row < tilemap.height;
    return isInside ? &CellAt(tilemap, place) : nullptr;
}

// The cell under a point of the room. Close to the far edges, rounding can name one beyond the last.
std::optional<CellPlace> Arg_GetPixel(const Tilemap& tilemap, const TileGrid& tiles, const RValue* args,
                                      int first) {
    const float x = Arg_GetFloat(args, first) - (tilemap.x + tilemap.layer->x);
    const float y = Arg_GetFloat(args, first + 1) - (tilemap.y + tilemap.layer->y);
    const auto width = float(tiles.tileWidth), height = float(tiles.tileHeight);
    if (!(x >= 0 && x < width * float(tilemap.width) && y >= 0 && y < height * float(tilemap.height)))
        return {};
    return CellPlace{static_cast<int32_t>(x / width), static_cast<int32_t>(y / height)};
}
uint32_t& NearestCell(Tilemap& tilemap, CellPlace place) {
    return CellAt(tilemap,
                  {std::min(place.column, tilemap.width - 1), std::min(place.row, tilemap.height - 1)});
}
// For the functions that ask (tilemap, x, y). Nothing without a tilemap.
std::optional<CellPlace> FindPixel(const Tilemap* tilemap, const RValue* args) {
    const TileGrid* tiles = tilemap && RequireCells(*tilemap) ? RequireTiles(*tilemap) : nullptr;
    return tiles ? Arg_GetPixel(*tilemap, *tiles, args, 1) : std::nullopt;
}

void tilemap_get(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Tilemap* tilemap = Begin(result, argc, 3, args);
    if (!tilemap || !RequireCells(*tilemap)) return;
    if (const uint32_t* cell = Arg_GetCell(*tilemap, args, 1)) result = RValue::Real(*cell);
}
void tilemap_get_at_pixel(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Tilemap* tilemap = Begin(result, argc, 3, args);
    if (const auto place = FindPixel(tilemap, args)) result = RValue::Real(NearestCell(*tilemap, *place));
}
template<int32_t CellPlace::*Axis>
void GetCellAtPixel(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const auto place = FindPixel(Begin(result, argc, 3, args), args))
        result = RValue::Real((*place).*Axis);
}

void tilemap_set(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    result = RValue::Bool(false);
    Tilemap* tilemap = HasArguments(argc, 4, "wrong number of arguments\n") ? FindTilemap(args) : nullptr;
    if (!tilemap) return;
    if (tilemap->cells.empty()) return Layer_Complain("tilemap is 0 by 0, not setting anything");
    uint32_t* cell = Arg_GetCell(*tilemap, args, 2);
    if (!cell) return;
    const uint32_t tile = Arg_GetTile(args, 1);
    const CBackground* tileset = Background_Get(tilemap->tileset);
    if (tileset && !HasTile(tileset->GetTiles(), tile & tilemap->mask & TileGlobalMask))
        return Layer_Complain("tile index outside tile set size");
    *cell = tile;
    result = RValue::Bool(true);
}

void tilemap_set_at_pixel(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    result = RValue::Bool(false);
    Tilemap* tilemap = HasArguments(argc, 4) ? FindTilemap(args) : nullptr;
    const TileGrid* tiles = tilemap && RequireCells(*tilemap, "\n") ? RequireTiles(*tilemap, "\n") : nullptr;
    if (!tiles) return;
    const uint32_t tile = Arg_GetTile(args, 1);
    const std::optional<CellPlace> place = Arg_GetPixel(*tilemap, *tiles, args, 2);
    if (!place) return;
    if (!HasTile(*tiles, tile & tilemap->mask & TileGlobalMask)) return Layer_Complain(BEYOND_TILESET);
    NearestCell(*tilemap, *place) = tile;
    result = RValue::Bool(true);
}

void tilemap_clear(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Tilemap* tilemap = Element_BeginCall<Tilemap>(result, argc, 2, args);
    if (tilemap && RequireCells(*tilemap)) std::ranges::fill(tilemap->cells, Arg_GetTile(args, 1));
}

// --- what a tilemap is like --------------------------------------------------------------------------------

template<auto Field> constexpr BuiltinRoutine Set = ElementRoutine_Set<Tilemap, Field>;
template<auto Field> constexpr BuiltinRoutine Get = ElementRoutine_Get<Tilemap, Field, -1>;

template<auto Field> void GetOrComplain(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const Tilemap* tilemap = Begin(result, argc, 1, args)) result = RValue::Real(tilemap->*Field);
}
template<int32_t TileGrid::*Size>
void GetTileSize(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const Tilemap* tilemap = Element_BeginCall<Tilemap>(result, argc, 1, args);
    if (const TileGrid* tiles = tilemap ? RequireTiles(*tilemap) : nullptr)
        result = RValue::Real(tiles->*Size);
}

void tilemap_set_width(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Tilemap* tilemap = Element_BeginCall<Tilemap>(result, argc, 2, args))
        Layer_ResizeTilemap(*tilemap, Arg_GetInt32(args, 1), tilemap->height);
}
void tilemap_set_height(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Tilemap* tilemap = Element_BeginCall<Tilemap>(result, argc, 2, args))
        Layer_ResizeTilemap(*tilemap, tilemap->width, Arg_GetInt32(args, 1));
}

void tilemap_set_mask(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Tilemap* tilemap = Begin(result, argc, 2, args)) tilemap->mask = Arg_GetUint32(args, 1);
}
void tilemap_set_global_mask(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Layer_BeginCall(result, -1, argc, 1)) TileGlobalMask = Arg_GetUint32(args, 0);
}
void tilemap_get_global_mask(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(TileGlobalMask);
}

// --- tilemaps on layers ------------------------------------------------------------------------------------

void layer_tilemap_create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    RoomLayer* layer = Layer_BeginCall(result, -1, argc, 6) ? Arg_RequireLayer(args, "\n") : nullptr;
    if (!layer) return;
    auto tilemap = std::make_unique<Tilemap>();
    tilemap->tileset = Arg_GetInt32(args, 3);
    tilemap->x = Arg_GetFloat(args, 1);
    tilemap->y = Arg_GetFloat(args, 2);
    tilemap->width = Arg_GetInt32(args, 4);
    tilemap->height = Arg_GetInt32(args, 5);
    tilemap->cells.resize(Tilemap_CountCells(tilemap->width, tilemap->height));
    result = RValue::Real(Layer_AddToTargetRoom(*layer, std::move(tilemap)));
}

const RoomLayer* FindLayer(const RValue* args) {
    const RoomLayer* layer = Arg_GetLayer(args, 0);
    if (!layer) Layer_Complain("specified tilemap not found");
    return layer;
}
void layer_tilemap_exists(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    if (const RoomLayer* layer = Layer_BeginCall(result, 0, argc, 2) ? FindLayer(args) : nullptr)
        result = RValue::Real(Layer_HasElement(*layer, Arg_GetInt32(args, 1), ELEMENT_TILEMAP));
}
// Only a tilemap of the data file is found: it bears the name of its layer.
void layer_tilemap_get_id(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const RoomLayer* layer = Layer_BeginCall(result, -1, argc, 1) ? FindLayer(args) : nullptr)
        result = RValue::Real(Layer_FindElementID(*layer, layer->name.c_str(), ELEMENT_TILEMAP));
}

// --- drawing -----------------------------------------------------------------------------------------------

void draw_tilemap(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    const Tilemap* tilemap = Begin(result, argc, 3, args);
    if (!tilemap || !RequireCells(*tilemap)) return;
    const float x = Arg_GetFloat(args, 1), y = Arg_GetFloat(args, 2);
    Tilemap_DrawAt(*tilemap, x, y, static_cast<float>(Instance_GetDepth(self)));
}

void draw_tile(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 5)) return;
    const int32_t index = Arg_GetInt32(args, 0);
    const CBackground* tileset = Background_Get(index);
    if (!tileset) return Layer_Complain(NO_SUCH_TILEMAP);
    const uint32_t tile = Arg_GetTile(args, 1);
    if (!HasTile(tileset->GetTiles(), tile)) return Layer_Complain(BEYOND_TILESET);
    const int32_t frame = Arg_GetInt32(args, 2);
    const float x = Arg_GetFloat(args, 3), y = Arg_GetFloat(args, 4);
    Tile_Draw(index, tile, frame, x, y, static_cast<float>(Instance_GetDepth(self)));
}

// --- the table ---------------------------------------------------------------------------------------------

constexpr BuiltinRow TABLE[] = {
    {"tile_set_empty", tile_set_empty, 1},
    {"tile_set_index", tile_set_index, 2},
    {"tile_set_mirror", SetTileBit<TILE_MIRROR>, 2},
    {"tile_set_flip", SetTileBit<TILE_FLIP>, 2},
    {"tile_set_rotate", SetTileBit<TILE_ROTATE>, 2},
    {"tile_get_empty", tile_get_empty, 1},
    {"tile_get_index", tile_get_index, 1},
    {"tile_get_mirror", GetTileBit<TILE_MIRROR>, 1},
    {"tile_get_flip", GetTileBit<TILE_FLIP>, 1},
    {"tile_get_rotate", GetTileBit<TILE_ROTATE>, 1},

    {"tilemap_get", tilemap_get, 3},
    {"tilemap_get_at_pixel", tilemap_get_at_pixel, 3},
    {"tilemap_get_cell_x_at_pixel", GetCellAtPixel<&CellPlace::column>, 3},
    {"tilemap_get_cell_y_at_pixel", GetCellAtPixel<&CellPlace::row>, 3},
    {"tilemap_set", tilemap_set, 4},
    {"tilemap_set_at_pixel", tilemap_set_at_pixel, 4},
    {"tilemap_clear", tilemap_clear, 2},

    {"tilemap_tileset", Set<&Tilemap::tileset>, 2},
    {"tilemap_x", Set<&Tilemap::x>, 2},
    {"tilemap_y", Set<&Tilemap::y>, 2},
    {"tilemap_set_width", tilemap_set_width, 2},
    {"tilemap_set_height", tilemap_set_height, 2},
    {"tilemap_set_mask", tilemap_set_mask, 2},
    {"tilemap_set_global_mask", tilemap_set_global_mask, 1},
    {"tilemap_get_tileset", Get<&Tilemap::tileset>, 1},
    {"tilemap_get_x", Get<&Tilemap::x>, 1},
    {"tilemap_get_y", Get<&Tilemap::y>, 1},
    {"tilemap_get_width", Get<&Tilemap::width>, 1},
    {"tilemap_get_height", Get<&Tilemap::height>, 1},
    {"tilemap_get_tile_width", GetTileSize<&TileGrid::tileWidth>, 1},
    {"tilemap_get_tile_height", GetTileSize<&TileGrid::tileHeight>, 1},
    {"tilemap_get_frame", GetOrComplain<&Tilemap::frame>, 1},
    {"tilemap_get_mask", GetOrComplain<&Tilemap::mask>, 1},
    {"tilemap_get_global_mask", tilemap_get_global_mask, 0},

    {"layer_tilemap_create", layer_tilemap_create, 6},
    {"layer_tilemap_destroy", ElementRoutine_Destroy, 1},
    {"layer_tilemap_exists", layer_tilemap_exists, 2},
    {"layer_tilemap_get_id", layer_tilemap_get_id, 1},

    {"draw_tilemap", draw_tilemap, 3},
    {"draw_tile", draw_tile, 5},
};

} // namespace

BuiltinTable Tilemap_Builtins() { return TABLE; }

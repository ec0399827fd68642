// The elements that show a sprite, as game code sees them: backgrounds, sprites and single tiles. Numbers of
// sprites are stored unchecked, and an element that is missing or of another kind is passed over in silence.
#include <cmath>

#include "room/builtin_tables.h"
#include "room/layers/layer_arguments.h"
#include "sprite/frame_keys.h"
#include "sprite/sprites.h"
#include "value/ref_array.h"

namespace {

using Background = LayerBackgroundElement;
using Sprite = LayerSpriteElement;
using Tile = LayerTileElement;

// --- backgrounds -------------------------------------------------------------------------------------------

template<auto Field> constexpr BuiltinRoutine SetBackground = ElementRoutine_Set<Background, Field>;
template<auto Field, int Missing>
constexpr BuiltinRoutine GetBackground = ElementRoutine_Get<Background, Field, Missing>;

void layer_background_create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    RoomLayer* layer = Layer_BeginCall(result, -1, argc, 2) ? Arg_RequireLayer(args, "") : nullptr;
    if (!layer) return;
    auto background = std::make_unique<Background>();
    background->sprite_index = Arg_GetInt32(args, 1);
    background->blend = 0xFFFFFFFF;
    result = RValue::Real(Layer_AddToTargetRoom(*layer, std::move(background)));
}

// Only a background of the data file is found: it bears the name of its layer.
void layer_background_get_id(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1)) return;
    if (const RoomLayer* layer = Arg_GetLayer(args, 0))
        result = RValue::Real(Layer_FindElementID(*layer, layer->name.c_str(), ELEMENT_BACKGROUND));
}

void layer_background_index(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Background* background = Element_BeginCall<Background>(result, argc, 2, args);
    if (!background) return;
    const auto frames = static_cast<float>(Layer_SpriteFrameCount(background->sprite_index));
    background->image_index = Sprite_WrapFrame(std::trunc(Arg_GetFloat(args, 1)), frames);
}

// --- sprites -----------------------------------------------------------------------------------------------

template<auto Field> constexpr BuiltinRoutine SetSprite = ElementRoutine_Set<Sprite, Field>;
template<auto Field, int Missing>
constexpr BuiltinRoutine GetSprite = ElementRoutine_Get<Sprite, Field, Missing>;

void layer_sprite_create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    RoomLayer* layer = Layer_BeginCall(result, -1, argc, 4) ? Arg_RequireLayer(args, "\n") : nullptr;
    if (!layer) return;
    auto sprite = std::make_unique<Sprite>();
    sprite->sprite_index = Arg_GetInt32(args, 3);
    sprite->x = Arg_GetFloat(args, 1);
    sprite->y = Arg_GetFloat(args, 2);
    result = RValue::Real(Layer_AddToTargetRoom(*layer, std::move(sprite)));
}

void layer_sprite_get_id(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 2)) return;
    const char* name = Arg_GetString(args, 1);
    if (const RoomLayer* layer = Arg_GetLayer(args, 0))
        result = RValue::Real(Layer_FindElementID(*layer, name, ELEMENT_SPRITE));
}

// A sprite whose frames come from a sequence shows what its head points at, so the head must follow.
void layer_sprite_index(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    Sprite* element = Layer_BeginCall(result, 0, argc, 2) ? Arg_GetElementOf<Sprite>(args, 0) : nullptr;
    if (!element) return;
    element->image_index = Arg_GetFloat(args, 1);
    const CSprite* sprite = Sprite_Get(element->sprite_index);
    const int keyCount = sprite && sprite->sequence ? Sequence_CountFrameKeys(*sprite->sequence) : 0;
    if (keyCount <= 0 || !std::isfinite(element->image_index)) return;
    const float frame = element->image_index = Sprite_WrapFrame(element->image_index, float(keyCount));
    const SequenceFrameKey key = Sequence_GetFrameKey(*sprite->sequence, static_cast<int>(frame));
    element->sequenceHead = key.start + (frame - std::trunc(frame)) * key.length;
}

// --- single tiles ------------------------------------------------------------------------------------------

// Most of these put their name in quotes when they complain.
bool BeginTileCall(RValue& result, int argc, int wanted) {
    result = RValue::Real(-1);
    if (argc != wanted) Error_Raise("\"%s\"() - wrong number of arguments", Function_CurrentName());
    return argc == wanted;
}
Tile* TileToChange(RValue& result, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    return BeginTileCall(result, argc, 2) ? Arg_GetElementOf<Tile>(args, 0) : nullptr;
}

template<auto Field> void SetTile(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Tile* tile = TileToChange(result, argc, args)) Arg_Store(tile->*Field, args, 1);
}
template<auto Field, int Missing>
void GetTile(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    if (BeginTileCall(result, argc, 1))
        ElementRoutine_Get<Tile, Field, Missing>(result, self, other, argc, args);
}

void layer_tile_visible(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Tile* tile = TileToChange(result, argc, args)) tile->visible = Arg_GetFloat(args, 1) != 0;
}
void layer_tile_blend(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Tile* tile = TileToChange(result, argc, args))
        tile->blend = static_cast<uint32_t>(Real_ToInt64(Arg_GetFloat(args, 1)));
}

void ReadRegion(Tile& tile, const RValue* args, int first) {
    for (int32_t* number : {&tile.left, &tile.top, &tile.width, &tile.height})
        *number = Arg_GetInt32(args, first++);
}

void layer_tile_region(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Tile* tile = Element_BeginCall<Tile>(result, argc, 5, args)) ReadRegion(*tile, args, 1);
}
void layer_tile_get_region(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const Tile* tile = Element_BeginCall<Tile>(result, argc, 1, args);
    if (!tile) return;
    const double region[] = {double(tile->left), double(tile->top), double(tile->width),
                             double(tile->height)};
    Array_CreateFromReals(result, 4, region);
}

void layer_tile_create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    if (!Layer_BeginCall(result, -1, argc, 8)) return;
    RoomLayer* layer = Arg_GetLayer(args, 0);
    if (!layer) return Layer_Complain(NO_SUCH_LAYER);
    auto tile = std::make_unique<Tile>();
    tile->visible = true;
    tile->sprite_index = Arg_GetInt32(args, 3);
    tile->x = Arg_GetFloat(args, 1);
    tile->y = Arg_GetFloat(args, 2);
    ReadRegion(*tile, args, 4);
    result = RValue::Real(Layer_AddToTargetRoom(*layer, std::move(tile)));
}

// Without a layer, an element of any kind will do.
void layer_tile_exists(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    if (argc == 2) return ElementRoutine_Exists<Tile>(result, self, other, argc, args);
    if (Layer_BeginCall(result, 0, argc, 1, "takes one or two parameters"))
        result = RValue::Real(Arg_GetElement(args, 0) != nullptr);
}

// --- the table ---------------------------------------------------------------------------------------------

constexpr BuiltinRow TABLE[] = {
    {"layer_background_create", layer_background_create, 2},
    {"layer_background_destroy", ElementRoutine_Destroy, 1},
    {"layer_background_exists", ElementRoutine_Exists<Background>, 2},
    {"layer_background_get_id", layer_background_get_id, 1},
    {"layer_background_sprite", SetBackground<&Background::sprite_index>, 2},
    {"layer_background_change", SetBackground<&Background::sprite_index>, 2},
    {"layer_background_visible", SetBackground<&Background::visible>, 2},
    {"layer_background_htiled", SetBackground<&Background::htiled>, 2},
    {"layer_background_vtiled", SetBackground<&Background::vtiled>, 2},
    {"layer_background_stretch", SetBackground<&Background::stretch>, 2},
    {"layer_background_xscale", SetBackground<&Background::xscale>, 2},
    {"layer_background_yscale", SetBackground<&Background::yscale>, 2},
    {"layer_background_blend", SetBackground<&Background::blend>, 2},
    {"layer_background_alpha", SetBackground<&Background::alpha>, 2},
    {"layer_background_index", layer_background_index, 2},
    {"layer_background_speed", SetBackground<&Background::image_speed>, 2},
    {"layer_background_get_sprite", GetBackground<&Background::sprite_index, -1>, 1},
    {"layer_background_get_visible", GetBackground<&Background::visible, 1>, 1},
    {"layer_background_get_htiled", GetBackground<&Background::htiled, 0>, 1},
    {"layer_background_get_vtiled", GetBackground<&Background::vtiled, 0>, 1},
    {"layer_background_get_stretch", GetBackground<&Background::stretch, 0>, 1},
    {"layer_background_get_xscale", GetBackground<&Background::xscale, 1>, 1},
    {"layer_background_get_yscale", GetBackground<&Background::yscale, 1>, 1},
    {"layer_background_get_blend", GetBackground<&Background::blend, 0>, 1},
    {"layer_background_get_alpha", GetBackground<&Background::alpha, 0>, 1},
    {"layer_background_get_index", GetBackground<&Background::image_index, -1>, 1},
    {"layer_background_get_speed", GetBackground<&Background::image_speed, 0>, 1},

    {"layer_sprite_create", layer_sprite_create, 4},
    {"layer_sprite_destroy", ElementRoutine_Destroy, 1},
    {"layer_sprite_exists", ElementRoutine_Exists<Sprite>, 2},
    {"layer_sprite_get_id", layer_sprite_get_id, 2},
    {"layer_sprite_change", SetSprite<&Sprite::sprite_index>, 2},
    {"layer_sprite_index", layer_sprite_index, 2},
    {"layer_sprite_speed", SetSprite<&Sprite::image_speed>, 2},
    {"layer_sprite_xscale", SetSprite<&Sprite::xscale>, 2},
    {"layer_sprite_yscale", SetSprite<&Sprite::yscale>, 2},
    {"layer_sprite_angle", SetSprite<&Sprite::angle>, 2},
    {"layer_sprite_blend", SetSprite<&Sprite::blend>, 2},
    {"layer_sprite_alpha", SetSprite<&Sprite::alpha>, 2},
    {"layer_sprite_x", SetSprite<&Sprite::x>, 2},
    {"layer_sprite_y", SetSprite<&Sprite::y>, 2},
    {"layer_sprite_get_sprite", GetSprite<&Sprite::sprite_index, -1>, 1},
    {"layer_sprite_get_index", GetSprite<&Sprite::image_index, -1>, 1},
    {"layer_sprite_get_speed", GetSprite<&Sprite::image_speed, 0>, 1},
    {"layer_sprite_get_xscale", GetSprite<&Sprite::xscale, 1>, 1},
    {"layer_sprite_get_yscale", GetSprite<&Sprite::yscale, 1>, 1},
    {"layer_sprite_get_angle", GetSprite<&Sprite::angle, 0>, 1},
    {"layer_sprite_get_blend", GetSprite<&Sprite::blend, 0>, 1},
    {"layer_sprite_get_alpha", GetSprite<&Sprite::alpha, 0>, 1},
    {"layer_sprite_get_x", GetSprite<&Sprite::x, 0>, 1},
    {"layer_sprite_get_y", GetSprite<&Sprite::y, 0>, 1},

    {"layer_tile_create", layer_tile_create, 8},
    {"layer_tile_destroy", ElementRoutine_Destroy, 1},
    {"layer_tile_exists", layer_tile_exists, 2},
    {"layer_tile_region", layer_tile_region, 5},
    {"layer_tile_get_region", layer_tile_get_region, 1},
    {"layer_tile_change", SetTile<&Tile::sprite_index>, 2},
    {"layer_tile_visible", layer_tile_visible, 2},
    {"layer_tile_x", SetTile<&Tile::x>, 2},
    {"layer_tile_y", SetTile<&Tile::y>, 2},
    {"layer_tile_xscale", SetTile<&Tile::xscale>, 2},
    {"layer_tile_yscale", SetTile<&Tile::yscale>, 2},
    {"layer_tile_blend", layer_tile_blend, 2},
    {"layer_tile_alpha", SetTile<&Tile::alpha>, 2},
    {"layer_tile_get_sprite", GetTile<&Tile::sprite_index, -1>, 1},
    {"layer_tile_get_visible", GetTile<&Tile::visible, 0>, 1},
    {"layer_tile_get_x", GetTile<&Tile::x, 0>, 1},
    {"layer_tile_get_y", GetTile<&Tile::y, 0>, 1},
    {"layer_tile_get_xscale", GetTile<&Tile::xscale, 1>, 1},
    {"layer_tile_get_yscale", GetTile<&Tile::yscale, 1>, 1},
    {"layer_tile_get_blend", GetTile<&Tile::blend, 0>, 1},
    {"layer_tile_get_alpha", GetTile<&Tile::alpha, 0>, 1},
};

} // namespace

BuiltinTable LayerElement_Builtins() { return TABLE; }

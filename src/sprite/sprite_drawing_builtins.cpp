#include <algorithm>

#include "graphics/drawing/primitives.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "script/structs_as_numbers.h"
#include "sprite/builtin_tables.h"
#include "sprite/sprite_arguments.h"
#include "sprite/sprite_drawing.h"
#include "sprite/upcalls.h"
#include "sprite/vector/vector_sprites.h"
#include "value/arguments.h"

namespace {

constexpr uint32_t WHITE = 0xFFFFFF;

// Null when there is nothing to draw, mostly after a runtime error.
const CSprite* GetSprite(int32_t index) {
    const CSprite* sprite = Sprite_Get(index);
    if (!sprite && !Sprite_IsLost(index)) Error_Raise("Trying to draw non-existing sprite.");
    return sprite;
}
const CSprite* GetSprite(RValue* args) { return GetSprite(Arg_GetInt32(args, 0)); }

// The same for functions that need a picture; null as well for sprites that have none.
const CSprite* GetBitmapSprite(RValue* args, const char* function) {
    const CSprite* sprite = GetSprite(args);
    return sprite && Sprite_ExpectBitmap(*sprite, function) ? sprite : nullptr;
}

float Number(RValue* args, int index) { return Arg_GetFloat(args, index); }

// --- sprites -----------------------------------------------------------------------------------------------

void draw_sprite(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = GetSprite(args))
        SpriteDrawSimple(sprite, Arg_GetFrame(self, args, 1), Number(args, 2), Number(args, 3));
}

void draw_sprite_ext(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = GetSprite(args))
        SpriteDraw(sprite, static_cast<float>(Arg_GetFrame(self, args, 1)), Number(args, 2), Number(args, 3),
                   Number(args, 4), Number(args, 5), Number(args, 6), Arg_GetColour(args, 7),
                   Number(args, 8));
}

void draw_sprite_general(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = GetBitmapSprite(args, "draw_sprite_general"))
        sprite->DrawGeneral(Arg_GetFrame(self, args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                            Number(args, 5), Number(args, 6), Number(args, 7), Number(args, 8),
                            Number(args, 9), Number(args, 10), Arg_GetColour(args, 11),
                            Arg_GetColour(args, 12), Arg_GetColour(args, 13), Arg_GetColour(args, 14),
                            Number(args, 15));
}

void draw_sprite_part(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = GetBitmapSprite(args, "draw_sprite_part"))
        sprite->DrawPart(Arg_GetFrame(self, args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                         Number(args, 5), Number(args, 6), Number(args, 7), 1, 1, WHITE, GR_Draw_GetAlpha());
}

void draw_sprite_part_ext(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = GetBitmapSprite(args, "draw_sprite_part_ext"))
        sprite->DrawPart(Arg_GetFrame(self, args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                         Number(args, 5), Number(args, 6), Number(args, 7), Number(args, 8), Number(args, 9),
                         Arg_GetColour(args, 10), Number(args, 11));
}

// Takes the frame as it is: below 0 it counts from the last one.
void draw_sprite_pos(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = GetBitmapSprite(args, "draw_sprite_pos"))
        sprite->DrawPos(Arg_GetInt32(args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                        Number(args, 5), Number(args, 6), Number(args, 7), Number(args, 8), Number(args, 9),
                        WHITE, Number(args, 10));
}

void draw_sprite_stretched(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = GetSprite(args))
        sprite->DrawStretched(Arg_GetFrame(self, args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                              Number(args, 5), WHITE, GR_Draw_GetAlpha());
}

void draw_sprite_stretched_ext(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = GetSprite(args))
        sprite->DrawStretched(Arg_GetFrame(self, args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                              Number(args, 5), Arg_GetColour(args, 6), Number(args, 7));
}

struct RoomSize {
    int width = 0, height = 0;
};

void draw_sprite_tiled(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    RoomSize room;
    if (!Room_GetCurrentSize(room.width, room.height)) return;
    if (const CSprite* sprite = GetSprite(args))
        sprite->DrawTiled(Arg_GetFrame(self, args, 1), Number(args, 2), Number(args, 3), 1, 1, true, true, 0,
                          0, float(room.width), float(room.height), WHITE, GR_Draw_GetAlpha());
}

void draw_sprite_tiled_ext(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    RoomSize room;
    if (!Room_GetCurrentSize(room.width, room.height)) return;
    if (const CSprite* sprite = GetSprite(args))
        sprite->DrawTiled(Arg_GetFrame(self, args, 1), Number(args, 2), Number(args, 3), Number(args, 4),
                          Number(args, 5), true, true, 0, 0, float(room.width), float(room.height),
                          Arg_GetColour(args, 6), Number(args, 7));
}

void draw_self(RValue&, CInstance* self, CInstance*, int, RValue*) {
    const InstanceLook look = Instance_GetLook(self);
    const CSprite* sprite = GetSprite(look.sprite);
    if (!sprite) return;
    const DrawInstanceScope drawing(self);
    SpriteDraw(sprite, Instance_GetImageIndex(self), look.x, look.y, look.xScale, look.yScale, look.angle,
               look.blend, look.alpha);
}

// --- how vector and skeleton sprites are drawn -------------------------------------------------------------

void draw_enable_swf_aa(RValue&, CInstance*, CInstance*, int, RValue* args) {
    VectorEdges.on = Arg_GetBool(args, 0);
}

void draw_set_swf_aa_level(RValue&, CInstance*, CInstance*, int, RValue* args) {
    VectorEdges.level = std::clamp(Number(args, 0), 0.0f, 1.0f);
}

void draw_get_swf_aa_level(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(VectorEdges.level);
}

void draw_enable_skeleton_blendmodes(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    SkeletonBlendModes = Arg_GetBool(args, 0);
    result = RValue::Real(-1);
}

void draw_get_enable_skeleton_blendmodes(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(SkeletonBlendModes);
}

constexpr BuiltinRow TABLE[] = {
    {"draw_self", draw_self, 0},
    {"draw_sprite", StructsAsNumbers<draw_sprite>, 4},
    {"draw_sprite_ext", StructsAsNumbers<draw_sprite_ext>, 9},
    {"draw_sprite_pos", StructsAsNumbers<draw_sprite_pos>, 11},
    {"draw_sprite_stretched", StructsAsNumbers<draw_sprite_stretched>, 6},
    {"draw_sprite_stretched_ext", StructsAsNumbers<draw_sprite_stretched_ext>, 8},
    {"draw_sprite_part", StructsAsNumbers<draw_sprite_part>, 8},
    {"draw_sprite_part_ext", StructsAsNumbers<draw_sprite_part_ext>, 12},
    {"draw_sprite_general", StructsAsNumbers<draw_sprite_general>, 16},
    {"draw_sprite_tiled", StructsAsNumbers<draw_sprite_tiled>, 4},
    {"draw_sprite_tiled_ext", StructsAsNumbers<draw_sprite_tiled_ext>, 8},
    {"draw_enable_skeleton_blendmodes", draw_enable_skeleton_blendmodes, 1},
    {"draw_get_enable_skeleton_blendmodes", draw_get_enable_skeleton_blendmodes, 0},
    {"draw_enable_swf_aa", draw_enable_swf_aa, 1},
    {"draw_set_swf_aa_level", draw_set_swf_aa_level, 1},
    {"draw_get_swf_aa_level", draw_get_swf_aa_level, 0},
};

} // namespace

BuiltinTable SpriteDrawing_Builtins() { return TABLE; }

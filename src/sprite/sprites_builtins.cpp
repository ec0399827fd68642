#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/page_coordinates.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "script/structs_as_numbers.h"
#include "sprite/builtin_tables.h"
#include "sprite/sprite_arguments.h"
#include "sprite/sprite_info.h"
#include "sprite/upcalls.h"

namespace {

// --- what a sprite is like ---------------------------------------------------------------------------------

void sprite_exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Arg_GetSprite(args, 0) != nullptr);
}

void sprite_get_name(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::String(Sprite_GetName(Arg_GetInt32(args, 0)));
}

template<auto Field> void GetField(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CSprite* sprite = Arg_GetSprite(args, 0);
    result = RValue::Real(sprite ? sprite->*Field : -1);
}

template<float SpriteBox::*Side> void GetSide(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CSprite* sprite = Arg_GetSprite(args, 0);
    result = RValue::Real(sprite ? Real_ToInt32(sprite->bbox.*Side) : -1);
}

void sprite_get_info(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (const CSprite* sprite = Arg_GetSprite(args, 0))
        RValue_CopyConstruct(result, Sprite_Describe(*sprite));
}

// --- origin, box and masks ---------------------------------------------------------------------------------

SpriteBox ReadBox(const RValue* args, int first) {
    return {Arg_GetFloat(args, first), Arg_GetFloat(args, first + 1), Arg_GetFloat(args, first + 2),
            Arg_GetFloat(args, first + 3)};
}

template<void (*Change)(CSprite& sprite, const RValue* args)>
void ChangeShape(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CSprite* sprite = Arg_GetSprite(args, 0);
    if (!sprite) return;
    Change(*sprite, args);
    Sprite_MarkInstancesDirty(sprite->index);
}

void SetOffset(CSprite& sprite, const RValue* args) {
    sprite.xOrigin = Arg_GetInt32(args, 1);
    sprite.yOrigin = Arg_GetInt32(args, 2);
    sprite.ComputeBoundingBox();
}

void SetBoxMode(CSprite& sprite, const RValue* args) { sprite.SetBBoxMode(Arg_GetInt32(args, 1)); }
void SetBox(CSprite& sprite, const RValue* args) { sprite.SetManualBBox(ReadBox(args, 1)); }

void SetMask(CSprite& sprite, const RValue* args) {
    if (sprite.frameCount == 0) return;
    if (sprite.type != SPRITE_BITMAP)
        return Error_Raise("sprite_collision_mask: not supported for vector sprites");
    sprite.SetCollisionMask(Arg_GetInt32(args, 1) > 0, Arg_GetInt32(args, 2), ReadBox(args, 3),
                            Arg_GetInt32(args, 7), Arg_GetInt32(args, 8) & 255);
    sprite.precise = true;
}

// --- speed -------------------------------------------------------------------------------------------------

void sprite_set_speed(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CSprite* sprite = Arg_GetSpriteOrReport(args, 0);
    if (!sprite) return;
    const SequenceSpeed speed{Arg_GetFloat(args, 1), Arg_GetInt32(args, 2)};
    sprite->playbackSpeed = speed.speed;
    sprite->playbackSpeedType = static_cast<SpriteSpeedType>(speed.type);
    if (sprite->sequence) Sequence_SetSpeed(*sprite->sequence, speed);
}

template<auto Field> void GetSpeed(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    SequenceSpeed speed{-1, -1};
    if (const CSprite* sprite = Arg_GetSpriteOrReport(args, 0))
        speed = sprite->sequence ? Sequence_GetSpeed(*sprite->sequence)
                                 : SequenceSpeed{sprite->playbackSpeed, sprite->playbackSpeedType};
    result = RValue::Real(speed.*Field);
}

// --- textures ----------------------------------------------------------------------------------------------

// Null after a runtime error.
const CSprite* GetSpriteForTexture(const RValue* args) {
    const CSprite* sprite = Arg_GetSprite(args, 0);
    if (!sprite) Error_Raise("Trying to get texture from non-existing sprite.");
    return sprite;
}

void sprite_get_uvs(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const CSprite* sprite = GetSpriteForTexture(args);
    if (!sprite) return;
    if (sprite->type != SPRITE_BITMAP) return Error_Raise("sprite_get_uvs: not supported for vector sprites");
    const auto uvs = TexturePage_GetUVs(sprite->GetFrameTexture(Arg_GetFrame(self, args, 1)));
    Array_CreateFromReals(result, int(uvs.size()), uvs.data());
}

void sprite_get_texture(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const CSprite* sprite = GetSpriteForTexture(args);
    if (!sprite) return;
    result = RValue::Real(-1);
    if (Sprite_ExpectBitmap(*sprite, "sprite_get_texture"))
        result = RValue::Ptr(reinterpret_cast<void*>(sprite->GetFrameTexture(Arg_GetFrame(self, args, 1))));
}

// Textures are sent to the device ahead of their use, or taken from it.
struct Transfer {
    const char* function;
    std::vector<int> ids{}; // the number of an element can come from game code, which may free a texture

    // False for vector and skeleton sprites, which end a list.
    bool Add(int32_t index) {
        const CSprite* sprite = Sprite_Get(index);
        if (!sprite) {
            OutputConsole.Output("%s: Sprite id %d not found\n", function, index);
        } else if (sprite->type == SPRITE_BITMAP) {
            for (int32_t frame = 0; frame < sprite->frameCount; ++frame)
                AddTexture(Texture_FromHandle(sprite->GetFrameTexture(frame)));
        } else if (sprite->type == SPRITE_VECTOR) {
            Report("not supported for vector sprites", index);
        } else if (!sprite->skeleton) {
            Report("spine sprite does not have skeleton", index);
        } else {
            for (int page : Skeleton_GetPageTextures(index))
                if (!AddTexture(page)) Report("spine sprite atlas texture not valid", index);
        }
        return !sprite || sprite->type == SPRITE_BITMAP;
    }

    bool AddAll(const RValue& list) {
        if (RValue_GetKind(list) != VALUE_ARRAY) {
            OutputConsole.Output("%s: parameter should be array of sprite indices\n", function);
            return false;
        }
        if (!list.array || !list.array->items) {
            OutputConsole.Output("%s: array parameter invalid\n", function);
            return false;
        }
        // Or change the array.
        for (int place = 0; place < list.array->length; ++place)
            if (!Add(RValue_ToInt32(list.array->items[place]))) return false;
        return true;
    }

    bool AddTexture(int id) {
        ids.push_back(id);
        return GR_Texture_GetTexture(id);
    }
    void Report(const char* trouble, int32_t index) const {
        OutputConsole.Output("%s: %s (sprite id %d)\n", function, trouble, index);
    }

    std::vector<TextureD3D*> Textures() const {
        std::vector<TextureD3D*> textures;
        for (int id : ids)
            if (TextureD3D* texture = GR_Texture_GetTexture(id)) textures.push_back(texture);
        return textures;
    }
};

RValue Outcome(bool done) { return RValue::Real(done ? 0 : -1); }

void sprite_prefetch(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Transfer sprite{"sprite_prefetch"};
    result = Outcome(sprite.Add(Arg_GetInt32(args, 0)));
    TextureD3D_PrefetchAll(sprite.Textures());
}

void sprite_prefetch_multi(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Transfer sprites{"sprite_prefetch_multi"};
    result = Outcome(sprites.AddAll(args[0]));
    TextureD3D_PrefetchAll(sprites.Textures());
}

void sprite_flush(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    VertexBuilder_Flush();
    Transfer sprite{"sprite_flush"};
    result = Outcome(sprite.Add(Arg_GetInt32(args, 0)));
    std::ranges::for_each(sprite.Textures(), TextureD3D_Flush);
}

void sprite_flush_multi(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    VertexBuilder_Flush();
    Transfer sprites{"sprite_flush_multi"};
    result = Outcome(sprites.AddAll(args[0]));
    std::ranges::for_each(sprites.Textures(), TextureD3D_Flush);
}

constexpr BuiltinRow TABLE[] = {
    {"sprite_exists", sprite_exists, 1},
    {"sprite_get_name", sprite_get_name, 1},
    {"sprite_get_number", GetField<&CSprite::frameCount>, 1},
    {"sprite_get_width", GetField<&CSprite::width>, 1},
    {"sprite_get_height", GetField<&CSprite::height>, 1},
    {"sprite_get_xoffset", GetField<&CSprite::xOrigin>, 1},
    {"sprite_get_yoffset", GetField<&CSprite::yOrigin>, 1},
    {"sprite_get_bbox_mode", GetField<&CSprite::bboxMode>, 1},
    {"sprite_get_bbox_left", GetSide<&SpriteBox::left>, 1},
    {"sprite_get_bbox_top", GetSide<&SpriteBox::top>, 1},
    {"sprite_get_bbox_right", GetSide<&SpriteBox::right>, 1},
    {"sprite_get_bbox_bottom", GetSide<&SpriteBox::bottom>, 1},
    {"sprite_get_info", sprite_get_info, 1},
    // Frames are not cached, and their entries come from sprite_get_texture.
    {"sprite_set_cache_size", Builtin_Answer<0>, 2},
    {"sprite_set_cache_size_ext", Builtin_Answer<0>, 3},
    {"sprite_get_tpe", Builtin_Answer<0>, 2},
    {"sprite_set_offset", StructsAsNumbers<ChangeShape<SetOffset>>, 3},
    {"sprite_set_bbox_mode", StructsAsNumbers<ChangeShape<SetBoxMode>>, 2},
    {"sprite_set_bbox", StructsAsNumbers<ChangeShape<SetBox>>, 5},
    {"sprite_collision_mask", StructsAsNumbers<ChangeShape<SetMask>>, 9},
    {"sprite_set_speed", StructsAsNumbers<sprite_set_speed>, 3},
    {"sprite_get_speed", GetSpeed<&SequenceSpeed::speed>, 1},
    {"sprite_get_speed_type", GetSpeed<&SequenceSpeed::type>, 1},
    {"sprite_get_uvs", StructsAsNumbers<sprite_get_uvs>, 2},
    {"sprite_get_texture", StructsAsNumbers<sprite_get_texture>, 2},
    {"sprite_prefetch", sprite_prefetch, 1},
    {"sprite_prefetch_multi", sprite_prefetch_multi, 1},
    {"sprite_flush", sprite_flush, 1},
    {"sprite_flush_multi", sprite_flush_multi, 1},
};

} // namespace

BuiltinTable Sprite_Builtins() { return TABLE; }

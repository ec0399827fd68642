#include <algorithm>
#include <span>

#include "graphics/images/image_files.h"
#include "graphics/images/image_sizes.h"
#include "graphics/surfaces/surfaces.h"
#include "script/errors.h"
#include "script/structs_as_numbers.h"
#include "sprite/builtin_tables.h"
#include "sprite/editing/sprite_adding.h"
#include "sprite/sprite_arguments.h"
#include "sprite/upcalls.h"

namespace {

bool Flag(const RValue* args, int index) { return Arg_GetInt32(args, index) > 0; }

// From `next` on: transparent, smooth and the origin; in the long form with precise before the two, and
// preload behind them.
SpriteOptions ReadOptions(const RValue* args, int next, bool longForm, SpriteOptions options) {
    if (longForm) options.precise = Flag(args, next++);
    options.transparent = Flag(args, next++);
    options.smooth = Flag(args, next++);
    if (longForm) options.preload = Flag(args, next++);
    options.xOrigin = Arg_GetInt32(args, next++);
    options.yOrigin = Arg_GetInt32(args, next);
    return options;
}

// --- from files --------------------------------------------------------------------------------------------

void sprite_add(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const SpriteOptions options = ReadOptions(args, 2, argc != 6, {.frames = Arg_GetInt32(args, 1)});
    result = RValue::Real(Sprite_Add(Arg_GetString(args, 0), options));
}

void sprite_replace(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (argc != 7 && argc != 9) return;
    const SpriteOptions options =
        ReadOptions(args, 3, argc == 9, {.frames = Arg_GetInt32(args, 2), .precise = true, .preload = true});
    result = RValue::Real(Sprite_Replace(Arg_GetInt32(args, 0), Arg_GetString(args, 1), options));
}

// --- from surfaces -----------------------------------------------------------------------------------------

// The surface, then x, y, width and height.
std::unique_ptr<IBitmap> Grab(const RValue* args, int first) {
    const int32_t width = Arg_GetInt32(args, first + 3), height = Arg_GetInt32(args, first + 4);
    if (!Sprite_CanHaveFrame(width, height)) return nullptr;
    return GR_Surface_GrabPixels(Arg_GetInt32(args, first), Arg_GetInt32(args, first + 1),
                                 Arg_GetInt32(args, first + 2), width, height);
}

void sprite_create_from_surface(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const SpriteOptions options = ReadOptions(args, 5, argc == 11, {.precise = true});
    const auto image = Grab(args, 0);
    const int32_t index = Sprite_New();
    if (image) Sprite_Get(index)->LoadStrip(image.get(), options);
    result = RValue::Real(index);
}

void sprite_add_from_surface(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CSprite* sprite = Arg_GetSprite(args, 0);
    if (!sprite) return;
    if (sprite->type != SPRITE_BITMAP)
        return Error_Raise("sprite_add_from_surface: not supported with vector sprites");
    if (!sprite->IsEditable())
        return Error_Raise(
            "sprite_add_from_surface() requires the destination sprite to have been duplicated");
    const auto image = Grab(args, 1);
    if (!image) return;
    sprite->AddFrame(image.get(), Flag(args, 6), Flag(args, 7));
    Sprite_MarkInstancesDirty(sprite->index);
}

// --- from other sprites ------------------------------------------------------------------------------------

void sprite_duplicate(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CSprite* sprite = Arg_GetSprite(args, 0);
    if (!sprite || Sprite_ExpectBitmap(*sprite, "sprite_duplicate"))
        result = RValue::Real(Sprite_Duplicate(Arg_GetInt32(args, 0)));
}

// False after a runtime error.
bool AreBothBitmaps(const CSprite* destination, const CSprite* source, const char* verb) {
    if (!destination || !source) {
        Error_Raise("Cannot %s to or from non-existing sprite", verb);
        return false;
    }
    for (SpriteType type : {SPRITE_VECTOR, SPRITE_SKELETON}) {
        if (destination->type != type && source->type != type) continue;
        Error_Raise("sprite_%s: not supported for %s sprites - %s sprite is a %s sprite", verb,
                    type == SPRITE_VECTOR ? "vector" : "skeleton based",
                    destination->type == type ? "destination" : "source",
                    type == SPRITE_VECTOR ? "vector" : "skeleton");
        return false;
    }
    return true;
}

void sprite_assign(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const CSprite *destination = Arg_GetSprite(args, 0), *source = Arg_GetSprite(args, 1);
    if (AreBothBitmaps(destination, source, "assign") && !Sprite_Assign(destination->index, source->index))
        Error_Raise("Error assigning a sprite.");
}

void sprite_merge(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CSprite *destination = Arg_GetSprite(args, 0), *source = Arg_GetSprite(args, 1);
    if (!AreBothBitmaps(destination, source, "merge")) return;
    destination->Merge(*source);
    Sprite_MarkInstancesDirty(destination->index);
}

void sprite_set_alpha_from_sprite(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CSprite *destination = Arg_GetSprite(args, 0), *source = Arg_GetSprite(args, 1);
    if (!destination || !source) return;
    if (destination->type != SPRITE_BITMAP || source->type != SPRITE_BITMAP)
        return Error_Raise("sprite_set_alpha_from_sprite: not supported with vector sprites - sprite to %s "
                           "is a vector sprite",
                           destination->type != SPRITE_BITMAP ? "change" : "derive transparency from");
    destination->SetAlphaFromSprite(*source);
}

void sprite_delete(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Sprite_Delete(Arg_GetInt32(args, 0)) ? 1 : -1);
}

// --- into files --------------------------------------------------------------------------------------------

void SaveSideBySide(const char* name, const CSprite& sprite, std::span<const CBitmap32> frames) {
    const size_t width = size_t(sprite.width), stripWidth = width * frames.size();
    if (!Image_IsSizeAllowed(int64_t(stripWidth), sprite.height))
        return OutputConsole.Output("%s is not saved: a picture cannot have such a size\n", name);
    std::vector<uint32_t> strip(stripWidth * size_t(sprite.height));
    for (size_t number = 0; number < frames.size(); ++number) {
        CBitmap32 frame = frames[number];
        frame.Resize(sprite.width, sprite.height);
        for (size_t row = 0; row < size_t(sprite.height); ++row)
            std::ranges::copy(frame.GetData().subspan(row * width, width),
                              &strip[row * stripWidth + number * width]);
    }
    write_png_file(name, strip.data(), int(stripWidth), sprite.height);
}

void sprite_save(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const std::string name = Arg_GetString(args, 2);
    const size_t frame = size_t(Arg_GetInt32(args, 1));
    const CSprite* sprite = Arg_GetSprite(args, 0);
    if (!sprite) return;
    if (sprite->type != SPRITE_BITMAP) return Error_Raise("sprite_save: not supported for vector sprites");
    if (frame >= sprite->bitmaps.size())
        return OutputConsole.Output("sprite_save() failed - no bitmap data available\n");
    SaveSideBySide(name.c_str(), *sprite, {&sprite->bitmaps[frame], 1});
}

void sprite_save_strip(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const std::string name = Arg_GetString(args, 1);
    const CSprite* sprite = Arg_GetSprite(args, 0);
    if (!sprite || name.empty() || sprite->frameCount == 0) return;
    if (sprite->type != SPRITE_BITMAP)
        return Error_Raise("sprite_save_strip: not supported for vector sprites");
    if (!sprite->IsEditable())
        return OutputConsole.Output("sprite_save_strip() failed - Missing bitmap data\n");
    SaveSideBySide(name.c_str(), *sprite, sprite->bitmaps);
}

constexpr BuiltinRow TABLE[] = {
    {"sprite_add", sprite_add, 6},
    {"sprite_replace", sprite_replace, 7},
    {"sprite_create_from_surface", sprite_create_from_surface, 9},
    {"sprite_add_from_surface", StructsAsNumbers<sprite_add_from_surface>, 8},
    {"sprite_duplicate", sprite_duplicate, 1},
    {"sprite_assign", StructsAsNumbers<sprite_assign>, 2},
    {"sprite_merge", StructsAsNumbers<sprite_merge>, 2},
    {"sprite_set_alpha_from_sprite", StructsAsNumbers<sprite_set_alpha_from_sprite>, 2},
    {"sprite_delete", sprite_delete, 1},
    {"sprite_save", sprite_save, 3},
    {"sprite_save_strip", sprite_save_strip, 2},
};

} // namespace

BuiltinTable SpriteEditing_Builtins() { return TABLE; }

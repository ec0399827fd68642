#include "core/consoles.h"
#include "script/errors.h"
#include "sprite/builtin_tables.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprite_arguments.h"
#include "sprite/upcalls.h"

namespace {

void sprite_get_nineslice(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (argc != 1)
        return Error_Raise("Invalid number of arguments to sprite_get_nineslice() - should be 1 argument");
    CSprite* sprite = Arg_GetSpriteOrReport(args, 0);
    if (!sprite) return;
    if (!sprite->nineSlice) sprite->SetNineSlice(new CNineSliceData());
    RValue_CopyConstruct(result, sprite->nineSlice->GiveToGame());
}

void sprite_set_nineslice(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (argc != 2)
        return Error_Raise(
            "Invalid number of arguments passed to sprite_set_nineslice() - should be 2 arguments");
    CSprite* sprite = Arg_GetSpriteOrReport(args, 0);
    if (!sprite) return;
    const RValue& settings = args[1];
    const uint32_t kind = RValue_GetKind(settings);
    if (kind == VALUE_OBJECT && settings.object && settings.object->objectKind == OBJECT_NINE_SLICE)
        sprite->SetNineSlice(static_cast<CNineSliceData*>(settings.object));
    else if (RValue_IsNumber(settings) && Arg_GetReal(args, 1) == -1)
        sprite->SetNineSlice(nullptr);
    else
        OutputConsole.Output(
            "Invalid second argument passed to sprite_set_nineslice() - should be a nineslice object\n");
    Sprite_MarkInstancesDirty(sprite->index); // slices scale its box in another way
}

void sprite_nineslice_create(RValue& result, CInstance*, CInstance*, int, RValue*) {
    RValue_CopyConstruct(result, (new CNineSliceData())->GiveToGame());
}

constexpr BuiltinRow TABLE[] = {
    {"sprite_get_nineslice", sprite_get_nineslice, 1},
    {"sprite_set_nineslice", sprite_set_nineslice, 2},
    {"sprite_nineslice_create", sprite_nineslice_create, 0},
};

} // namespace

BuiltinTable NineSlice_Builtins() { return TABLE; }

// How built-in functions read the sprite that an argument names.
#pragma once

#include "core/consoles.h"
#include "sprite/sprites.h"
#include "value/arguments.h"

// Both answer null when there is no such sprite; the second says so in the log.
inline CSprite* Arg_GetSprite(const RValue* args, int index) { return Sprite_Get(Arg_GetInt32(args, index)); }
inline CSprite* Arg_GetSpriteOrReport(const RValue* args, int index) {
    CSprite* sprite = Arg_GetSprite(args, index);
    if (!sprite) OutputConsole.Output("Sprite id %d not found\n", Arg_GetInt32(args, index));
    return sprite;
}

// A number below 0 stands for the frame that the caller shows itself.
int32_t Arg_GetFrame(CInstance* self, const RValue* args, int index);

// False, after a runtime error that names the function, for vector and skeleton sprites.
bool Sprite_ExpectBitmap(const CSprite& sprite, const char* function);

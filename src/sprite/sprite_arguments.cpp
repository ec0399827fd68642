#include "sprite/sprite_arguments.h"

#include <cmath>

#include "script/errors.h"
#include "sprite/upcalls.h"

int32_t Arg_GetFrame(CInstance* self, const RValue* args, int index) {
    const int32_t frame = Arg_GetInt32(args, index);
    return frame >= 0 ? frame : Real_ToInt32(std::floor(Instance_GetImageIndex(self)));
}

bool Sprite_ExpectBitmap(const CSprite& sprite, const char* function) {
    if (sprite.type == SPRITE_BITMAP) return true;
    Error_Raise("%s: not supported for %s sprites", function,
                sprite.type == SPRITE_VECTOR ? "vector" : "skeleton based");
    return false;
}

// Holds the place of sprites and backgrounds: there are none yet that could need textures.
#include "graphics/upcalls.h"

void Background_InitTextures() {}
void Sprite_InitTextures() {}

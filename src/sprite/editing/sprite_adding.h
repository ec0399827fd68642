// Sprites that game code adds, replaces and copies. New ones go to the end of the table, never into a place
// that has been emptied. A picture from the web comes later: its sprite is there at once, without frames, and
// an event tells when the answer has arrived.
#pragma once

#include <cstdint>

#include "sprite/sprites.h"

class HTTP_REQ_CONTEXT;

// These answer the new sprite's index, or -1.
int32_t Sprite_New();
int32_t Sprite_Add(const char* fileOrUrl, const SpriteOptions& options);
int32_t Sprite_Duplicate(int32_t index);

// Whether a frame can be so large. Says so when it cannot.
bool Sprite_CanHaveFrame(int32_t width, int32_t height);

// These also fill a place that is empty. What cannot be loaded leaves the sprite as it is.
bool Sprite_Replace(int32_t index, const char* fileOrUrl, const SpriteOptions& options); // false for a URL
bool Sprite_Assign(int32_t destination, int32_t source);

// --- pictures that arrive later; extensions finish their own loads in the same way ---

enum SpriteOptionBit : int32_t {
    SPRITE_PRECISE = 1,
    SPRITE_TRANSPARENT = 2,
    SPRITE_SMOOTH = 4,
    SPRITE_PRELOAD = 8,
};
struct SpriteAddRequest {
    int32_t sprite, frames, xOrigin, yOrigin, optionBits;
};

// Appends an empty sprite. The answer is the user data of a request, which ends in the two routines below.
SpriteAddRequest* Sprite_NewForExtension(int32_t xOrigin, int32_t yOrigin, int32_t frames,
                                         int32_t optionBits);
int Sprite_AddCompletion(HTTP_REQ_CONTEXT* request, void* userData, int32_t& map);
void Sprite_FreeAddRequest(HTTP_REQ_CONTEXT* request);

// What sprites expect of the floors above them.
#pragma once

#include <cstdint>

#include "core/byte_reader.h"

class CInstance;
class CSequence;

// --- object: instances

struct InstanceLook {
    int32_t sprite = -1;
    float x = 0, y = 0;
    float xScale = 1, yScale = 1;
    float angle = 0; // degrees
    uint32_t blend = 0xFFFFFF;
    float alpha = 1;
};
// These take the caller of a built-in, too: a struct looks like nothing and shows frame 0.
InstanceLook Instance_GetLook(const CInstance* instance);
float Instance_GetImageIndex(CInstance* instance);
// The instances of the room that show the sprite collide differently from now on.
void Sprite_MarkInstancesDirty(int32_t sprite);

// --- room

bool Room_GetCurrentSize(int& width, int& height); // false without a room
bool Camera_IsActiveFlat();                        // true as well when none is active

// --- sequence

struct SequenceOrigin {
    float x = 0, y = 0;
};
// The sequence in a sprite's record, which then belongs to the sprite. Null when it cannot be read.
CSequence* Sequence_LoadForSprite(ByteReader record, const ByteReader& file, SequenceOrigin& origin);
void Sequence_ReleaseFromSprite(CSequence* sequence);

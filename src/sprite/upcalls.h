// What sprites expect of the floors above them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/byte_reader.h"

class CInstance;
class CSequence;
class CSkeletonSprite;
class CSprite;
class InfoStruct;
struct SkeletonPayload;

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

// --- skeleton

// Null, with the reason in the log, when it cannot be read.
std::shared_ptr<CSkeletonSprite> Skeleton_LoadFromPayload(const SkeletonPayload& payload, const char* sprite);
std::shared_ptr<CSkeletonSprite> Skeleton_LoadFromFile(const char* fileName);
std::vector<int> Skeleton_GetPageTextures(int sprite);                     // page by page
void Skeleton_Describe(const CSkeletonSprite& skeleton, InfoStruct& info); // adds to sprite_get_info
// Where in its animation the sprite is at that frame: in that of g_pDrawInstance, or else in its first.
float Skeleton_GetFramePosition(const CSprite& sprite, float frame);
// Runs game code, which may delete the sprite.
void Skeleton_DrawSprite(const CSprite& sprite, float position, const InstanceLook& look);

// --- room

bool Room_GetCurrentSize(int& width, int& height); // false without a room

// --- sequence

struct SequenceOrigin {
    float x = 0, y = 0;
};
// The sequence in a sprite's record, which then belongs to the sprite. Null when it cannot be read.
CSequence* Sequence_LoadForSprite(ByteReader record, const ByteReader& file, SequenceOrigin& origin);
void Sequence_ReleaseFromSprite(CSequence* sequence);

struct SequenceSpeed {
    float speed = 0;
    int32_t type = 0; // a SpriteSpeedType
};
SequenceSpeed Sequence_GetSpeed(const CSequence& sequence);
void Sequence_SetSpeed(CSequence& sequence, SequenceSpeed speed);

struct SequenceMessage {
    float frame = 0;
    std::string text;
};
std::vector<SequenceMessage> Sequence_ListMessages(const CSequence& sequence); // in the order of their keys

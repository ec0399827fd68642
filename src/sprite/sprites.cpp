#include "sprite/sprites.h"

#include <cmath>

#include "core/containers/robin_hood_map.h"
#include "graphics/upcalls.h"
#include "sprite/nine_slice.h"
#include "sprite/resource_table.h"
#include "sprite/skeleton_payload.h"
#include "sprite/upcalls.h"
#include "sprite/vector_sprites.h"

namespace {

ResourceTable<CSprite> Sprites("Sprite");
CRobinHoodMap<const char*, int32_t> IndexByName;

void EmptyTable() {
    IndexByName = CRobinHoodMap<const char*, int32_t>();
    Sprites.Clear();
}

} // namespace

// --- the table ---------------------------------------------------------------------------------------------

void Sprite_Init() { EmptyTable(); }
void Sprite_FreeAll() { EmptyTable(); }

bool Sprite_Load(ByteReader chunk, const ByteReader& file) {
    EmptyTable();
    Sprites.Load(chunk, file, &CSprite::LoadFromChunk);
    for (int32_t index = 0; index < Sprites.Size(); ++index)
        if (CSprite* sprite = Sprites.Get(index)) {
            sprite->index = index;
            sprite->name = Sprites.GetName(index);
            IndexByName.Insert(sprite->name, index);
        }
    return true;
}

void Sprite_InitTextures() {
    for (int32_t index = 0; index < Sprites.Size(); ++index)
        if (CSprite* sprite = Sprites.Get(index)) {
            sprite->CreateTextures();
            sprite->CreateFrameEntries();
        }
}

CSprite* Sprite_Get(int32_t index) { return Sprites.Get(index); }
bool Sprite_Exists(int32_t index) { return Sprite_Get(index); }

int32_t Sprite_Find(const char* name) {
    const auto* entry = IndexByName.Find(name);
    return entry ? entry->value : -1;
}

const char* Sprite_GetName(int32_t index) { return Sprites.GetName(index); }
int32_t Sprite_Count() { return Sprites.Count(); }
int32_t Sprite_TableSize() { return Sprites.Size(); }

bool Sprite_Delete(int32_t index) {
    if (!Sprite_Exists(index)) return false;
    // Of two sprites with the same name the map knows the later one, which may not be this.
    const char* name = Sprite_GetName(index);
    if (Sprite_Find(name) == index) IndexByName.Remove(name);
    Sprites.Delete(index);
    return true;
}

float Sprite_WrapFrame(float position, float length) {
    return length > 0 ? std::fmod(std::fmod(position, length) + length, length) : position;
}

// --- a sprite's life ---------------------------------------------------------------------------------------

CSprite::CSprite() = default;
CSprite::~CSprite() { Free(); }

void CSprite::Free() {
    SetNineSlice(nullptr);
    if (sequence) Sequence_ReleaseFromSprite(sequence);
    sequence = nullptr;
    vector.reset();
    skeletonPayload.reset();

    FreeTextures();
    frameEntries.clear();
    ownedEntries.clear();
    bitmaps.clear();
    FreeMasks();
    packedMasks = {};
    packedMaskCount = 0;

    index = -1;
    name = "";
    type = SPRITE_BITMAP;
    frameCount = 0;
    width = height = 1;
    xOrigin = yOrigin = 0;
    bbox = {};
    bboxMode = BBOX_AUTOMATIC;
    precise = transparent = preload = true;
    smooth = false;
}

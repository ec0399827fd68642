#include "sprite/sprites.h"

#include <cmath>
#include <deque>
#include <string>

#include "core/consoles.h"
#include "core/robin_hood_map.h"
#include "graphics/upcalls.h"
#include "sprite/nine_slice.h"
#include "sprite/skeleton_payload.h"
#include "sprite/upcalls.h"
#include "sprite/vector_sprites.h"

namespace {

struct SpriteSlot {
    std::unique_ptr<CSprite> sprite; // null for an empty place
    std::string name;
};

std::deque<SpriteSlot> Slots; // names stay where they are: the map and the sprites refer to them
CRobinHoodMap<const char*, int32_t> IndexByName;

void EmptyTable() {
    IndexByName = CRobinHoodMap<const char*, int32_t>();
    Slots.clear();
}

// A damaged sprite leaves its place empty, and the game goes on without it.
void LoadSlot(int32_t index, uint32_t offset, const ByteReader& file) {
    try {
        ByteReader record = file;
        record.Seek(offset);
        const uint32_t nameOffset = record.ReadUInt32();
        std::string name = nameOffset ? file.TextAt(nameOffset) : "";
        auto sprite = std::make_unique<CSprite>();
        sprite->LoadFromChunk(record, file);

        SpriteSlot& slot = Slots[index];
        slot.name = std::move(name);
        sprite->index = index;
        sprite->name = slot.name.c_str();
        slot.sprite = std::move(sprite);
        IndexByName.Insert(slot.name.c_str(), index);
    } catch (const DamagedData& damage) {
        DebugConsole.Output("Sprite %d is damaged: %s\n", index, damage.what());
    }
}

} // namespace

// --- the table ---------------------------------------------------------------------------------------------

void Sprite_Init() { EmptyTable(); }
void Sprite_FreeAll() { EmptyTable(); }

bool Sprite_Load(ByteReader chunk, const ByteReader& file) {
    EmptyTable();
    const int32_t count = chunk.ReadCount(sizeof(uint32_t));
    Slots.resize(count);
    for (int32_t index = 0; index < count; ++index)
        if (const uint32_t offset = chunk.ReadUInt32()) LoadSlot(index, offset, file);
    return true;
}

void Sprite_InitTextures() {
    for (SpriteSlot& slot : Slots) {
        if (!slot.sprite) continue;
        slot.sprite->CreateTextures();
        slot.sprite->CreateFrameEntries();
    }
}

CSprite* Sprite_Get(int32_t index) {
    return index >= 0 && index < Sprite_TableSize() ? Slots[index].sprite.get() : nullptr;
}

bool Sprite_Exists(int32_t index) { return Sprite_Get(index); }

int32_t Sprite_Find(const char* name) {
    const auto* entry = IndexByName.Find(name);
    return entry ? entry->value : -1;
}

const char* Sprite_GetName(int32_t index) {
    return Sprite_Exists(index) ? Slots[index].name.c_str() : "<undefined>";
}

int32_t Sprite_Count() {
    int32_t count = 0;
    for (const SpriteSlot& slot : Slots)
        if (slot.sprite) ++count;
    return count;
}

int32_t Sprite_TableSize() { return static_cast<int32_t>(Slots.size()); }

bool Sprite_Delete(int32_t index) {
    if (!Sprite_Exists(index)) return false;
    SpriteSlot& slot = Slots[index];
    // Of two sprites with the same name the map knows the later one, which may not be this.
    if (Sprite_Find(slot.name.c_str()) == index) IndexByName.Remove(slot.name.c_str());
    slot = {};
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

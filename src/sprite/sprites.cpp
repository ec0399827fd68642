#include "sprite/sprites.h"

#include <cmath>
#include <set>

#include "core/consoles.h"
#include "core/containers/robin_hood_map.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/resource_table.h"
#include "sprite/upcalls.h"
#include "sprite/vector/vector_sprites.h"

namespace {

ResourceTable<CSprite> Sprites("Sprite");
CRobinHoodMap<const char*, int32_t> IndexByName;
std::set<int32_t> LostSprites;

void EmptyTable() {
    LostSprites.clear();
    IndexByName = CRobinHoodMap<const char*, int32_t>();
    Sprites.Clear();
}

void Enter(int32_t index) {
    CSprite& sprite = *Sprites.Get(index);
    sprite.index = index;
    sprite.name = Sprites.GetName(index);
    IndexByName.Insert(sprite.name, index);
}

std::string NewName(int32_t index) { return "__newsprite" + std::to_string(index); }

uint64_t LastContents = 0;

} // namespace

// --- the table ---------------------------------------------------------------------------------------------

void Sprite_Init() { EmptyTable(); }
void Sprite_FreeAll() { EmptyTable(); }

bool Sprite_Load(ByteReader chunk, const ByteReader& file) {
    EmptyTable();
    Sprites.Load(chunk, file, &CSprite::LoadFromChunk);
    for (int32_t index = 0; index < Sprites.Size(); ++index)
        if (Sprite_Exists(index)) Enter(index);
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

void Sprite_NoteLost(int32_t index) {
    if (index != -1 && LostSprites.insert(index).second)
        DebugConsole.Output("WARNING: The loaded game shows sprite %d, which does not exist\n", index);
}
bool Sprite_IsLost(int32_t index) { return !Sprite_Exists(index) && LostSprites.contains(index); }

bool Sprite_Delete(int32_t index) {
    if (!Sprite_Exists(index)) return false;
    // Of two sprites with the same name the map knows the later one, which may not be this.
    const char* name = Sprite_GetName(index);
    if (Sprite_Find(name) == index) IndexByName.Remove(name);
    Sprites.Delete(index);
    LostSprites.erase(index); // the game had it again
    return true;
}

int32_t Sprite_Append(std::unique_ptr<CSprite> sprite) {
    const int32_t index = Sprites.Add(std::move(sprite), NewName(Sprites.Size()));
    Enter(index);
    return index;
}

CSprite* Sprite_GetOrRefill(int32_t index) {
    if (index >= 0 && index < Sprites.Size() && !Sprite_Exists(index)) {
        Sprites.Refill(index, std::make_unique<CSprite>(), NewName(index));
        Enter(index);
    }
    return Sprite_Get(index);
}

float Sprite_WrapFrame(float position, float length) {
    return length > 0 ? std::fmod(std::fmod(position, length) + length, length) : position;
}

// --- a sprite's life ---------------------------------------------------------------------------------------

CSprite::CSprite() : contents(++LastContents) {}
CSprite::~CSprite() { Free(); }

void CSprite::Free() {
    Empty();
    index = -1;
    name = "";
}

void CSprite::Empty() {
    contents = ++LastContents;
    SetNineSlice(nullptr);
    if (sequence) Sequence_ReleaseFromSprite(sequence);
    sequence = nullptr;
    vector.reset();
    skeleton.reset();

    FreeTextures();
    frameEntries.clear();
    ownedEntries.clear();
    bitmaps.clear();
    FreeMasks();
    packedMasks = {};
    packedMaskCount = 0;

    type = SPRITE_BITMAP;
    frameCount = 0;
    width = height = 1;
    xOrigin = yOrigin = 0;
    bbox = {};
    bboxMode = BBOX_AUTOMATIC;
    precise = transparent = preload = true;
    smooth = rotatedMask = false;
}

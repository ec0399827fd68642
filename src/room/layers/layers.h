// Layers: a room is drawn as an ordered stack of them, and everything to be seen in it is an element of one:
// backgrounds, instances, sprites, tilemaps, tiles, particle systems, sequences. A layer's list holds the
// elements of active instances first, then everything else, the newest in front, then the elements of
// deactivated instances; updating and drawing stop at the first of those. Change layers through the routines
// here, which keep the room's tables in step.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/memory_manager.h"
#include "room/layers/linked_row.h"
#include "room/layers/tilemaps.h"
#include "room/rooms.h"
#include "script/kept_value.h"

enum LayerElementType : int32_t {
    ELEMENT_BACKGROUND = 1,
    ELEMENT_INSTANCE,
    ELEMENT_LEGACY_TILES,
    ELEMENT_SPRITE,
    ELEMENT_TILEMAP,
    ELEMENT_PARTICLE_SYSTEM,
    ELEMENT_TILE,
    ELEMENT_SEQUENCE,
};

// --- elements ---

class LayerElement : public EngineObject {
  public:
    virtual ~LayerElement() = default;

    const LayerElementType type;
    int32_t id = -1;
    bool runtimeCreated = false; // what it shows is there: the instance is bound, the sequence plays
    std::string name;            // empty for none
    RoomLayer* layer = nullptr;
    int64_t place = 0; // among those on its layer that are awake, also while it sleeps: the lower comes first
    LayerElement* next = nullptr;
    LayerElement* previous = nullptr;

  protected:
    explicit LayerElement(LayerElementType type) : type(type) {}
    // A copy keeps the id and stands nowhere yet.
    LayerElement(const LayerElement& other) : type(other.type), id(other.id), name(other.name) {}
};

template<LayerElementType Type> class LayerElementOf : public LayerElement {
  public:
    static constexpr LayerElementType TYPE = Type;

  protected:
    LayerElementOf() : LayerElement(Type) {}
};

// Null when the element is none of this kind, or null itself.
template<class Kind> Kind* Element_As(LayerElement* element) {
    return element && element->type == Kind::TYPE ? static_cast<Kind*>(element) : nullptr;
}

// How the frames of a sprite are played.
struct ElementAnimation {
    float image_index = 0;
    float image_speed = 1;
    int32_t speed_type = 0; // 0 frames a second, 1 frames a step
};

// Colours are 0xBBGGRR; what the top byte holds has no meaning.
struct LayerBackgroundElement : LayerElementOf<ELEMENT_BACKGROUND>, ElementAnimation {
    bool visible = true;
    bool foreground = false;
    int32_t sprite_index = -1; // -1: the colour alone, over everything
    bool htiled = false, vtiled = false;
    float xscale = 1, yscale = 1;
    bool stretch = false; // over the whole room
    uint32_t blend = 0xFFFFFF;
    float alpha = 1;
};

struct LayerInstanceElement : LayerElementOf<ELEMENT_INSTANCE> {
    int32_t instanceID = -1;
    CInstance* instance = nullptr; // null until it is bound
    bool isAtEnd = false;          // it has been put where the sleepers stand
};
inline CInstance* Element_GetInstance(LayerElement* element) { // null for other kinds, too
    const auto* holder = Element_As<LayerInstanceElement>(element);
    return holder ? holder->instance : nullptr;
}

struct LayerLegacyTilesElement : LayerElementOf<ELEMENT_LEGACY_TILES> {
    std::vector<RoomTile> tiles; // their backgrounds are sprites
};

struct LayerSpriteElement : LayerElementOf<ELEMENT_SPRITE>, ElementAnimation {
    int32_t sprite_index = -1;
    float sequenceHead = 0; // of a sprite that plays a sequence
    float sequenceDir = 1;
    float xscale = 1, yscale = 1;
    float angle = 0;
    uint32_t blend = 0xFFFFFFFF;
    float alpha = 1;
    float x = 0, y = 0;
};

struct LayerTilemapElement : LayerElementOf<ELEMENT_TILEMAP> {
    int32_t tileset = -1; // a background
    float x = 0, y = 0;
    int32_t width = 0, height = 0; // in cells
    float frame = 0;               // of the tiles' animation
    std::vector<uint32_t> cells;   // row by row; tilemaps.h tells what a cell is
    uint32_t mask = TILE_DEFAULT_MASK;
};

struct LayerParticleElement : LayerElementOf<ELEMENT_PARTICLE_SYSTEM> {
    int32_t systemID = -1;
};

struct LayerTileElement : LayerElementOf<ELEMENT_TILE> {
    bool visible = false;
    int32_t sprite_index = -1;
    float x = 0, y = 0;
    int32_t width = 0, height = 0; // of the part that is shown
    float xscale = 1, yscale = 1;
    uint32_t blend = 0xFFFFFFFF;
    float alpha = 1;
    int32_t left = 0, top = 0;
};

struct LayerSequenceElement : LayerElementOf<ELEMENT_SEQUENCE> {
    int32_t sequence = -1;
    int32_t instanceID = -1; // of the sequence instance that plays
    float speedScale = 1;
    int32_t speedType = 0;
    float xscale = 1, yscale = 1;
    float angle = 0;
    uint32_t blend = 0xFFFFFFFF;
    float alpha = 1;
    float x = 0, y = 0;
    float headPosition = 0;
    uint32_t changedBits = 0; // by game code since the sequence last advanced: 0x100 angle, 0x4000 place,
                              // 0x8000 scale
};

// --- effects, as the data file describes them ---

struct LayerEffectParam {
    std::string name;
    std::variant<std::vector<float>, std::vector<std::string>> values; // texts name sprites
};
struct LayerEffectInfo {
    std::string effectType;
    std::vector<LayerEffectParam> params;
    bool singleLayerOnly = true; // otherwise it changes all that lies behind the layer as well
};

// --- layers ---

// Counts the instances, so that nobody looks for them among thousands of other elements.
class LayerElements : public LinkedRow<LayerElement> {
  public:
    int32_t InstanceCount() const { return instanceCount; }
    void AddFirst(LayerElement* element) { InsertBefore(First(), element); }
    void AddLast(LayerElement* element) { InsertBefore(nullptr, element); }
    void InsertBefore(LayerElement* position, LayerElement* element) {
        LinkedRow::InsertBefore(position, element);
        instanceCount += element->type == ELEMENT_INSTANCE;
    }
    void Remove(LayerElement* element) {
        LinkedRow::Remove(element);
        instanceCount -= element->type == ELEMENT_INSTANCE;
    }

  private:
    int32_t instanceCount = 0;
};

class RoomLayer : public EngineObject {
  public:
    RoomLayer() = default;
    ~RoomLayer();
    // Runtime errors unless the value can be a script.
    void SetBeginScript(const RValue& value);
    void SetEndScript(const RValue& value);
    bool HasScript() const; // before or after it is drawn

    int32_t id = -1;
    int32_t depth = 0;
    float x = 0, y = 0; // added to the place of everything on it, except instances
    float hspeed = 0, vspeed = 0;
    bool visible = true;
    bool deleting = false; // its instances are being destroyed, whose events may destroy it again
    bool managed = false;  // made for one depth: has no name, and goes when its last element does
    std::string name;      // empty for none; stays as it is once the layer is in a room
    KeptValue beginScript{RValue::Real(-1)}, endScript{RValue::Real(-1)};
    KeptValue effect;            // undefined, or an effect struct
    bool fxEnabled = true;       // in this frame
    bool fxEnableRequest = true; // from the next one on
    std::unique_ptr<LayerEffectInfo> effectInfo;
    int32_t shader = -1;
    LayerElements elements;              // owned
    LayerElement* newestOther = nullptr; // of those elements that are no instances; null when that is unknown
    RoomLayer* next = nullptr;
    RoomLayer* previous = nullptr;
};

// No id is ever used twice. Copies keep the ids of what they are copies of.
int32_t Layer_TakeID();
int32_t Layer_LastID();
int32_t Layer_LastElementID();
// New ones get higher ids than these, which were loaded.
void Layer_SetIDFloor(int32_t layerID);
void Layer_SetElementIDFloor(int32_t elementID);

// After all layers of the same depth.
RoomLayer* Layer_Create(CRoom& room, int32_t depth, std::string_view name);
RoomLayer* Layer_CreateManaged(CRoom& room, int32_t depth);
// The instances on it are destroyed, with their events.
void Layer_Destroy(CRoom& room, int32_t layerID);
void Layer_DestroyInstances(CRoom& room, const RoomLayer& layer); // only those
void Layer_FreeAll(CRoom& room);                                  // without any event; the instances stay

// These take no room at all, too, and answer null then.
RoomLayer* Layer_FindByID(const CRoom* room, int32_t id);
RoomLayer* Layer_FindByName(const CRoom* room, const char* name); // whatever the case of its letters
LayerElement* Layer_FindElement(CRoom* room, int32_t elementID);
LayerInstanceElement* Layer_FindInstanceElement(const CRoom* room, int32_t instanceID);

// The room that game code's layer functions work on: the current one, or a template that it has chosen.
CRoom* Layer_GetTargetRoom();
extern int32_t LayerTargetRoom; // -1: the current one

// Layers move with it: all are drawn at this depth.
struct ForcedDrawDepth {
    bool on = false;
    float depth = 0;
};
extern ForcedDrawDepth LayerForcedDepth;

// --- elements on layers ---

// Answers the new element's id. With its runtime part it shows at once, as is right for the current room.
int32_t Layer_AddElement(CRoom& room, RoomLayer& layer, std::unique_ptr<LayerElement> element,
                         bool createRuntime);
// On the first layer of the depth, or with `makeLayer` on a managed one. -1 when there is none.
int32_t Layer_AddElementAtDepth(CRoom& room, int32_t depth, std::unique_ptr<LayerElement> element,
                                bool createRuntime, bool makeLayer);
// Copies and loaded elements have their id already.
void Layer_InsertElement(CRoom& room, RoomLayer& layer, std::unique_ptr<LayerElement> element, bool atEnd);
// The layer that it leaves stays, even an empty managed one. An instance keeps its depth.
void Layer_MoveElement(CRoom& room, LayerElement& element, RoomLayer& layer);
void Layer_RemoveElement(CRoom& room, LayerElement& element, bool destroyInstance);
void Layer_DestroyElement(CRoom* room, int32_t elementID, bool dropEmptyManagedLayer, bool destroyInstance);
void Layer_ResizeTilemap(LayerTilemapElement& tilemap, int32_t width, int32_t height); // at least 1 x 1

// --- through a room's life ---

void Layer_StartRoom(CRoom& room); // everything on its layers comes alive
void Layer_EndRoom(CRoom& room);
void Layer_CreateElementRuntime(CRoom& room, LayerElement& element);
void Layer_ReleaseElementRuntime(CRoom& room, LayerElement& element);

// On the layer that its variable names, or else on a managed one of its depth. Only in games with layers.
void Layer_AddInstanceByDepth(CRoom& room, CInstance& instance);
void Layer_AddInstance(CRoom& room, RoomLayer& layer, CInstance& instance); // which takes the layer's depth
void Layer_RemoveInstance(CRoom& room, CInstance& instance);
void Layer_RemoveInstanceFromLayer(CRoom& room, RoomLayer& layer, CInstance& instance);
void Layer_UpdateInstanceDepth(CRoom& room, CInstance& instance);    // after a change of its depth
void Layer_PutToSleep(const CRoom& room, const CInstance& instance); // at the end of its layer
// Those who are awake again go back to their places among the others.
void Layer_ReturnInstances(const CRoom& room, const std::vector<CInstance*>& instances);
// Whoever was put on a layer after waking, and sleeps again, goes to its end.
void Layer_SettleSleepers(CRoom& room);
inline bool Element_IsAtEnd(LayerElement* element) {
    const auto* holder = Element_As<LayerInstanceElement>(element);
    return holder && holder->isAtEnd;
}
// Whether it is a sleeper behind whom only sleepers follow. Until the stage ends, those who have fallen
// asleep in it still stand among the others, and those who have woken among the sleepers.
inline bool Layer_EndsAt(LayerElement* element) {
    const CInstance* instance = Element_IsAtEnd(element) ? Element_GetInstance(element) : nullptr;
    return instance && instance->Has(INSTANCE_DEACTIVATED);
}
// With `merge`, a managed layer that comes to one of the same depth joins it and is gone.
void Layer_SetDepth(CRoom& room, RoomLayer& layer, int32_t depth, bool merge);

// After how many frames the animation of an element begins again; 0 without a sprite.
int32_t Layer_SpriteFrameCount(int32_t spriteIndex);

// All layers of a template, for a live room or for another template.
void Layer_CopyAll(CRoom& copy, const CRoom& source, bool isTemplate);

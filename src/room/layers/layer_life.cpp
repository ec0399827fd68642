// Keeps the layers of a live room in step with the game: what is on them comes alive and ends with the room,
// instances follow their depth, everything scrolls and plays its frames.
#include <algorithm>
#include <cmath>

#include "core/consoles.h"
#include "core/game_format.h"
#include "core/time/game_speed.h"
#include "object/events.h"
#include "object/upcalls.h"
#include "room/animation/sprite_sequences.h"
#include "room/layers/layer_links.h"
#include "room/layers/layer_scripts.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "room/upcalls.h"
#include "sprite/backgrounds.h"
#include "sprite/sprites.h"
#include "value/conversions.h"

// --- what an element shows ---------------------------------------------------------------------------------

namespace {

void PutOnLayer(CInstance& instance, const RoomLayer& layer) {
    instance.Set(INSTANCE_ON_LAYER);
    instance.layer = layer.id;
}
void TakeOffLayer(CInstance& instance) {
    instance.Set(INSTANCE_ON_LAYER, false);
    instance.layer = -1;
}

void DeleteElement(CRoom& room, LayerElement* element) {
    room.elementsById.Remove(element->id);
    element->layer->elements.Remove(element);
    delete element;
}

void DeleteHolderOf(CRoom& room, const CInstance& instance) {
    const RoomLayer* layer = Layer_FindByID(&room, instance.layer);
    if (!layer) return;
    for (LayerElement* element : layer->elements)
        if (Element_GetInstance(element) == &instance) return DeleteElement(room, element);
}

void Bind(CRoom& room, LayerInstanceElement& element) {
    CInstance* instance = CInstance_FindById(element.instanceID);
    if (!instance || !room.Holds(instance)) return;
    if (instance->Has(INSTANCE_ON_LAYER)) DeleteHolderOf(room, *instance);
    room.elementsByInstance.Insert(element.instanceID, &element);
    element.instance = instance;
    PutOnLayer(*instance, *element.layer);
    element.runtimeCreated = true;
}

void Play(CRoom& room, LayerSequenceElement& element) {
    if (element.layer->deleting)
        return; // a sequence that makes another as it goes would keep the layer for ever
    const int id = SequenceInstance_CreateForElement(element);
    room.AddSequenceElementId(element.id);
    element.instanceID = id;
    element.runtimeCreated = true;
    SequenceInstance_PerformEvent(id, EVENT_CREATE, 0); // which may destroy the element
}

} // namespace

void Layer_CreateElementRuntime(CRoom& room, LayerElement& element) {
    if (element.runtimeCreated) return;
    if (auto* holder = Element_As<LayerInstanceElement>(&element)) {
        Bind(room, *holder);
    } else if (auto* sequence = Element_As<LayerSequenceElement>(&element)) {
        Play(room, *sequence);
    } else {
        element.runtimeCreated = true;
    }
}

void Layer_ReleaseElementRuntime(CRoom& room, LayerElement& element) {
    if (!element.runtimeCreated) return;
    element.runtimeCreated = false;
    if (auto* holder = Element_As<LayerInstanceElement>(&element)) {
        if (holder->instance) TakeOffLayer(*holder->instance);
        holder->instance = nullptr;
    } else if (const auto* sequence = Element_As<LayerSequenceElement>(&element)) {
        const int id = sequence->instanceID;
        room.RemoveSequenceElementId(element.id);
        try {
            SequenceInstance_PerformEvent(id, EVENT_CLEAN_UP, 0);
        } catch (...) {
            SequenceInstance_Destroy(id); // nobody would come back for its sounds and instances
            throw;
        }
        SequenceInstance_Destroy(id);
    }
}

// --- instances on layers -----------------------------------------------------------------------------------

namespace {

bool IsAsleep(const CInstance& instance) {
    return instance.Has(INSTANCE_DEACTIVATED) && instance.Has(INSTANCE_IN_DEACTIVATED_LIST);
}

void PutAtEnd(LayerInstanceElement& element) {
    element.isAtEnd = true;
    element.layer->elements.Remove(&element);
    element.layer->elements.AddLast(&element);
}

} // namespace

void Layer_AddInstanceByDepth(CRoom& room, CInstance& instance) {
    if (!LayersEnabled || instance.Has(INSTANCE_ON_LAYER)) return;
    RoomLayer* layer = Layer_FindByID(&room, instance.layer);
    if (!layer) layer = Layer_GetManaged(room, Real_ToInt32(instance.depth));
    Layer_AddInstance(room, *layer, instance);
}

void Layer_AddInstance(CRoom& room, RoomLayer& layer, CInstance& instance) {
    if (instance.Has(INSTANCE_ON_LAYER)) return;
    LayerInstanceElement* element = Layer_FindInstanceElement(&room, instance.id);
    if (element && element->instance) {
        OutputConsole.Output("Attempting to add instance %d multiple times to a layer\n", instance.id);
        return;
    }
    if (element && element->layer != &layer) {
        DeleteElement(room, element); // its place in the room's design, which it has left
        element = nullptr;
    }
    const bool isNew = !element;
    if (isNew) {
        element = new LayerInstanceElement;
        element->id = Layer_TakeElementID();
        element->instanceID = instance.id;
    }
    element->instance = &instance;
    element->runtimeCreated = true;
    PutOnLayer(instance, layer);
    instance.depth = static_cast<float>(layer.depth);
    if (isNew) {
        Layer_InsertElement(room, layer, std::unique_ptr<LayerElement>(element), false);
    } else if (IsAsleep(instance) && LayersEnabled) {
        PutAtEnd(*element);
    }
}

void Layer_RemoveInstance(CRoom& room, CInstance& instance) {
    if (!instance.Has(INSTANCE_ON_LAYER)) return;
    if (RoomLayer* layer = Layer_FindByID(&room, instance.layer))
        Layer_RemoveInstanceFromLayer(room, *layer, instance);
    else
        TakeOffLayer(instance);
}

void Layer_RemoveInstanceFromLayer(CRoom& room, RoomLayer& layer, CInstance& instance) {
    LayerInstanceElement* element = Layer_FindInstanceElement(&room, instance.id);
    if (!element || !instance.Has(INSTANCE_ON_LAYER)) return;
    if (element->layer != &layer) {
        OutputConsole.Output("Layer system integrity compromised, instance %d not on layer %d\n", instance.id,
                             layer.id);
        return;
    }
    room.elementsByInstance.Remove(instance.id);
    DeleteElement(room, element);
    TakeOffLayer(instance);
    if (layer.managed && layer.elements.IsEmpty()) Layer_Destroy(room, layer.id);
}

void Layer_PutToSleep(const CRoom& room, const CInstance& instance) {
    LayerInstanceElement* element = LayersEnabled ? Layer_FindInstanceElement(&room, instance.id) : nullptr;
    if (element && element->instance) PutAtEnd(*element);
}

void Layer_SettleSleepers(CRoom& room) {
    for (const int32_t id : std::exchange(room.wakingElementIds, {})) {
        auto* element = Element_As<LayerInstanceElement>(Layer_FindElement(&room, id));
        if (element && element->instance && IsAsleep(*element->instance)) PutAtEnd(*element);
    }
}

void Layer_ReturnInstances(const CRoom& room, const std::vector<CInstance*>& instances) {
    if (!LayersEnabled) return;
    std::vector<LayerInstanceElement*> elements;
    for (const CInstance* instance : instances) {
        LayerInstanceElement* element = Layer_FindInstanceElement(&room, instance->id);
        if (!element || !element->instance) continue;
        element->layer->elements.Remove(element);
        element->isAtEnd = false;
        elements.push_back(element);
    }
    // Thousands can wake at once: each layer is walked once for all of its own.
    std::ranges::sort(elements, {}, [](const LayerInstanceElement* element) {
        return std::pair(element->layer, element->place);
    });
    const RoomLayer* layer = nullptr;
    LayerElement* next = nullptr;
    for (LayerInstanceElement* element : elements) {
        if (std::exchange(layer, element->layer) != element->layer) next = element->layer->elements.First();
        while (next && !Element_IsAtEnd(next) && next->place <= element->place)
            next = next->next;
        element->layer->elements.InsertBefore(next, element);
    }
}

// --- depth -------------------------------------------------------------------------------------------------

namespace {

// What thousands of instances do in every step of a scene that is sorted by depth: the element goes along, so
// the room's tables stay as they are.
void ChangeManagedLayer(CRoom& room, LayerInstanceElement& element, int32_t depth) {
    CInstance& instance = *element.instance;
    RoomLayer &from = *element.layer, &to = *Layer_GetManaged(room, depth);
    from.elements.Remove(&element);
    Layer_PutInFront(room, to, element);
    PutOnLayer(instance, to);
    instance.depth = static_cast<float>(depth);
    if (from.elements.IsEmpty()) Layer_Destroy(room, from.id);
}

} // namespace

void Layer_UpdateInstanceDepth(CRoom& room, CInstance& instance) {
    constexpr float SHORT_WAY = 20;
    RoomLayer* layer = Layer_FindByID(&room, instance.layer);
    if (!layer || !instance.Has(INSTANCE_ON_LAYER)) return;
    const int32_t depth = Real_ToInt32(instance.depth);
    if (depth == layer->depth) return;
    const bool isNear = std::abs(instance.depth - static_cast<float>(layer->depth)) < SHORT_WAY;
    if (isNear && layer->managed && layer->elements.Count() == 1) {
        const auto* element = Element_As<LayerInstanceElement>(layer->elements.First());
        if (element && element->instance == &instance) Layer_SetDepth(room, *layer, depth, true);
        return;
    }
    LayerInstanceElement* element = Layer_FindInstanceElement(&room, instance.id);
    if (layer->managed && element && element->instance == &instance)
        return ChangeManagedLayer(room, *element, depth);
    Layer_RemoveInstanceFromLayer(room, *layer, instance);
    Layer_AddInstanceByDepth(room, instance);
}

namespace {

void MoveDeactivatedToEnd(RoomLayer& layer) {
    std::vector<LayerInstanceElement*> sleepers;
    for (LayerElement* element : layer.elements) {
        auto* holder = Element_As<LayerInstanceElement>(element);
        if (!holder || !holder->instance) continue;
        holder->isAtEnd = false;
        // Whoever has just woken stands there until the stage ends.
        if (holder->instance->Has(INSTANCE_IN_DEACTIVATED_LIST)) sleepers.push_back(holder);
    }
    for (LayerInstanceElement* sleeper : sleepers)
        PutAtEnd(*sleeper);
}

void Merge(CRoom& room, RoomLayer& layer, RoomLayer& into) {
    for (LayerElement* element : layer.elements) {
        layer.elements.Remove(element);
        Layer_PutLast(into, *element);
        if (CInstance* instance = Element_GetInstance(element)) instance->layer = into.id;
    }
    if (!room.deactivated.IsEmpty()) MoveDeactivatedToEnd(into);
    Layer_Drop(room, layer);
}

} // namespace

void Layer_SetDepth(CRoom& room, RoomLayer& layer, int32_t depth, bool merge) {
    if (depth == layer.depth) return;
    RoomLayer* into =
        merge && layer.managed && depth > layer.depth ? Layer_FindManaged(room, depth) : nullptr;
    into ? Merge(room, layer, *into) : Layer_MoveToDepth(room, layer, depth);
}

// --- the room ----------------------------------------------------------------------------------------------

void Layer_StartRoom(CRoom& room) {
    if (!LayersEnabled) return;
    for (LinkedRow<RoomLayer>::Walk layers(room.layers); RoomLayer* layer = layers.Next();)
        for (LinkedRow<LayerElement>::Walk elements(layer->elements);
             LayerElement* element = elements.Next();)
            Layer_CreateElementRuntime(room, *element);
    for (const RoomInstanceList* list : {&room.active, &room.deactivated})
        for (CInstance* instance : *list)
            Layer_AddInstanceByDepth(room, *instance);
    for (RoomLayer* layer : room.layers)
        MoveDeactivatedToEnd(*layer);
}

// Also of a room that is kept: its sequences begin anew when it is entered again, with all their events. The
// scenes of existing games are made for that.
void Layer_EndRoom(CRoom& room) {
    for (LinkedRow<RoomLayer>::Walk layers(room.layers); RoomLayer* layer = layers.Next();)
        for (LinkedRow<LayerElement>::Walk elements(layer->elements);
             LayerElement* element = elements.Next();)
            Layer_ReleaseElementRuntime(room, *element);
    // Sequences that the others made as they went end without an event, or this would never be over.
    for (const int32_t id : std::exchange(room.sequenceElementIds, {})) {
        auto* sequence = Element_As<LayerSequenceElement>(Layer_FindElement(&room, id));
        if (sequence && std::exchange(sequence->runtimeCreated, false))
            SequenceInstance_Destroy(sequence->instanceID);
    }
    Layer_EndScriptInstance();
}

// --- each step ---------------------------------------------------------------------------------------------

int32_t Layer_SpriteFrameCount(int32_t spriteIndex) {
    const CSprite* sprite = Sprite_Get(spriteIndex);
    if (!sprite) return 0;
    if (sprite->type != SPRITE_SKELETON) return sprite->frameCount;
    CSkeletonInstance* skeleton = Skeleton_NewInstance(spriteIndex);
    if (!skeleton) return 1;
    const int32_t count = Real_ToInt32(Skeleton_GetFrameCount(skeleton, *sprite));
    Skeleton_DeleteInstance(skeleton);
    return count;
}

namespace {

void Animate(ElementAnimation& animation, int32_t sprite, double framesPerSecond) {
    constexpr int32_t PER_STEP = 1;
    const double rate = animation.speed_type == PER_STEP ? 1 : framesPerSecond;
    animation.image_index += static_cast<float>(animation.image_speed / rate);
    const auto count = static_cast<float>(Layer_SpriteFrameCount(sprite));
    if (animation.image_index >= count)
        animation.image_index -= count;
    else if (animation.image_index < 0)
        animation.image_index += count;
}

void AnimateTiles(LayerTilemapElement& element, double framesPerSecond) {
    const CBackground* tileset = Background_Get(element.tileset);
    if (!tileset) return;
    const TileGrid& tiles = tileset->GetTiles();
    if (tiles.frameTime == 0 || tiles.framesPerTile == 0) return;
    const double frames = 1e6 / static_cast<double>(tiles.frameTime) / framesPerSecond;
    element.frame = std::fmod(element.frame + static_cast<float>(frames), float(tiles.framesPerTile));
}

void Update(LayerElement* element, double framesPerSecond) {
    if (auto* background = Element_As<LayerBackgroundElement>(element)) {
        Animate(*background, background->sprite_index, framesPerSecond);
    } else if (auto* shown = Element_As<LayerSpriteElement>(element)) {
        const CSprite* sprite = Sprite_Get(shown->sprite_index);
        if (sprite && sprite->sequence)
            SpriteSequence_Play(*shown, *sprite);
        else
            Animate(*shown, shown->sprite_index, framesPerSecond);
    } else if (auto* tilemap = Element_As<LayerTilemapElement>(element)) {
        AnimateTiles(*tilemap, framesPerSecond);
    }
}

} // namespace

void CRoom::UpdateLayers() {
    if (!LayersEnabled) return;
    const double framesPerSecond = GameSpeed_GetFPS();
    for (RoomLayer* layer : layers) {
        layer->x += layer->hspeed;
        layer->y += layer->vspeed;
        for (LayerElement* element : layer->elements) {
            if (Layer_EndsAt(element)) break;
            Update(element, framesPerSecond);
        }
    }
}

// --- what objects ask of the current room ------------------------------------------------------------------

RoomLayer* Room_FindLayer(int id) { return Layer_FindByID(Room_Current(), id); }
RoomLayer* Room_FindLayer(const char* name) { return Layer_FindByName(Room_Current(), name); }
float Room_GetLayerDepth(const RoomLayer* layer) { return static_cast<float>(layer->depth); }
void Room_AddToLayer(CInstance* instance, RoomLayer* layer) {
    CRoom* room = Room_Current();
    if (!room || !LayersEnabled) return;
    layer ? Layer_AddInstance(*room, *layer, *instance) : Layer_AddInstanceByDepth(*room, *instance);
}

#include "room/layers/layers.h"

#include <algorithm>
#include <cstring>

#include "core/check.h"
#include "core/game_format.h"
#include "core/start_value.h"
#include "object/instances/instance_services.h"
#include "room/layers/layer_links.h"
#include "room/layers/layer_scripts.h"
#include "room/live_room.h"
#include "script/errors.h"

int32_t LayerTargetRoom = -1;
ForcedDrawDepth LayerForcedDepth;

// --- ids ---------------------------------------------------------------------------------------------------

namespace {

int32_t LastLayerID = 0;
int32_t HighestLoadedLayerID = 0;
int32_t LastElementID = -1;
const StartValue LayersAtStart(LayerTargetRoom, LayerForcedDepth, LastLayerID, HighestLoadedLayerID,
                               LastElementID);

} // namespace

int32_t Layer_LastID() { return std::max(LastLayerID, HighestLoadedLayerID); }
int32_t Layer_TakeID() { return LastLayerID = Layer_LastID() + 1; }
void Layer_SetIDFloor(int32_t layerID) { HighestLoadedLayerID = std::max(HighestLoadedLayerID, layerID); }

int32_t Layer_LastElementID() { return LastElementID; }
int32_t Layer_TakeElementID() { return ++LastElementID; }
void Layer_SetElementIDFloor(int32_t elementID) { LastElementID = std::max(LastElementID, elementID); }

// --- layers ------------------------------------------------------------------------------------------------

RoomLayer::~RoomLayer() {
    for (LayerElement* element : elements)
        delete element;
}

namespace {

RoomLayer* After(const CRoom& room, const RoomLayer* layer) {
    return layer ? layer->next : room.layers.First();
}

// Null when all lie in front of that depth.
RoomLayer* FirstFrom(const CRoom& room, int32_t depth) {
    return After(room, room.layersByDepth.LastBelow(depth));
}

void LeaveIndexes(CRoom& room, const RoomLayer& layer) {
    room.layersByName.Remove(layer);
    const auto ifEqual = [&](RoomLayer* neighbour) {
        return neighbour && neighbour->depth == layer.depth ? neighbour : nullptr;
    };
    if (!ifEqual(layer.next)) room.layersByDepth.RemoveLast(layer.depth, ifEqual(layer.previous));
}

[[maybe_unused]] bool IsInOrder(const RoomLayer& layer) {
    return (!layer.previous || layer.previous->depth <= layer.depth) &&
           (!layer.next || layer.next->depth >= layer.depth);
}

} // namespace

void Layer_Link(CRoom& room, std::unique_ptr<RoomLayer> newLayer) {
    RoomLayer* layer = newLayer.release();
    room.layers.InsertBefore(After(room, room.layersByDepth.AddLast(layer->depth, layer)), layer);
    room.layersByName.AddLast(*layer);
    CHECK_RULE(IsInOrder(*layer), "the index by depth agrees with the order of the layers");
    CHECK_RULE(!room.layersById.Find(layer->id), "no two layers of a room have the same id");
    room.layersById.Insert(layer->id, layer);
}

// It passes all layers of the new depth.
void Layer_MoveToDepth(CRoom& room, RoomLayer& layer, int32_t depth) {
    LeaveIndexes(room, layer);
    const bool movesBack = depth > layer.depth;
    layer.depth = depth;
    movesBack ? room.layersByName.AddLast(layer) : room.layersByName.AddFirst(layer);
    RoomLayer* behind = After(room, movesBack ? room.layersByDepth.AddLast(depth, &layer)
                                              : room.layersByDepth.AddFirst(depth, &layer));
    if (behind == &layer) return; // a walk that is about to reach it must still do so
    room.layers.Remove(&layer);
    room.layers.InsertBefore(behind, &layer);
    CHECK_RULE(IsInOrder(layer), "the index by depth agrees with the order of the layers");
}

namespace {

RoomLayer* Create(CRoom& room, int32_t depth, std::string_view name, bool managed) {
    auto layer = std::make_unique<RoomLayer>();
    layer->id = Layer_TakeID();
    layer->depth = depth;
    layer->name = name;
    layer->managed = managed;
    RoomLayer* created = layer.get();
    Layer_Link(room, std::move(layer));
    return created;
}

} // namespace

RoomLayer* Layer_Create(CRoom& room, int32_t depth, std::string_view name) {
    return Create(room, depth, name, false);
}
RoomLayer* Layer_CreateManaged(CRoom& room, int32_t depth) { return Create(room, depth, "", true); }

RoomLayer* Layer_FindByID(const CRoom* room, int32_t id) {
    const auto* entry = room ? room->layersById.Find(id) : nullptr;
    return entry ? entry->value : nullptr;
}

RoomLayer* Layer_FindByName(const CRoom* room, const char* name) {
    return room && name && *name ? room->layersByName.Find(name) : nullptr;
}

CRoom* Layer_GetTargetRoom() {
    CRoom* chosen = Room_Get(LayerTargetRoom);
    return chosen ? chosen : Room_Current();
}

RoomLayer* Layer_FindManaged(const CRoom& room, int32_t depth) {
    for (RoomLayer* layer = FirstFrom(room, depth); layer && layer->depth == depth; layer = layer->next)
        if (layer->managed) return layer;
    return nullptr;
}

RoomLayer* Layer_GetManaged(CRoom& room, int32_t depth) {
    RoomLayer* layer = Layer_FindManaged(room, depth);
    return layer ? layer : Layer_CreateManaged(room, depth);
}

void Layer_Drop(CRoom& room, RoomLayer& layer) {
    LeaveIndexes(room, layer);
    room.layers.Remove(&layer);
    room.layersById.Remove(layer.id);
    delete &layer;
}

namespace {

// Nothing destroys those: they would go on without a layer, and nobody would see them once they wake.
bool HoldsSleeper(LayerElement* element) {
    const CInstance* instance = Element_GetInstance(element);
    return instance && instance->Has(INSTANCE_DEACTIVATED);
}

} // namespace

// Their Destroy events may make others on this very layer, or move them off it. Those stay.
void Layer_DestroyInstances(CRoom& room, const RoomLayer& layer) {
    const int32_t layerID = layer.id; // the events may destroy the layer, too
    std::vector<int32_t> doomed;
    for (const LayerElement* element : layer.elements)
        if (element->type == ELEMENT_INSTANCE) doomed.push_back(element->id);
    for (int32_t id : doomed) {
        LayerElement* element = Layer_FindElement(&room, id);
        if (element && element->layer->id == layerID && !HoldsSleeper(element))
            Layer_RemoveElement(room, *element, true);
    }
}

void Layer_Destroy(CRoom& room, int32_t layerID) {
    RoomLayer* layer = Layer_FindByID(&room, layerID);
    if (!layer || layer->deleting) return;
    layer->deleting = true;
    Layer_DestroyInstances(room, *layer);

    std::vector<std::pair<int64_t, CInstance*>> left; // with their places
    while (LayerElement* element = layer->elements.First()) {
        if (CInstance* instance = Element_GetInstance(element)) left.emplace_back(element->place, instance);
        Layer_RemoveElement(room, *element, false);
    }
    Layer_Drop(room, *layer);
    std::ranges::sort(left, std::greater(), &std::pair<int64_t, CInstance*>::first); // each joins in front
    for (const auto& [place, instance] : left)
        if (!instance->Has(INSTANCE_DESTROYED)) Layer_AddInstanceByDepth(room, *instance);
}

void Layer_FreeAll(CRoom& room) {
    while (RoomLayer* layer = room.layers.First()) {
        while (LayerElement* element = layer->elements.First())
            Layer_RemoveElement(room, *element, false);
        Layer_Drop(room, *layer);
    }
}

// --- elements ----------------------------------------------------------------------------------------------

namespace {

int64_t FirstPlace = 0, LastPlace = int64_t(1) << 32; // that were given, on any layer

bool IsOfActiveInstance(LayerElement* element) {
    return Element_GetInstance(element) && !Element_IsAtEnd(element);
}

// Where others than instances join: behind the active instances. Null stands for the end of the row. There
// can be thousands in front of it, and thousands behind.
LayerElement* FirstBehindInstances(const RoomLayer& layer) {
    LayerElement* newest = layer.newestOther;
    CHECK_RULE(!newest || newest->layer == &layer, "an element that leaves its layer is forgotten there");
    if (newest && (!newest->previous || IsOfActiveInstance(newest->previous))) return newest;
    LayerElement *front = layer.elements.First(), *back = layer.elements.Last();
    while (IsOfActiveInstance(front)) {
        if (IsOfActiveInstance(back)) return back->next;
        front = front->next;
        back = back->previous;
    }
    return front;
}

// It shares the place of the one that it comes to stand before: only instances ever go back to theirs.
void PutBehindInstances(RoomLayer& layer, LayerElement& element) {
    LayerElement* next = FirstBehindInstances(layer);
    element.layer = &layer;
    element.place = next && !Element_IsAtEnd(next) ? next->place : ++LastPlace;
    layer.elements.InsertBefore(next, &element);
    layer.newestOther = &element;
}

void TakeFromLayer(LayerElement& element) {
    RoomLayer& layer = *element.layer;
    if (layer.newestOther == &element)
        layer.newestOther = element.next && element.next->type != ELEMENT_INSTANCE ? element.next : nullptr;
    layer.elements.Remove(&element);
}

} // namespace

void Layer_PutInFront(CRoom& room, RoomLayer& layer, LayerInstanceElement& element) {
    element.layer = &layer;
    element.place = --FirstPlace;
    const bool wasAsleep = element.instance && element.instance->Has(INSTANCE_IN_DEACTIVATED_LIST);
    element.isAtEnd = wasAsleep && element.instance->Has(INSTANCE_DEACTIVATED);
    element.isAtEnd ? layer.elements.AddLast(&element) : layer.elements.AddFirst(&element);
    if (wasAsleep && !element.isAtEnd) room.wakingElementIds.push_back(element.id);
}

void Layer_PutLast(RoomLayer& layer, LayerElement& element) {
    element.layer = &layer;
    element.place = ++LastPlace;
    layer.elements.AddLast(&element);
    if (!layer.newestOther && element.type != ELEMENT_INSTANCE) layer.newestOther = &element;
}

void Layer_InsertElement(CRoom& room, RoomLayer& layer, std::unique_ptr<LayerElement> newElement,
                         bool atEnd) {
    LayerElement* element = newElement.release();
    auto* holder = Element_As<LayerInstanceElement>(element);
    if (atEnd)
        Layer_PutLast(layer, *element);
    else if (holder)
        Layer_PutInFront(room, layer, *holder);
    else
        PutBehindInstances(layer, *element);
    CHECK_RULE(!Layer_FindElement(&room, element->id) || Layer_FindElement(&room, element->id) == element,
               "no two elements of a room have the same id");
    room.elementsById.Insert(element->id, element);
    if (holder) room.elementsByInstance.Insert(holder->instanceID, holder);
}

int32_t Layer_AddElement(CRoom& room, RoomLayer& layer, std::unique_ptr<LayerElement> newElement,
                         bool createRuntime) {
    LayerElement* element = newElement.get();
    const int32_t id = element->id = Layer_TakeElementID();
    Layer_InsertElement(room, layer, std::move(newElement), false);
    if (createRuntime) Layer_CreateElementRuntime(room, *element);
    return id;
}

int32_t Layer_AddElementAtDepth(CRoom& room, int32_t depth, std::unique_ptr<LayerElement> element,
                                bool createRuntime, bool makeLayer) {
    RoomLayer* layer = makeLayer ? Layer_GetManaged(room, depth) : FirstFrom(room, depth);
    if (!layer || layer->depth != depth) return -1;
    return Layer_AddElement(room, *layer, std::move(element), createRuntime);
}

LayerElement* Layer_FindElement(CRoom* room, int32_t elementID) {
    const auto* entry = room ? room->elementsById.FindAgain(elementID, room->lastElementPlace) : nullptr;
    return entry ? entry->value : nullptr;
}

LayerInstanceElement* Layer_FindInstanceElement(const CRoom* room, int32_t instanceID) {
    const auto* entry = room ? room->elementsByInstance.Find(instanceID) : nullptr;
    return entry ? entry->value : nullptr;
}

void Layer_MoveElement(CRoom& room, LayerElement& element, RoomLayer& layer) {
    if (element.layer == &layer) return;
    TakeFromLayer(element);
    Layer_InsertElement(room, layer, std::unique_ptr<LayerElement>(&element), false);
    if (CInstance* instance = Element_GetInstance(&element)) instance->layer = layer.id;
}

void Layer_RemoveElement(CRoom& room, LayerElement& element, bool destroyInstance) {
    const bool wasAlive = element.runtimeCreated; // a template names instances, but they are not its own
    const int32_t id = element.id;
    Layer_ReleaseElementRuntime(room, element);
    if (wasAlive && !Layer_FindElement(&room, id))
        return; // the last event of a sequence has removed it already
    CHECK_RULE(Layer_FindElement(&room, id) == &element,
               "the room's table knows every element of its layers");
    room.elementsById.Remove(element.id);
    int32_t instanceID = -1;
    if (const auto* holder = Element_As<LayerInstanceElement>(&element)) {
        instanceID = holder->instanceID;
        if (Layer_FindInstanceElement(&room, instanceID) == holder)
            room.elementsByInstance.Remove(instanceID);
    }
    TakeFromLayer(element);
    delete &element;
    // Last, because its event may do anything to the layer.
    if (destroyInstance && wasAlive && instanceID >= 0)
        Instance_DestroyTarget(nullptr, nullptr, instanceID, true, false);
}

void Layer_DestroyElement(CRoom* room, int32_t elementID, bool dropEmptyManagedLayer, bool destroyInstance) {
    LayerElement* element = Layer_FindElement(room, elementID);
    if (!element) return;
    const int32_t layerID = element->layer->id;
    Layer_RemoveElement(*room, *element, destroyInstance);
    const RoomLayer* layer = Layer_FindByID(room, layerID);
    if (dropEmptyManagedLayer && layer && layer->managed && layer->elements.IsEmpty())
        Layer_Destroy(*room, layerID);
}

void Layer_ResizeTilemap(LayerTilemapElement& tilemap, int32_t width, int32_t height) {
    if (width == tilemap.width && height == tilemap.height) return;
    width = std::max(width, 1);
    height = std::max(height, 1);
    if (int64_t(width) * height > MOST_TILEMAP_CELLS) {
        Error_Raise("A tilemap cannot have %d x %d cells", width, height);
        return;
    }
    std::vector<uint32_t> cells(size_t(width) * size_t(height));
    const int32_t columns = std::min(width, tilemap.width);
    const int32_t rows = tilemap.cells.empty() ? 0 : std::min(height, tilemap.height);
    for (int32_t row = 0; row < rows; ++row)
        std::copy_n(&tilemap.cells[size_t(row) * size_t(tilemap.width)], columns,
                    &cells[size_t(row) * size_t(width)]);
    tilemap.cells = std::move(cells);
    tilemap.width = width;
    tilemap.height = height;
}

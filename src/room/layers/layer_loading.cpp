// Where layers come from: the data file fills the templates, and live rooms get copies.
#include <cstdlib>
#include <cstring>

#include "room/effects/effect_objects.h"
#include "room/effects/layer_effects.h"
#include "room/layers/layer_links.h"
#include "room/layers/layer_saves.h"
#include "room/layers/layer_scripts.h"
#include "room/layers/tilemaps.h"
#include "room/record_file.h"
#include "room/upcalls.h"

// --- effects -----------------------------------------------------------------------------------------------

namespace {

enum EffectPropertyType { PROPERTY_NUMBER, PROPERTY_COLOUR, PROPERTY_TEXT };

// The parameter that takes one more value of this kind: the last one, if it goes by the same name.
template<class Value> std::vector<Value>& ValuesFor(LayerEffectInfo& info, bool isSame, std::string name) {
    if (!isSame || !std::holds_alternative<std::vector<Value>>(info.params.back().values))
        info.params.push_back({std::move(name), std::vector<Value>()});
    return std::get<std::vector<Value>>(info.params.back().values);
}

// "#AABBGGRR" gives red, green, blue and alpha; anything else gives four zeros.
void AppendColour(std::vector<float>& values, const char* text) {
    const auto word = static_cast<uint32_t>(*text == '#' ? std::strtoull(text + 1, nullptr, 16) : 0);
    for (int shift = 0; shift < 32; shift += 8)
        values.push_back(static_cast<float>(word >> shift & 0xFF) / 255);
}

bool NamesAPicture(const char* text) { return std::strstr(text, ".png") || std::strstr(text, ".jpg"); }

std::unique_ptr<LayerEffectInfo> ReadEffect(ByteReader& record, RecordFile& file) {
    const uint32_t typeOffset = record.ReadUInt32();
    std::unique_ptr<LayerEffectInfo> info;
    if (typeOffset) info.reset(new LayerEffectInfo{.effectType = file.Text(typeOffset)});
    uint32_t lastName = 0;
    for (int32_t left = file.ReadCount(record, 3 * sizeof(uint32_t)); left > 0; --left) {
        const int32_t type = record.ReadInt32();
        const uint32_t name = record.ReadUInt32(), valueOffset = record.ReadUInt32();
        if (!info || !valueOffset || type < PROPERTY_NUMBER || type > PROPERTY_TEXT) continue;
        const std::string value = file.Text(valueOffset);
        if (NamesAPicture(value.c_str())) continue;
        const bool isSame = !info->params.empty() && name == lastName;
        lastName = name;
        if (type == PROPERTY_TEXT) {
            ValuesFor<std::string>(*info, isSame, file.Text(name)).push_back(value);
        } else {
            std::vector<float>& numbers = ValuesFor<float>(*info, isSame, file.Text(name));
            if (type == PROPERTY_COLOUR)
                AppendColour(numbers, value.c_str());
            else
                numbers.push_back(std::strtof(value.c_str(), nullptr));
        }
    }
    return info;
}

} // namespace

// --- elements ----------------------------------------------------------------------------------------------

namespace {

struct LayerReader {
    CRoom& room;
    RoomLayer& layer;
    ByteReader record; // at the contents of the layer's kind
    RecordFile& file;

    void Add(std::unique_ptr<LayerElement> element) {
        element->id = Layer_TakeElementID();
        Layer_InsertElement(room, layer, std::move(element), false);
    }

    void ReadBackground() {
        auto element = std::make_unique<LayerBackgroundElement>();
        element->name = layer.name;
        element->visible = record.ReadBool32();
        element->foreground = record.ReadBool32();
        element->sprite_index = record.ReadInt32();
        element->htiled = record.ReadBool32();
        element->vtiled = record.ReadBool32();
        element->stretch = record.ReadBool32();
        Record_ReadColour(record, element->blend, element->alpha);
        element->image_index = record.ReadFloat();
        element->image_speed = record.ReadFloat();
        element->speed_type = record.ReadInt32();
        Add(std::move(element));
    }

    void ReadInstances() {
        for (int32_t left = file.ReadCount(record, sizeof(int32_t)); left > 0; --left) {
            auto element = std::make_unique<LayerInstanceElement>();
            element->instanceID = record.ReadInt32();
            Add(std::move(element));
        }
    }

    void ReadTile(ByteReader tile) {
        constexpr size_t DEPTH_AND_ID = 8; // of no use on a layer
        auto element = std::make_unique<LayerTileElement>();
        element->visible = true;
        element->x = static_cast<float>(tile.ReadInt32());
        element->y = static_cast<float>(tile.ReadInt32());
        for (int32_t* number :
             {&element->sprite_index, &element->left, &element->top, &element->width, &element->height})
            *number = tile.ReadInt32();
        tile.Skip(DEPTH_AND_ID);
        element->xscale = tile.ReadFloat();
        element->yscale = tile.ReadFloat();
        Record_ReadColour(tile, element->blend, element->alpha);
        Add(std::move(element));
    }

    // Sprites and sequences share the form of their records.
    template<class Element>
    void ReadPlaced(ByteReader& placed, Element& element, int32_t& resource, float& speed, int32_t& speedType,
                    float& position) {
        element.name = file.Text(placed.ReadUInt32());
        resource = placed.ReadInt32();
        element.x = static_cast<float>(placed.ReadInt32());
        element.y = static_cast<float>(placed.ReadInt32());
        element.xscale = placed.ReadFloat();
        element.yscale = placed.ReadFloat();
        Record_ReadColour(placed, element.blend, element.alpha);
        speed = placed.ReadFloat();
        speedType = placed.ReadInt32();
        position = placed.ReadFloat();
        element.angle = placed.ReadFloat();
    }
    void ReadSprite(ByteReader placed) {
        auto element = std::make_unique<LayerSpriteElement>();
        ReadPlaced(placed, *element, element->sprite_index, element->image_speed, element->speed_type,
                   element->image_index);
        element->sequenceHead = element->image_index;
        Add(std::move(element));
    }
    void ReadSequence(ByteReader placed) {
        auto element = std::make_unique<LayerSequenceElement>();
        ReadPlaced(placed, *element, element->sequence, element->speedScale, element->speedType,
                   element->headPosition);
        Add(std::move(element));
    }
    void ReadAssets() {
        file.ForEach(record.ReadUInt32(), [&](ByteReader entry, int32_t) { ReadTile(entry); });
        file.ForEach(record.ReadUInt32(), [&](ByteReader entry, int32_t) { ReadSprite(entry); });
        file.ForEach(record.ReadUInt32(), [&](ByteReader entry, int32_t) { ReadSequence(entry); });
    }

    void ReadTilemap() {
        const int32_t tileset = record.ReadInt32();
        if (tileset < 0) return;
        auto element = std::make_unique<LayerTilemapElement>();
        element->name = layer.name;
        element->tileset = tileset;
        const int32_t width = record.ReadInt32(), height = record.ReadInt32();
        element->cells = file.ReadCells(record, width, height);
        if (!element->cells.empty()) {
            element->width = width;
            element->height = height;
        }
        Add(std::move(element));
    }
};

enum LayerKind { LAYER_BACKGROUND = 1, LAYER_INSTANCES, LAYER_ASSETS, LAYER_TILEMAP, LAYER_EFFECT = 6 };

void ReadLayer(CRoom& room, ByteReader record, RecordFile& file) {
    auto newLayer = std::make_unique<RoomLayer>();
    RoomLayer& layer = *newLayer;
    layer.name = file.Text(record.ReadUInt32());
    layer.id = record.ReadInt32();
    const int32_t kind = record.ReadInt32();
    layer.depth = record.ReadInt32();
    for (float* number : {&layer.x, &layer.y, &layer.hspeed, &layer.vspeed})
        *number = record.ReadFloat();
    layer.visible = record.ReadBool32();
    layer.fxEnabled = layer.fxEnableRequest = record.ReadBool32();
    layer.effectInfo = ReadEffect(record, file);
    const bool isUsable = layer.id >= 0 && layer.id <= HIGHEST_SAVED_ID; // and leaves some for new layers
    if (isUsable) Layer_SetIDFloor(layer.id);
    if (!isUsable || Layer_FindByID(&room, layer.id))
        layer.id = Layer_TakeID(); // two of one number: the first one keeps it
    Layer_Link(room, std::move(newLayer));

    LayerReader reader{room, layer, record, file};
    switch (kind) {
    case LAYER_BACKGROUND:
        return reader.ReadBackground();
    case LAYER_INSTANCES:
        return reader.ReadInstances();
    case LAYER_ASSETS:
        return reader.ReadAssets();
    case LAYER_TILEMAP:
        return reader.ReadTilemap();
    case LAYER_EFFECT:
        if (layer.effectInfo) layer.effectInfo->singleLayerOnly = false;
    }
}

} // namespace

// Each element goes in front of the one before, so templates hold them in reverse. Copying turns them round
// again.
void Layer_LoadRoomLayers(CRoom& room, uint32_t listOffset, RecordFile& file) {
    file.ForEach(listOffset, [&](ByteReader record, int32_t) { ReadLayer(room, record, file); });
}

void Layer_CreateSequenceLayer(CRoom& room, uint32_t listOffset, RecordFile& file) {
    if (listOffset == 0) return;
    ByteReader list = file.At(listOffset);
    const int32_t count = file.ReadCount(list, sizeof(int32_t));
    if (count == 0) return;
    RoomLayer* layer = Layer_Create(room, 0, "Sequence");
    for (int32_t index = 0; index < count; ++index) {
        const int32_t sequence = list.ReadInt32();
        if (!Sequence_Exists(sequence)) continue;
        auto element = std::make_unique<LayerSequenceElement>();
        element->sequence = sequence;
        Layer_AddElement(room, *layer, std::move(element), false);
    }
}

// --- copies ------------------------------------------------------------------------------------------------

namespace {

template<class Kind> std::unique_ptr<Kind> CopyAs(LayerElement* element) {
    const Kind* original = Element_As<Kind>(element);
    return original ? std::make_unique<Kind>(*original) : nullptr;
}

std::unique_ptr<LayerElement> Copy(LayerElement* element) {
    if (auto instance = CopyAs<LayerInstanceElement>(element)) {
        instance->instance = nullptr;
        return instance;
    }
    if (auto sprite = CopyAs<LayerSpriteElement>(element)) {
        sprite->sequenceHead = sprite->image_index;
        sprite->sequenceDir = 1;
        return sprite;
    }
    if (auto tilemap = CopyAs<LayerTilemapElement>(element)) {
        tilemap->mask = TILE_DEFAULT_MASK;
        return tilemap;
    }
    if (auto sequence = CopyAs<LayerSequenceElement>(element)) {
        sequence->changedBits = 0;
        return sequence;
    }
    if (auto background = CopyAs<LayerBackgroundElement>(element)) return background;
    if (auto tile = CopyAs<LayerTileElement>(element)) return tile;
    if (auto particles = CopyAs<LayerParticleElement>(element)) return particles;
    return CopyAs<LayerLegacyTilesElement>(element);
}

std::unique_ptr<RoomLayer> Copy(const RoomLayer& source) {
    auto layer = std::make_unique<RoomLayer>();
    layer->id = source.id;
    layer->depth = source.depth;
    layer->x = source.x;
    layer->y = source.y;
    layer->hspeed = source.hspeed;
    layer->vspeed = source.vspeed;
    layer->visible = source.visible;
    layer->name = source.name;
    layer->beginScript.Set(source.beginScript.Get());
    layer->endScript.Set(source.endScript.Get());
    layer->fxEnabled = source.fxEnabled;
    layer->fxEnableRequest = source.fxEnableRequest;
    Layer_SetFX(*layer, source.effect.Get());
    if (source.effectInfo) layer->effectInfo = std::make_unique<LayerEffectInfo>(*source.effectInfo);
    layer->shader = source.shader;
    return layer;
}

} // namespace

void Layer_CopyAll(CRoom& copy, const CRoom& source, bool isTemplate) {
    Layer_FreeAll(copy);
    copy.ClearFXLayers();
    for (const RoomLayer* original : source.layers) {
        std::unique_ptr<RoomLayer> newLayer = Copy(*original);
        RoomLayer& layer = *newLayer;
        Layer_Link(copy, std::move(newLayer));
        if (FX_GetHostOfStruct(layer.effect.Get())) copy.AddFXLayer(layer.id);
        if (layer.HasScript()) Layer_MakeScriptInstance();
        // Only a live room turns the elements round: templates hold them in reverse.
        using Elements = LinkedRow<LayerElement>::Walk;
        Elements elements(original->elements, isTemplate ? Elements::FORWARDS : Elements::BACKWARDS);
        while (LayerElement* element = elements.Next())
            Layer_InsertElement(copy, layer, Copy(element), true);
    }
}

#include "room/layers/layer_saves.h"

#include "graphics/shaders/shaders.h"
#include "room/layers/layer_links.h"
#include "value/conversions.h"

namespace {

constexpr size_t NUMBER = 4;

// --- the fields of each kind -------------------------------------------------------------------------------

template<class Stream> void StreamLayer(Stream& stream, RoomLayer& layer) {
    stream(layer.id);
    stream.Name(layer.name);
    stream(layer.depth, layer.x, layer.y, layer.hspeed, layer.vspeed, layer.visible, layer.managed);
}

template<class Stream> void StreamElement(Stream& stream, LayerBackgroundElement& background) {
    stream(background.visible, background.foreground, background.sprite_index, background.htiled,
           background.vtiled, background.xscale, background.yscale, background.stretch, background.blend,
           background.alpha, background.image_index, background.image_speed, background.speed_type);
}

void MakeCells(SaveWriter&, LayerTilemapElement&) {}
void MakeCells(SaveReader& reader, LayerTilemapElement& tilemap) {
    const size_t count = Tilemap_CountCells(tilemap.width, tilemap.height);
    if (count > reader.Remaining() / NUMBER) reader.Fail("a tilemap is larger than the save");
    tilemap.cells.resize(count);
}
template<class Stream> void StreamElement(Stream& stream, LayerTilemapElement& tilemap) {
    stream(tilemap.tileset);
    stream.Name(tilemap.name);
    stream(tilemap.x, tilemap.y, tilemap.width, tilemap.height, tilemap.frame);
    MakeCells(stream, tilemap);
    for (uint32_t& cell : tilemap.cells)
        stream(cell);
    stream(tilemap.mask);
}

template<class Stream> void StreamElement(Stream& stream, LayerSpriteElement& sprite) {
    stream(sprite.sprite_index, sprite.image_speed, sprite.speed_type, sprite.xscale, sprite.yscale,
           sprite.angle, sprite.blend, sprite.alpha, sprite.x, sprite.y);
}

template<class Stream> void StreamElement(Stream& stream, LayerTileElement& tile) {
    float reserved = 0;
    stream(tile.visible, tile.sprite_index, tile.x, tile.y, tile.width, tile.height, tile.xscale, tile.yscale,
           reserved, tile.blend, tile.alpha, tile.left, tile.top);
}

// What the entry leaves out.
template<class Stream> void StreamArrangement(Stream& stream, LayerElement& element) {
    stream.Added(SaveLayout::arranged, element.id);
    if (auto* holder = Element_As<LayerInstanceElement>(&element)) {
        stream(holder->instanceID);
    } else if (auto* sprite = Element_As<LayerSpriteElement>(&element)) {
        stream(sprite->name, sprite->image_index, sprite->sequenceHead, sprite->sequenceDir);
    } else if (element.type == ELEMENT_BACKGROUND) {
        stream(element.name);
    }
}

// --- all of one kind ---------------------------------------------------------------------------------------

template<class Kind> void WriteAll(const RoomLayer& layer, SaveWriter& writer) {
    std::vector<Kind*> elements;
    for (LayerElement* element : layer.elements)
        if (Kind* one = Element_As<Kind>(element)) elements.push_back(one);
    writer.Count(elements.size());
    for (Kind* element : elements)
        StreamElement(writer, *element);
}

template<class Kind> void ReadAll(SavedLayer& saved, SaveReader& reader) {
    for (int32_t left = reader.ReadCount(NUMBER); left > 0; --left) {
        auto element = std::make_unique<Kind>();
        StreamElement(reader, *element);
        saved.elementsByType[Kind::TYPE].push_back(std::move(element));
    }
}

int32_t NumberOrNone(const KeptValue& kept) {
    const uint32_t kind = RValue_GetKind(kept.Get());
    return kind == VALUE_OBJECT || kind == VALUE_UNDEFINED ? -1 : RValue_ToInt32(kept.Get());
}

bool IsSaved(const LayerElement& element) {
    return element.type != ELEMENT_LEGACY_TILES && element.type != ELEMENT_PARTICLE_SYSTEM &&
           element.type != ELEMENT_SEQUENCE;
}

std::unique_ptr<LayerElement> TakeNext(SavedLayer& saved, SaveReader& reader) {
    const int32_t type = reader.ReadInt32();
    if (type == ELEMENT_INSTANCE) return std::make_unique<LayerInstanceElement>();
    auto& waiting = saved.elementsByType[type];
    if (waiting.empty()) reader.Fail("a layer has no such element");
    std::unique_ptr<LayerElement> element = std::move(waiting.front());
    waiting.pop_front();
    return element;
}

} // namespace

// --- the entry ---------------------------------------------------------------------------------------------

void Layer_WriteToSave(RoomLayer& layer, SaveWriter& writer) {
    StreamLayer(writer, layer);
    writer(NumberOrNone(layer.beginScript), NumberOrNone(layer.endScript), NumberOrNone(layer.effect),
           layer.shader);
    WriteAll<LayerBackgroundElement>(layer, writer);
    WriteAll<LayerTilemapElement>(layer, writer);
    WriteAll<LayerSpriteElement>(layer, writer);
    WriteAll<LayerTileElement>(layer, writer);
}

SavedLayer Layer_ReadFromSave(CRoom& room, SaveReader& reader) {
    auto layer = std::make_unique<RoomLayer>();
    StreamLayer(reader, *layer);
    if (layer->id < 0 || layer->id > HIGHEST_SAVED_ID || Layer_FindByID(&room, layer->id))
        reader.Fail("no layer can have this number");
    layer->SetBeginScript(RValue::Real(reader.ReadInt32()));
    layer->SetEndScript(RValue::Real(reader.ReadInt32()));
    layer->effect.Set(RValue::Int32(reader.ReadInt32()));
    reader(layer->shader);
    if (!Shader_Exists(layer->shader)) layer->shader = -1; // the game has lost it since

    SavedLayer saved{layer.get()};
    Layer_Link(room, std::move(layer));
    ReadAll<LayerBackgroundElement>(saved, reader);
    ReadAll<LayerTilemapElement>(saved, reader);
    ReadAll<LayerSpriteElement>(saved, reader);
    ReadAll<LayerTileElement>(saved, reader);
    return saved;
}

// --- the order of the elements -----------------------------------------------------------------------------

void Layer_WriteArrangement(RoomLayer& layer, SaveWriter& writer) {
    std::vector<LayerElement*> elements;
    std::vector<int64_t> places;
    for (LayerElement* element : layer.elements) {
        if (!IsSaved(*element)) continue;
        elements.push_back(element);
        places.push_back(element->place);
    }
    const SavedOrder order(std::move(places));
    writer.Count(elements.size());
    for (LayerElement* element : elements) {
        writer(static_cast<int32_t>(element->type));
        StreamArrangement(writer, *element);
        writer.Added(SaveLayout::resumed, order.NumberOf(element->place));
    }
}

void Layer_ReadArrangement(CRoom& room, SavedLayer& saved, SaveReader& reader) {
    for (int32_t left = reader.ReadCount(NUMBER); left > 0; --left) {
        std::unique_ptr<LayerElement> newElement = TakeNext(saved, reader);
        LayerElement* element = newElement.get();
        StreamArrangement(reader, *element);
        if (!reader.Has(SaveLayout::arranged)) element->id = Layer_TakeElementID();
        if (element->id < 0 || element->id > HIGHEST_SAVED_ID || Layer_FindElement(&room, element->id))
            reader.Fail("no element can have this number");
        Layer_InsertElement(room, *saved.layer, std::move(newElement), true);
        if (reader.Has(SaveLayout::resumed)) element->place = reader.ReadInt32();
    }
    for (const auto& [type, waiting] : saved.elementsByType)
        if (!waiting.empty()) reader.Fail("an element has no place on its layer");
}

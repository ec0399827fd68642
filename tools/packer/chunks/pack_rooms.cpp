// Rooms: their instances, views and layers, or the backgrounds and tiles of the older kind.
#include <algorithm>
#include <cmath>

#include "packer/chunks/game_packer.h"

namespace packer {

namespace {

enum LayerKind { LAYER_BACKGROUND = 1, LAYER_INSTANCES, LAYER_ASSETS, LAYER_TILEMAP, LAYER_EFFECT = 6 };
constexpr int DEPTH_STEP = 100;

LayerKind KindOf(const Layer& layer) {
    std::vector<LayerKind> kinds;
    if (layer.background) kinds.push_back(LAYER_BACKGROUND);
    if (!layer.instances.empty()) kinds.push_back(LAYER_INSTANCES);
    if (!layer.sprites.empty() || !layer.tiles.empty() || !layer.sequences.empty())
        kinds.push_back(LAYER_ASSETS);
    if (layer.tilemap) kinds.push_back(LAYER_TILEMAP);
    if (kinds.size() > 1)
        throw PackError(layer.name.Place() + "The layer " + layer.name.text +
                        " holds things of different kinds");
    if (!kinds.empty()) return kinds[0];
    return layer.effect ? LAYER_EFFECT : LAYER_INSTANCES;
}

std::vector<Instance> AllInstances(const Room& room) {
    std::vector<Instance> instances = room.instances;
    for (const Layer& layer : room.layers)
        instances.insert(instances.end(), layer.instances.begin(), layer.instances.end());
    return instances;
}

// Games with layers go by the header alone.
int SpeedOf(const Room& room, const GameBuilder& game) {
    constexpr int USUAL_SPEED = 30;
    const auto gameSpeed = static_cast<int>(std::lround(game.layers ? 0 : game.speed.value_or(0)));
    return room.speed.value_or(gameSpeed > 0 ? gameSpeed : USUAL_SPEED);
}

// What names no speed for its frames goes as fast as its sprite.
template<class Element> Element WithSpeed(Element element, int sprite, const GameBuilder& game) {
    if (element.speed || sprite < 0 || sprite >= std::ssize(game.sprites)) return element;
    const Sprite& shown = game.sprites[sprite];
    // Sprites on a layer multiply the speed of a sequence by their own, and show skeletons by the second.
    const bool isFactor =
        std::is_same_v<Element, SpriteElement> && (shown.skeleton || !shown.sequence.Empty());
    element.speed = isFactor ? 1 : shown.speed;
    element.speedPerGameFrame = !isFactor && shown.speedPerGameFrame;
    return element;
}

} // namespace

void GamePacker::WriteRooms() {
    writer.Chunk("ROOM", [&] { writer.List(game.rooms, [&](const Room& room) { WriteRoom(room); }); });
}

void GamePacker::WriteRoom(const Room& room) {
    if (!game.layers && !room.layers.empty())
        throw PackError(room.name.Place() + "The room " + room.name.text +
                        " has layers, but the game has none");
    writer.Text(room.name.text);
    writer.TextOrNone(room.caption);
    writer.Int32(room.width);
    writer.Int32(room.height);
    writer.Int32(SpeedOf(room, game));
    writer.Bool(room.persistent);
    writer.UInt32(room.colour);
    writer.Bool(room.showColour);
    writer.Int32(code.FindOptional("zvl_Room_" + room.name.text + "_Create", room.creationCode));
    const int flags =
        (room.views.empty() ? 0 : 1) | (room.clearsViews ? 2 : 0) | (room.clearsDisplay ? 0 : 4);
    const int recordVersion = game.layers ? 3 : 1;
    writer.Int16(static_cast<int16_t>(flags));
    writer.Int16(static_cast<int16_t>(recordVersion));
    WriteRoomLists(room);
}

void GamePacker::WriteRoomLists(const Room& room) {
    const DataWriter::Place backgrounds = writer.OffsetToLater(), views = writer.OffsetToLater(),
                            instances = writer.OffsetToLater(), tiles = writer.OffsetToLater();
    const RoomPhysics physics = room.physics.value_or(RoomPhysics());
    writer.Bool(room.physics.has_value());
    writer.Zeros(16);
    writer.Float(physics.gravityX);
    writer.Float(physics.gravityY);
    writer.Float(physics.pixelsToMetres);
    DataWriter::Place layers{}, sequences{};
    if (game.layers) {
        layers = writer.OffsetToLater();
        sequences = writer.OffsetToLater();
    }

    writer.Mark(backgrounds);
    writer.List(room.backgrounds, [&](const RoomBackground& background) {
        writer.Bool(background.visible);
        writer.Bool(background.foreground);
        writer.Int32(resources.Find(ResourceKind::background, background.background));
        writer.Int32(background.x);
        writer.Int32(background.y);
        writer.Bool(background.tiledX);
        writer.Bool(background.tiledY);
        writer.Int32(background.speedX);
        writer.Int32(background.speedY);
        writer.Bool(background.stretched);
    });
    writer.Mark(views);
    writer.List(room.views, [&](const View& view) {
        writer.Bool(view.visible);
        for (int value : {view.x, view.y, view.width, view.height, view.portX, view.portY, view.portWidth,
                          view.portHeight, view.borderX, view.borderY, view.speedX, view.speedY})
            writer.Int32(value);
        writer.Int32(resources.Find(ResourceKind::object, view.follow));
    });
    writer.Mark(instances);
    writer.List(AllInstances(room), [&](const Instance& instance) { WriteInstance(room, instance); });
    writer.Mark(tiles);
    writer.List(room.tiles, [&](const FreeTile& tile) { WriteTile(tile); });

    if (!game.layers) return;
    writer.Mark(layers);
    int depth = -DEPTH_STEP;
    writer.List(room.layers, [&](const Layer& layer) {
        depth = layer.depth.value_or(depth + DEPTH_STEP);
        WriteLayer(layer, depth);
    });
    writer.Align();
    writer.Mark(sequences);
    writer.UInt32(static_cast<uint32_t>(room.sequences.size()));
    for (int sequence : room.sequences)
        writer.Int32(sequence);
}

void GamePacker::WriteInstance(const Room& room, const Instance& instance) {
    const std::string name = "zvl_Instance_" + room.name.text + "_" + std::to_string(instance.id);
    writer.Int32(instance.x);
    writer.Int32(instance.y);
    writer.Int32(resources.Find(ResourceKind::object, instance.object));
    writer.Int32(instance.id);
    const int creationCode = code.FindOptional(name + "_Create", instance.creationCode);
    if (creationCode >= 0) instanceCodeNames.push_back(name + "_Create");
    writer.Int32(creationCode);
    writer.Float(instance.scaleX);
    writer.Float(instance.scaleY);
    writer.Float(instance.imageSpeed);
    writer.Int32(instance.imageIndex);
    writer.UInt32(instance.colour);
    writer.Float(instance.angle);
    writer.Int32(code.FindOptional(name + "_PreCreate", instance.preCreationCode));
}

void GamePacker::WriteTile(const FreeTile& tile) {
    writer.Int32(tile.x);
    writer.Int32(tile.y);
    writer.Int32(resources.Find(game.layers ? ResourceKind::sprite : ResourceKind::background, tile.picture));
    for (int value : {tile.left, tile.top, tile.width, tile.height, tile.depth, ++lastTileId})
        writer.Int32(value);
    writer.Float(tile.scaleX);
    writer.Float(tile.scaleY);
    writer.UInt32(tile.colour);
}

// --- layers -----------------------------------------------------------------------------------------------

void GamePacker::WriteLayer(const Layer& layer, int depth) {
    const LayerKind kind = KindOf(layer);
    writer.Text(layer.name.text);
    writer.Int32(++lastLayerId);
    writer.Int32(kind);
    writer.Int32(depth);
    for (float value : {layer.x, layer.y, layer.speedX, layer.speedY})
        writer.Float(value);
    writer.Bool(layer.visible);
    WriteEffect(layer);

    if (kind == LAYER_BACKGROUND) {
        WriteBackgroundElement(*layer.background);
    } else if (kind == LAYER_INSTANCES) {
        writer.UInt32(static_cast<uint32_t>(layer.instances.size()));
        for (const Instance& instance : layer.instances)
            writer.Int32(instance.id);
    } else if (kind == LAYER_ASSETS) {
        WriteElements(layer);
    } else if (kind == LAYER_TILEMAP) {
        WriteTilemap(layer);
    }
}

void GamePacker::WriteEffect(const Layer& layer) {
    const LayerEffect effect = layer.effect.value_or(LayerEffect());
    writer.Bool(effect.enabled);
    if (layer.effect)
        writer.Text(effect.type);
    else
        writer.NoOffset();
    writer.UInt32(static_cast<uint32_t>(effect.properties.size()));
    for (const EffectProperty& property : effect.properties) {
        writer.Int32(static_cast<int>(property.type));
        writer.Text(property.name);
        writer.Text(property.value);
    }
}

void GamePacker::WriteBackgroundElement(const BackgroundElement& element) {
    constexpr float USUAL_SPEED = 15; // without a sprite
    const int sprite = resources.Find(ResourceKind::sprite, element.sprite);
    const BackgroundElement background = WithSpeed(element, sprite, game);
    writer.Bool(background.visible);
    writer.Bool(background.foreground);
    writer.Int32(sprite);
    writer.Bool(background.tiledX);
    writer.Bool(background.tiledY);
    writer.Bool(background.stretched);
    writer.UInt32(background.colour);
    writer.Float(background.imageIndex);
    writer.Float(background.speed.value_or(USUAL_SPEED));
    writer.Int32(background.speedPerGameFrame);
}

void GamePacker::WriteElements(const Layer& layer) {
    const DataWriter::Place tiles = writer.OffsetToLater(), sprites = writer.OffsetToLater(),
                            sequences = writer.OffsetToLater();
    writer.Mark(tiles);
    writer.List(layer.tiles, [&](const FreeTile& tile) { WriteTile(tile); });

    // Sprites and sequences share the form of their records.
    const auto writeElement = [&](const auto& element, int number, float speed, float position) {
        writer.TextOrNone(element.name);
        writer.Int32(number);
        writer.Int32(element.x);
        writer.Int32(element.y);
        writer.Float(element.scaleX);
        writer.Float(element.scaleY);
        writer.UInt32(element.colour);
        writer.Float(speed);
        writer.Int32(element.speedPerGameFrame);
        writer.Float(position);
        writer.Float(element.angle);
    };
    writer.Mark(sprites);
    writer.List(layer.sprites, [&](const SpriteElement& element) {
        const int number = resources.Find(ResourceKind::sprite, element.sprite);
        const SpriteElement sprite = WithSpeed(element, number, game);
        writeElement(sprite, number, sprite.speed.value_or(1), sprite.imageIndex);
    });
    writer.Mark(sequences);
    writer.List(layer.sequences, [&](const SequenceElement& sequence) {
        writeElement(sequence, sequence.sequence, sequence.speed, sequence.head);
    });
}

void GamePacker::WriteTilemap(const Layer& layer) {
    const Tilemap& tilemap = *layer.tilemap;
    if (tilemap.width < 1 || tilemap.cells.size() % tilemap.width != 0)
        throw PackError(layer.name.Place() + "The rows of the tilemap " + layer.name.text +
                        " differ in length");
    writer.Int32(resources.Find(ResourceKind::background, tilemap.tileset));
    writer.Int32(tilemap.width);
    writer.Int32(static_cast<int>(tilemap.cells.size()) / tilemap.width);
    for (uint32_t cell : tilemap.cells)
        writer.UInt32(cell);
}

} // namespace packer

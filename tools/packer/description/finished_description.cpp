#include "packer/description/finished_description.h"

#include <algorithm>
#include <map>
#include <optional>
#include <span>
#include <string_view>

#include "audio/mixer/wave_file.h"
#include "packer/data_writer.h"
#include "packer/vector_data.h"

namespace packer {

namespace {

struct Size {
    int width, height;
};

// Skeletons have none of their own.
std::optional<Size> SizeOf(const Sprite& sprite) {
    if (!sprite.frames.empty()) return Size{sprite.frames[0].width, sprite.frames[0].height};
    if (sprite.shapes.empty()) return std::nullopt;
    const PictureBounds bounds = ShapeBounds(sprite);
    return Size{bounds.right, bounds.bottom};
}

template<class Resource> Resource* Find(std::vector<Resource>& resources, const std::string& name) {
    const auto found =
        std::ranges::find(resources, name, [](const Resource& resource) { return resource.name.text; });
    return found == resources.end() ? nullptr : &*found;
}

void CentreOrigins(GameBuilder& game, const std::vector<Name>& centredSprites) {
    for (const Name& name : centredSprites) {
        Sprite& sprite = *Find(game.sprites, name.text);
        const std::optional<Size> size = SizeOf(sprite);
        if (!size) throw PackError(name.Place() + "Only a 'picture' or a 'shape' has a centre");
        sprite.originX = size->width / 2;
        sprite.originY = size->height / 2;
    }
}

void FillClearEdges(GameBuilder& game) {
    for (Sprite& sprite : game.sprites) {
        for (Picture& frame : sprite.frames)
            FillClearEdges(frame);
        for (std::vector<VectorShape>& frame : sprite.shapes)
            for (VectorShape& shape : frame)
                FillClearEdges(shape.picture);
        if (sprite.skeleton)
            for (Picture& page : sprite.skeleton->pages)
                FillClearEdges(page);
    }
    for (Background& background : game.backgrounds)
        if (const auto& tiles = background.tiles; !tiles)
            FillClearEdges(background.picture);
        else if (tiles->width > 0 && tiles->height > 0)
            FillClearEdges(background.picture, tiles->width, tiles->height);
}

// Points are counted from the sprite's origin.
void FillPhysicsShapes(GameBuilder& game) {
    for (Object& object : game.objects) {
        if (!object.physics || !object.physics->points.empty()) continue;
        const Sprite* sprite = Find(game.sprites, object.sprite.text);
        const std::optional<Size> size = sprite ? SizeOf(*sprite) : std::nullopt;
        if (!size)
            throw PackError(object.name.Place() + object.name.text +
                            " has no sprite that its physics shape could be taken from: "
                            "'physics' can name the points");
        const auto left = float(-sprite->originX), top = float(-sprite->originY);
        const auto width = float(size->width), height = float(size->height);
        if (object.physics->shape == PHYSICS_CIRCLE)
            object.physics->points = {{left + width / 2, top + height / 2}, {std::min(width, height) / 2, 0}};
        else
            object.physics->points = {
                {left, top}, {left + width, top}, {left + width, top + height}, {left, top + height}};
    }
}

// An event without code is of use: it ends what a parent does, and lets bodies collide.
void AddEmptyCode(GameBuilder& game) {
    const auto add = [](Listing& code, const SourceText& place) {
        if (code.Empty()) code = Listing("exit.i", place.file, place.line);
    };
    for (Object& object : game.objects)
        for (Event& event : object.events)
            add(event.code, event.on);
    for (Timeline& timeline : game.timelines)
        for (Moment& moment : timeline.moments)
            add(moment.code, timeline.name);
    for (std::vector<Script>* scripts : {&game.scripts, &game.globalCode, &game.gameEndCode})
        for (Script& script : *scripts)
            add(script.code, script.name);
}

// Opus and FLAC come in Ogg files too.
bool CanBePlayed(const Sound& sound) {
    constexpr std::string_view VORBIS = "\1vorbis";
    if (!IsOgg(sound)) return WaveFile_Read(sound.data).has_value();
    return std::search(sound.data.begin(), sound.data.end(), VORBIS.begin(), VORBIS.end()) !=
           sound.data.end();
}

void CheckSounds(const GameBuilder& game) {
    for (const Sound& sound : game.sounds) {
        const std::string whose = sound.name.Place() + "The sound " + sound.name.text;
        if (sound.data.empty()) throw PackError(whose + " needs a 'file'");
        if (IsOgg(sound) == (sound.kind == SoundKind::uncompressed))
            throw PackError(whose + " is " + (IsOgg(sound) ? "" : "not ") +
                            "Ogg Vorbis: only a WAV file is 'uncompressed'");
        if (!CanBePlayed(sound))
            throw PackError(whose + " would stay silent: it is neither a WAV file of 8 or 16 bits "
                                    "nor Ogg Vorbis, or it is damaged");
    }
}

void CheckInstances(const GameBuilder& game) {
    std::map<int, const Instance*> owners;
    const auto check = [&](const std::vector<Instance>& instances) {
        for (const Instance& instance : instances) {
            if (instance.id == 0 || owners.emplace(instance.id, &instance).second) continue;
            throw PackError(instance.object.Place() + "The id " + std::to_string(instance.id) +
                            " belongs to the instance in line " +
                            std::to_string(owners[instance.id]->object.line));
        }
    };
    for (const Room& room : game.rooms) {
        check(room.instances);
        for (const Layer& layer : room.layers)
            check(layer.instances);
    }
}

} // namespace

bool IsOgg(const Sound& sound) {
    constexpr std::string_view BEGINNING = "OggS";
    return std::ranges::equal(std::span(sound.data).first(std::min(sound.data.size(), BEGINNING.size())),
                              BEGINNING);
}

void FinishDescription(GameBuilder& game, const std::vector<Name>& centredSprites, bool drawsSmoothly) {
    // Some ways of blending show the colour of transparent pixels, so nobody gets another one for nothing.
    if (drawsSmoothly) FillClearEdges(game);
    CentreOrigins(game, centredSprites);
    FillPhysicsShapes(game);
    if (game.compiledFunctions.empty()) AddEmptyCode(game);
    CheckSounds(game);
    CheckInstances(game);
}

} // namespace packer

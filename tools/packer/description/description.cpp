#include "packer/description/description.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <optional>
#include <sstream>

#include "packer/data_writer.h"
#include "packer/description/description_line.h"
#include "packer/description/finished_description.h"
#include "packer/description/sequence_description.h"

namespace packer {

namespace {

using Line = DescriptionLine;
using Keys = DescriptionKeys;

std::string Trimmed(const std::string& text) {
    const size_t first = text.find_first_not_of(" \t\r");
    return first == std::string::npos ? "" : text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

// The keys of the section that is being read write into the resource that the section began. They are made
// anew for each section, so a resource that moves when the next one joins it does no harm.
class DescriptionReader {
  public:
    explicit DescriptionReader(const std::string& path)
        : path(path), folder(std::filesystem::path(path).parent_path()) {}

    GameBuilder Read();

  private:
    void ReadLine(const std::string& text, int number);
    void FinishLine();
    void BeginSection(const std::string& header, int number);

    void BeginGame();
    void BeginOptions();
    void BeginLanguage(const Name& name);
    void BeginSprite(Sprite& sprite);
    void BeginBackground(Background& background, bool isTileset);
    void BeginFont(Font& font);
    void BeginSound(Sound& sound);
    void BeginShader(Shader& shader);
    void BeginExtension(Extension& extension);
    void BeginPath(Path& path);
    void BeginTimeline(Timeline& timeline);
    void BeginObject(Object& object);
    void BeginScript(Script& script);
    void BeginRoom(Room& room);
    void BeginView(View& view);
    void BeginLayer(Layer& layer);

    template<class Resource> Resource& Add(std::vector<Resource>& resources, const Name& name);
    Room& CurrentRoom(const Name& section);
    std::string File(const std::string& name);
    Picture ReadPictureOf(Line& line, const std::string& name);
    Picture ReadPictureOf(Line& line) { return ReadPictureOf(line, line.Word()); }
    std::string ReadTextOf(Line& line, const std::string& name);
    VectorShape ReadShape(Line& line);
    void BeginTag(Tag& tag);

    std::string path;
    std::filesystem::path folder;
    GameBuilder game{.debugInformation = true};
    std::string section;
    std::vector<Name> centredSprites;
    bool setsFilters = false; // its code has a word for how smoothly pictures are drawn
    Keys keys;
    std::optional<Line> line;
};

// --- keys that several sections share ---------------------------------------------------------------------

auto Text(std::string& text) {
    return [&](Line& line) { text = line.Rest(); };
}
auto Reference(Name& name) {
    return [&](Line& line) { name = line.Named(); };
}
auto Code(Listing& code) {
    return [&](Line& line) { code = line.TakeListing(); };
}
auto Value(bool& value) {
    return [&](Line& line) { value = line.Bool(); };
}
auto Value(int& value) {
    return [&](Line& line) { value = line.Int(); };
}
auto Value(float& value) {
    return [&](Line& line) { value = line.Float(); };
}
auto Value(std::optional<float>& value) {
    return [&](Line& line) { value = line.Float(); };
}
auto Value(std::optional<int>& value) {
    return [&](Line& line) { value = line.Int(); };
}
template<class Number> auto Pair(Number& first, Number& second) {
    return [&](Line& line) {
        Value(first)(line);
        Value(second)(line);
    };
}
auto OpaqueColour(uint32_t& colour) {
    return [&](Line& line) { colour = line.Colour() & 0xFFFFFF; };
}

auto Speed(auto& speed, bool& perGameFrame) {
    return [&](Line& line) {
        speed = line.Float();
        perGameFrame = line.Take("per-frame");
    };
}

// A circle is its centre and its radius, the others are their corners. Without any of them circles and boxes
// take the size of their sprite.
void ReadShapeOf(ObjectPhysics& physics, Line& line) {
    physics.shape =
        line.OneOf<int>({{"circle", PHYSICS_CIRCLE}, {"box", PHYSICS_BOX}, {"polygon", PHYSICS_POLYGON}});
    physics.points.clear();
    while (!line.AtEnd()) {
        auto& [x, y] = physics.points.emplace_back();
        x = line.Float();
        const bool isRadius = physics.shape == PHYSICS_CIRCLE && physics.points.size() == 2;
        if (!isRadius || !line.AtEnd()) y = line.Float();
    }
    const size_t count = physics.points.size();
    if (physics.shape == PHYSICS_CIRCLE && count != 0 && count != 2)
        line.Fail("A circle has a centre and a radius: x y radius");
    if (physics.shape == PHYSICS_BOX && count != 0 && count != 4) line.Fail("A box has 4 corners, clockwise");
    if (physics.shape == PHYSICS_POLYGON && (count < 3 || count > 8))
        line.Fail("A polygon has 3 to 8 corners, clockwise");
}

Instance ReadInstance(Line& line) {
    Instance instance{.object = line.Named()};
    instance.x = line.Int();
    instance.y = line.Int();
    while (!line.AtEnd()) {
        if (line.Take("id"))
            instance.id = line.Int();
        else if (line.Take("scale"))
            Pair(instance.scaleX, instance.scaleY)(line);
        else if (line.Take("angle"))
            instance.angle = line.Float();
        else if (line.Take("image"))
            instance.imageIndex = line.Int();
        else if (line.Take("colour"))
            instance.colour = line.Colour();
        else
            line.Fail("An instance has no '" + line.Word() +
                      "'; it may have id, scale, angle, image and colour");
    }
    instance.creationCode = line.TakeListing();
    return instance;
}

FreeTile ReadTile(Line& line) {
    FreeTile tile{.picture = line.Named()};
    for (int* value : {&tile.x, &tile.y, &tile.left, &tile.top, &tile.width, &tile.height})
        *value = line.Int();
    if (!line.AtEnd()) tile.depth = line.Int();
    return tile;
}

// Six digits are #rrggbb, as everywhere; eight stay as the file has them: #AABBGGRR.
std::string ReadEffectColour(Line& line) {
    const std::string text = Line(line).Word();
    const uint32_t colour = line.Colour();
    if (text.size() > 7) return text;
    std::ostringstream converted;
    converted << '#' << std::hex << colour;
    return converted.str();
}

// "12" or, turned, "12mfr": mirrored, flipped and rotated.
uint32_t ReadCell(Line& line) {
    constexpr size_t MOST_DIGITS = 6;
    const std::string word = line.Word();
    const size_t digits = std::min(word.find_first_not_of("0123456789"), word.size());
    bool valid = digits > 0 && digits <= MOST_DIGITS;
    uint32_t cell = valid ? std::stoul(word) : 0;
    for (char turn : word.substr(digits)) {
        cell |= turn == 'm' ? TILE_MIRROR : turn == 'f' ? TILE_FLIP : TILE_ROTATE;
        valid = valid && std::string_view("mfr").find(turn) != std::string_view::npos;
    }
    if (!valid)
        line.Fail("'" + word +
                  "' is no tile: a number, then m, f and r if it is mirrored, flipped or rotated");
    return cell;
}

// --- sections ---------------------------------------------------------------------------------------------

template<class Resource>
Resource& DescriptionReader::Add(std::vector<Resource>& resources, const Name& name) {
    if (name.Empty()) throw PackError(name.Place() + "The section [" + section + "] needs a name");
    for (const Resource& other : resources)
        if (other.name.text == name.text)
            throw PackError(name.Place() + "The " + section + " " + name.text + " is there already");
    resources.emplace_back();
    resources.back().name = name;
    return resources.back();
}

Room& DescriptionReader::CurrentRoom(const Name& place) {
    if (game.rooms.empty())
        throw PackError(place.Place() + "A " + section + " belongs to the room above it, but there is none");
    return game.rooms.back();
}

void DescriptionReader::BeginGame() {
    keys = {
        {"name", Text(game.name)},
        {"caption", Text(game.caption)},
        {"configuration", Text(game.configuration)},
        {"id", Value(game.gameId)},
        {"window", Pair(game.windowWidth, game.windowHeight)},
        {"speed", Value(game.speed)},
        {"layers", Value(game.layers)},
        {"debug-information", Value(game.debugInformation)},
        {"built-in-splash", Value(game.builtInSplash)},
        {"roaming-saves", Value(game.roamingSaveArea)},
        {"largest-page", Value(game.largestPage)},
        {"page-format",
         [this](Line& line) {
             game.pageFormat = line.OneOf<ImageFormat>({{"png", ImageFormat::png},
                                                        {"raw", ImageFormat::raw},
                                                        {"compact", ImageFormat::compact},
                                                        {"packed", ImageFormat::packedCompact}});
         }},
        {"compiled-function", [this](Line& line) { game.compiledFunctions.push_back(line.Word()); }},
    };
}

void DescriptionReader::BeginOptions() {
    Options& options = game.options;
    keys = {
        {"full-screen", Value(options.fullScreen)},
        {"resizable", Value(options.resizable)},
        {"borderless", Value(options.borderless)},
        {"vertical-sync", Value(options.verticalSync)},
        {"smooth", Value(options.smooth)},
        {"keep-aspect", Value(options.keepAspect)},
        {"audio", Value(options.audio)},
        {"cursor", Value(options.showCursor)},
        {"alt-enter", Value(options.altEnterSwitchesFullScreen)},
        {"freeze-when-inactive", Value(options.freezeWhenInactive)},
        {"errors-end-game", Value(options.errorsEndGame)},
        {"inclusive-boxes", Value(options.inclusiveBoxes)},
        {"file-sandbox-off", Value(options.fileSandboxOff)},
        {"copy-on-write-arrays", Value(options.copyOnWriteArrays)},
        {"window-colour", OpaqueColour(options.windowColour)},
        {"constant",
         [&options](Line& line) {
             const std::string name = line.Word();
             options.constants.emplace_back(name, line.Rest());
         }},
    };
}

// The first language gives the ids too: "text = greeting Hello". The others may give them in any order.
void DescriptionReader::BeginLanguage(const Name& name) {
    game.languages.push_back(
        {.name = name.text, .texts = std::vector<std::string>(game.languageTexts.size())});
    keys = {
        {"region", Text(game.languages.back().region)},
        {"text",
         [this](Line& line) {
             const std::string id = line.Word();
             const size_t number = std::ranges::find(game.languageTexts, id) - game.languageTexts.begin();
             if (number == game.languageTexts.size()) {
                 game.languageTexts.push_back(id);
                 for (Language& language : game.languages)
                     language.texts.resize(game.languageTexts.size());
             }
             game.languages.back().texts[number] = line.Rest();
         }},
    };
}

std::string DescriptionReader::File(const std::string& name) {
    return game.sources.emplace_back((folder / name).string());
}

Picture DescriptionReader::ReadPictureOf(Line& line, const std::string& name) {
    try {
        return ReadPicture(File(name));
    } catch (const PackError& fault) {
        line.Fail(fault.what());
    }
}

std::string DescriptionReader::ReadTextOf(Line& line, const std::string& name) {
    const std::string file = File(name);
    std::ifstream stream(file, std::ios::binary);
    if (!stream) line.Fail("Cannot read " + file);
    return {std::istreambuf_iterator<char>(stream), {}};
}

VectorShape DescriptionReader::ReadShape(Line& line) {
    VectorShape shape;
    while (!line.AtEnd()) {
        if (line.Take("colour")) {
            shape.colour = line.Colour();
        } else if (line.Take("gradient")) {
            shape.radial = line.Take("radial");
            shape.gradient = {line.Colour(), line.Colour()};
        } else if (line.Take("picture")) {
            shape.picture = ReadPictureOf(line);
        } else if (line.Take("line")) {
            shape.lineWidth = line.Float();
            shape.lineColour = line.Colour();
        } else if (line.Take("masks")) {
            shape.masks = line.Int();
        } else {
            auto& [x, y] = shape.corners.emplace_back();
            Pair(x, y)(line);
        }
    }
    return shape;
}

void DescriptionReader::BeginTag(Tag& tag) {
    keys = {{"assets", [&](Line& line) {
                 while (!line.AtEnd())
                     tag.assets.push_back(line.Named());
             }}};
}

void DescriptionReader::BeginSprite(Sprite& sprite) {
    keys = {
        {"picture", // one frame, or several side by side: "picture = walk.png 4"
         [&, this](Line& line) {
             const Picture picture = ReadPictureOf(line);
             const int count = line.AtEnd() ? 1 : line.Int();
             if (count < 1 || picture.width % count != 0)
                 line.Fail("The picture cannot be cut into " + std::to_string(count) + " frames");
             for (int i = 0; i < count; ++i)
                 sprite.frames.push_back(
                     picture.Part(i * picture.width / count, 0, picture.width / count, picture.height));
         }},
        {"origin",
         [&](Line& line) {
             if (line.Take("centre"))
                 centredSprites.push_back(line.Placed(sprite.name.text));
             else
                 Pair(sprite.originX, sprite.originY)(line);
         }},
        {"collision",
         [&](Line& line) {
             sprite.collision = line.OneOf<CollisionShape>({{"rectangle", CollisionShape::rectangle},
                                                            {"precise", CollisionShape::precise},
                                                            {"rotated", CollisionShape::rotatedRectangle}});
         }},
        {"box", // "full", or left, top, right and bottom
         [&](Line& line) {
             sprite.boxMode = line.Take("full") ? BoxMode::fullImage : BoxMode::manual;
             if (sprite.boxMode == BoxMode::manual)
                 for (int* side : {&sprite.box.left, &sprite.box.top, &sprite.box.right, &sprite.box.bottom})
                     *side = line.Int();
         }},
        {"shape", // in the last frame that was begun
         [&, this](Line& line) {
             if (sprite.shapes.empty()) sprite.shapes.emplace_back();
             sprite.shapes.back().push_back(ReadShape(line));
         }},
        {"frame",
         [&](Line& line) {
             if (line.Int() != static_cast<int>(sprite.shapes.size()))
                 line.Fail("Frames are counted from 0, one by one");
             sprite.shapes.emplace_back();
         }},
        {"skeleton", // the two texts, then the pages
         [&, this](Line& line) {
             Skeleton& skeleton = sprite.skeleton.emplace();
             skeleton.json = ReadTextOf(line, line.Word());
             skeleton.atlas = ReadTextOf(line, line.Word());
             while (!line.AtEnd())
                 skeleton.pages.push_back(ReadPictureOf(line));
         }},
        {"mask-per-frame", Value(sprite.maskPerFrame)},
        {"alpha-tolerance", Value(sprite.alphaTolerance)},
        {"speed", Speed(sprite.speed, sprite.speedPerGameFrame)},
        {"sequence", Reference(sprite.sequence)},
        {"trimmed", Value(sprite.trimmed)},
        {"slices", // left, top, right, bottom; then how the four edges and the centre fill their room
         [&](Line& line) {
             NineSlice slices;
             for (int* side : {&slices.left, &slices.top, &slices.right, &slices.bottom})
                 *side = line.Int();
             if (!line.AtEnd())
                 for (int& mode : slices.tileModes)
                     mode = line.OneOf<int>(
                         {{"stretch", 0}, {"repeat", 1}, {"mirror", 2}, {"once", 3}, {"empty", 4}});
             sprite.nineSlice = slices;
         }},
    };
}

void DescriptionReader::BeginBackground(Background& background, bool isTileset) {
    keys = {{"picture", [&, this](Line& line) { background.picture = ReadPictureOf(line, line.Only()); }}};
    if (!isTileset) return;
    TileGrid& tiles = background.tiles.emplace();
    keys.insert({
        {"tile", Pair(tiles.width, tiles.height)},
        {"border", Pair(tiles.borderX, tiles.borderY)},
        {"frame-time", [&](Line& line) { tiles.frameTime = line.Int(); }},
        {"animation", // the tile, then the tiles that it shows in turn
         [&](Line& line) {
             auto& [tile, frames] = tiles.animations.emplace_back();
             tile = line.Int();
             while (!line.AtEnd())
                 frames.push_back(line.Int());
         }},
    });
}

void DescriptionReader::BeginFont(Font& font) {
    keys = {
        {"file", [&, this](Line& line) { font.file = File(line.Only()); }},
        {"face", Text(font.faceName)},
        {"size", Value(font.size)},
        {"bold", Value(font.bold)},
        {"italic", Value(font.italic)},
        {"smooth", Value(font.smooth)},
        {"range", Pair(font.first, font.last)},
        {"more", Text(font.moreCharacters)},
        {"scale", Pair(font.scaleX, font.scaleY)},
    };
}

void DescriptionReader::BeginSound(Sound& sound) {
    keys = {
        {"file",
         [&](Line& line) {
             const std::string file = ReadTextOf(line, line.Only());
             sound.data.assign(file.begin(), file.end());
             if (sound.kind == SoundKind::uncompressed && IsOgg(sound)) sound.kind = SoundKind::compressed;
         }},
        {"kind",
         [&](Line& line) {
             sound.kind = line.OneOf<SoundKind>({{"uncompressed", SoundKind::uncompressed},
                                                 {"compressed", SoundKind::compressed},
                                                 {"decoded", SoundKind::decoded},
                                                 {"streamed", SoundKind::streamed}});
         }},
        {"gain", Value(sound.gain)},
        {"group", Reference(sound.group)},
    };
}

void DescriptionReader::BeginShader(Shader& shader) {
    keys = {{"vertex", Code(shader.vertex)},
            {"pixel", Code(shader.pixel)},
            {"column-major", Value(shader.columnMajor)}};
}

void DescriptionReader::BeginExtension(Extension& extension) {
    const auto file = [&extension](Line& line) -> ExtensionFile& {
        if (extension.files.empty()) line.Fail("'" + line.key + "' needs a 'file' above it");
        return extension.files.back();
    };
    const auto type = [](Line& line) {
        return line.OneOf<ExtensionType>({{"number", ExtensionType::number}, {"text", ExtensionType::text}});
    };
    keys = {
        {"file", [&extension](Line& line) { extension.files.push_back({line.Only()}); }},
        {"at-start", [=](Line& line) { file(line).initialiser = line.Word(); }},
        {"at-end", [=](Line& line) { file(line).finaliser = line.Word(); }},
        {"function", // its name, its symbol, and the types of its result and its arguments
         [=](Line& line) {
             ExtensionFunction function = {line.Word(), line.Word(), type(line)};
             while (!line.AtEnd())
                 function.arguments.push_back(type(line));
             file(line).functions.push_back(function);
         }},
    };
}

void DescriptionReader::BeginPath(Path& path) {
    keys = {
        {"smooth", Value(path.smooth)},
        {"closed", Value(path.closed)},
        {"precision", Value(path.precision)},
        {"point", // x, y and, if it is not 100, the speed in percent
         [&](Line& line) {
             PathPoint& point = path.points.emplace_back();
             Pair(point.x, point.y)(line);
             if (!line.AtEnd()) point.speed = line.Float();
         }},
    };
}

void DescriptionReader::BeginTimeline(Timeline& timeline) {
    keys = {{"moment", [&](Line& line) {
                 const int step = line.Int();
                 timeline.moments.push_back({step, line.TakeListing()});
             }}};
}

void DescriptionReader::BeginObject(Object& object) {
    const auto physics = [&]() -> ObjectPhysics& {
        return object.physics ? *object.physics : object.physics.emplace();
    };
    keys = {
        {"sprite", Reference(object.sprite)},
        {"mask", Reference(object.mask)},
        {"parent", Reference(object.parent)},
        {"visible", Value(object.visible)},
        {"solid", Value(object.solid)},
        {"persistent", Value(object.persistent)},
        {"managed", Value(object.managed)},
        {"depth", Value(object.depth)},
        {"on",
         [&](Line& line) {
             const SourceText event = line.Placed(line.Rest());
             object.events.push_back({event, line.TakeListing()});
         }},
        {"physics", [=](Line& line) { ReadShapeOf(physics(), line); }},
        {"density", [=](Line& line) { physics().density = line.Float(); }},
        {"restitution", [=](Line& line) { physics().restitution = line.Float(); }},
        {"friction", [=](Line& line) { physics().friction = line.Float(); }},
        {"damping", [=](Line& line) { Pair(physics().linearDamping, physics().angularDamping)(line); }},
        {"collision-group", [=](Line& line) { physics().group = line.Int(); }},
        {"sensor", [=](Line& line) { physics().sensor = line.Bool(); }},
        {"awake", [=](Line& line) { physics().awake = line.Bool(); }},
        {"kinematic", [=](Line& line) { physics().kinematic = line.Bool(); }},
    };
}

void DescriptionReader::BeginScript(Script& script) {
    keys = {{"code", Code(script.code)}, {"constructor", Value(script.constructor)}};
}

void DescriptionReader::BeginRoom(Room& room) {
    keys = {
        {"size",
         [&](Line& line) {
             Pair(room.width, room.height)(line);
             if (room.width < 1 || room.height < 1) line.Fail("A room is at least one pixel wide and high");
         }},
        {"speed", Value(room.speed)},
        {"caption", Text(room.caption)},
        {"persistent", Value(room.persistent)},
        {"colour", OpaqueColour(room.colour)},
        {"show-colour", Value(room.showColour)},
        {"clear-views", Value(room.clearsViews)},
        {"clear-display", Value(room.clearsDisplay)},
        {"creation", Code(room.creationCode)},
        {"physics", // gravity, then metres for each pixel
         [&](Line& line) {
             RoomPhysics& physics = room.physics.emplace();
             Pair(physics.gravityX, physics.gravityY)(line);
             if (!line.AtEnd()) physics.pixelsToMetres = line.Float();
         }},
        {"instance", [&](Line& line) { room.instances.push_back(ReadInstance(line)); }},
        {"tile", [&](Line& line) { room.tiles.push_back(ReadTile(line)); }},
        {"background", // for rooms without layers: the picture, then where it is and how it moves
         [&](Line& line) {
             RoomBackground& background = room.backgrounds.emplace_back();
             background.background = line.Named();
             while (!line.AtEnd()) {
                 if (line.Take("at"))
                     Pair(background.x, background.y)(line);
                 else if (line.Take("speed"))
                     Pair(background.speedX, background.speedY)(line);
                 else if (line.Take("tiled"))
                     Pair(background.tiledX, background.tiledY)(line);
                 else if (line.Take("foreground"))
                     background.foreground = true;
                 else if (line.Take("stretched"))
                     background.stretched = true;
                 else
                     line.Fail("A background has no '" + line.Word() +
                               "'; it may have at, speed, tiled, foreground and stretched");
             }
         }},
    };
}

void DescriptionReader::BeginView(View& view) {
    const auto area = [](int& x, int& y, int& width, int& height) {
        return [&](Line& line) {
            Pair(x, y)(line);
            Pair(width, height)(line);
        };
    };
    keys = {
        {"area", area(view.x, view.y, view.width, view.height)},
        {"port", area(view.portX, view.portY, view.portWidth, view.portHeight)},
        {"follow", Reference(view.follow)},
        {"border", Pair(view.borderX, view.borderY)},
        {"speed", Pair(view.speedX, view.speedY)},
        {"visible", Value(view.visible)},
    };
}

void DescriptionReader::BeginLayer(Layer& layer) {
    keys = {
        {"depth", [&](Line& line) { layer.depth = line.Int(); }},
        {"visible", Value(layer.visible)},
        {"offset", Pair(layer.x, layer.y)},
        {"speed", Pair(layer.speedX, layer.speedY)},
        {"instance", [&](Line& line) { layer.instances.push_back(ReadInstance(line)); }},
        {"tile", [&](Line& line) { layer.tiles.push_back(ReadTile(line)); }},
        {"sprite",
         [&](Line& line) {
             SpriteElement& sprite = layer.sprites.emplace_back();
             sprite.sprite = line.Named();
             Pair(sprite.x, sprite.y)(line);
             while (!line.AtEnd()) {
                 if (line.Take("name"))
                     sprite.name = line.Word();
                 else if (line.Take("scale"))
                     Pair(sprite.scaleX, sprite.scaleY)(line);
                 else if (line.Take("angle"))
                     sprite.angle = line.Float();
                 else if (line.Take("image"))
                     sprite.imageIndex = line.Float();
                 else if (line.Take("colour"))
                     sprite.colour = line.Colour();
                 else if (line.Take("speed"))
                     Speed(sprite.speed, sprite.speedPerGameFrame)(line);
                 else
                     line.Fail("A sprite on a layer has no '" + line.Word() +
                               "'; it may have name, scale, angle, image, colour and speed");
             }
         }},
        {"background", // a sprite, or nothing but a colour
         [&](Line& line) {
             BackgroundElement& background = layer.background.emplace();
             while (!line.AtEnd()) {
                 if (line.Take("tiled"))
                     background.tiledX = background.tiledY = true;
                 else if (line.Take("stretched"))
                     background.stretched = true;
                 else if (line.Take("colour"))
                     background.colour = line.Colour();
                 else if (line.Take("speed"))
                     Speed(background.speed, background.speedPerGameFrame)(line);
                 else
                     background.sprite = line.Named();
             }
         }},
        {"sequence",
         [&, this](Line& line) { layer.sequences.push_back(ReadSequenceElement(line, game.sequences)); }},
        {"tilemap", [&](Line& line) { layer.tilemap.emplace().tileset = line.Named(); }},
        {"row",
         [&](Line& line) {
             if (!layer.tilemap)
                 line.Fail("The rows of a tilemap come after 'tilemap', which names the tileset");
             Tilemap& tilemap = *layer.tilemap;
             const size_t before = tilemap.cells.size();
             while (!line.AtEnd())
                 tilemap.cells.push_back(ReadCell(line));
             const int width = static_cast<int>(tilemap.cells.size() - before);
             if (before > 0 && width != tilemap.width)
                 line.Fail("This row has " + std::to_string(width) + " tiles, the one above " +
                           std::to_string(tilemap.width));
             tilemap.width = width;
         }},
        {"effect", [&](Line& line) { layer.effect.emplace().type = line.Word(); }},
        {"property",
         [&](Line& line) {
             if (!layer.effect) line.Fail("The properties of an effect come after 'effect', which names it");
             const EffectValue type = line.OneOf<EffectValue>({{"number", EffectValue::number},
                                                               {"colour", EffectValue::colour},
                                                               {"text", EffectValue::text}});
             const std::string name = line.Word();
             layer.effect->properties.push_back(
                 {type, name, type == EffectValue::colour ? ReadEffectColour(line) : line.Rest()});
         }},
    };
}

void DescriptionReader::BeginSection(const std::string& header, int number) {
    const size_t blank = header.find(' ');
    section = header.substr(0, blank);
    const Name name(blank == std::string::npos ? "" : Trimmed(header.substr(blank)), path, number);
    const std::map<std::string, std::function<void()>> sections = {
        {"game", [&] { BeginGame(); }},
        {"options", [&] { BeginOptions(); }},
        {"language", [&] { BeginLanguage(name); }},
        {"sprite", [&] { BeginSprite(Add(game.sprites, name)); }},
        {"background", [&] { BeginBackground(Add(game.backgrounds, name), false); }},
        {"tileset", [&] { BeginBackground(Add(game.backgrounds, name), true); }},
        {"font", [&] { BeginFont(Add(game.fonts, name)); }},
        {"sound", [&] { BeginSound(Add(game.sounds, name)); }},
        {"audio-group", [&] { Add(game.audioGroups, name), keys.clear(); }},
        {"shader", [&] { BeginShader(Add(game.shaders, name)); }},
        {"effect",
         [&] {
             keys = {{"info", Code(Add(game.effects, name).info)}};
         }},
        {"curve", [&] { keys = CurveKeys(Add(game.curves, name)); }},
        {"sequence", [&] { keys = SequenceKeys(Add(game.sequences, name)); }},
        {"track", [&] { keys = BeginTrack(game.sequences, name); }},
        {"extension", [&] { BeginExtension(Add(game.extensions, name)); }},
        {"path", [&] { BeginPath(Add(game.paths, name)); }},
        {"timeline", [&] { BeginTimeline(Add(game.timelines, name)); }},
        {"object", [&] { BeginObject(Add(game.objects, name)); }},
        {"script", [&] { BeginScript(Add(game.scripts, name)); }},
        {"global-code", [&] { BeginScript(Add(game.globalCode, name)); }},
        {"game-end-code", [&] { BeginScript(Add(game.gameEndCode, name)); }},
        {"room", [&] { BeginRoom(Add(game.rooms, name)); }},
        {"tag", [&] { BeginTag(Add(game.tags, name)); }},
        {"view", [&] { BeginView(CurrentRoom(name).views.emplace_back()); }},
        {"layer", [&] { BeginLayer(Add(CurrentRoom(name).layers, name)); }},
    };
    const auto found = sections.find(section);
    if (found == sections.end()) throw PackError(name.Place() + "There is no section [" + section + "]");
    found->second();
}

// --- lines ------------------------------------------------------------------------------------------------

void DescriptionReader::FinishLine() {
    if (!line) return;
    const auto found = keys.find(line->key);
    if (found == keys.end()) {
        std::string known;
        for (const auto& [key, read] : keys)
            known += (known.empty() ? "" : ", ") + key;
        line->Fail(section.empty() ? "The first section has not begun"
                                   : "[" + section + "] has no '" + line->key + "'; it may have " + known);
    }
    found->second(*line);
    line->CheckFinished();
    line.reset();
}

// By the functions for it, or by the keys that gpu_set_state has.
bool SetsFilter(std::string_view line) {
    constexpr std::string_view NAMES[] = {"texfilter", "tex_filter", "mip_filter",
                                          "minfilter", "magfilter",  "mipfilter"};
    const std::string_view code = line.substr(0, line.find(';')); // the rest is for the reader
    return std::ranges::any_of(NAMES, [&](std::string_view name) { return code.find(name) != code.npos; });
}

void DescriptionReader::ReadLine(const std::string& text, int number) {
    const std::string trimmed = Trimmed(text);
    if (trimmed.empty() || trimmed[0] == '#') return;
    if (line && (text[0] == ' ' || text[0] == '\t')) {
        // A filter on a layer can draw sprites smoothly by its options.
        const bool isFilter = section == "effect" && trimmed.find("filter") != std::string::npos;
        setsFilters = setsFilters || isFilter || SetsFilter(trimmed);
        return line->AddListing(number, trimmed);
    }

    FinishLine();
    if (trimmed.front() == '[' && trimmed.back() == ']')
        return BeginSection(trimmed.substr(1, trimmed.size() - 2), number);
    const size_t equals = trimmed.find('=');
    if (equals == std::string::npos)
        throw PackError(SourceText("", path, number).Place() +
                        "This is neither a [section] nor 'key = value'");
    line.emplace(path, number, Trimmed(trimmed.substr(0, equals)), Trimmed(trimmed.substr(equals + 1)));
}

GameBuilder DescriptionReader::Read() {
    std::ifstream stream(path);
    if (!stream) throw PackError("Cannot read " + path);
    game.sources.push_back(path);
    int number = 0;
    for (std::string text; std::getline(stream, text);)
        ReadLine(text, ++number);
    FinishLine();
    FinishDescription(game, centredSprites, game.options.smooth || setsFilters);
    return std::move(game);
}

} // namespace

GameBuilder ReadDescription(const std::string& path) { return DescriptionReader(path).Read(); }

} // namespace packer

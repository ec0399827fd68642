// A game, described the way its developer thinks of it: sprites, objects with their events, rooms with their
// layers. Resources refer to each other by name; Pack makes the data file that the engine plays.
//
//     packer::GameBuilder game;
//     game.sprites = {{.name = "spr_ball", .frames = {packer::DrawPicture({"##", "##"})}}};
//     game.objects = {{.name = "obj_ball", .sprite = "spr_ball", .events = {{.on = "Step", .code = "..."}}}};
//     game.rooms = {{.name = "room_start",
//                    .layers = {{.name = "Balls", .instances = {{"obj_ball", 16, 16}}}}}};
//     std::vector<uint8_t> file = game.Pack();
//
// Everything has the value that a developer gets without asking for another one.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "packer/assembled_code.h"
#include "packer/image_blocks.h"
#include "packer/picture.h"

namespace packer {

// A text of the description. Those read from a file know their line, so that messages can name it.
struct SourceText {
    std::string text;
    std::string file;
    int line = 0;

    SourceText() = default;
    SourceText(const char* text) : text(text) {}
    SourceText(std::string text, std::string file = "", int line = 0)
        : text(std::move(text)), file(std::move(file)), line(line) {}

    bool Empty() const { return text.empty(); }
    std::string Place() const { return file.empty() ? "" : file + ":" + std::to_string(line) + ": "; }
};

using Name = SourceText;    // of another resource, or its number; empty for none
using Listing = SourceText; // bytecode, one instruction a line; see listing_assembler.h

// Code without a listing is looked up by its name among the game's code entries or compiled functions. Events
// must find theirs: "zvl_Object_obj_ball_Step_0". Rooms and instances may have some:
// "zvl_Room_room_start_Create", "zvl_Instance_room_start_100003_Create" and "..._PreCreate".

constexpr uint32_t OPAQUE_WHITE = 0xFFFFFFFF; // colours are blue, green, red from the top, alpha above them

// --- pictures ---------------------------------------------------------------------------------------------

struct NineSlice {
    int left = 0, top = 0, right = 0, bottom = 0;
    bool enabled = true;
    std::array<int, 5> tileModes{}; // left, top, right, bottom, centre
};

enum class CollisionShape { rectangle, precise, rotatedRectangle };
enum class BoxMode { automatic, fullImage, manual };

// A convex polygon, in pixels and clockwise. It is filled with the picture, which is repeated; without one
// with the gradient, which runs from its left to its right or out from its middle; else with the colour.
struct VectorShape {
    std::vector<std::pair<float, float>> corners;
    uint32_t colour = OPAQUE_WHITE;
    std::vector<uint32_t> gradient; // at even distances
    bool radial = false;
    Picture picture;
    float lineWidth = 0; // around it
    uint32_t lineColour = OPAQUE_WHITE;
    int masks = 0; // it is not seen itself, and so many of the next shapes are seen only through it
};

// The two texts as src/skeleton/README.md describes them, and the pages in the order of the atlas.
struct Skeleton {
    std::string json, atlas;
    std::vector<Picture> pages;
};

// Made of frames; or of shapes, frame by frame; or of a skeleton.
struct Sprite {
    Name name;
    std::vector<Picture> frames;
    int originX = 0, originY = 0;
    CollisionShape collision = CollisionShape::rectangle;
    bool maskPerFrame = true;
    int alphaTolerance = 0; // pixels up to this alpha are no part of the mask and the box
    BoxMode boxMode = BoxMode::automatic;
    PictureBounds box; // for the manual mode
    float speed = 30;
    bool speedPerGameFrame = false;
    std::optional<NineSlice> nineSlice;
    bool trimmed = false; // the pages keep only what can be seen
    std::vector<std::vector<VectorShape>> shapes;
    std::optional<Skeleton> skeleton;
    Name sequence; // of which it carries a copy, to tell when each frame is shown
};

// Tile 0 is the empty one. An animated tile shows its frames, which are numbers of other tiles, in turn.
struct TileGrid {
    int width = 16, height = 16;
    int borderX = 2, borderY = 2; // added around every tile, so that neighbours never shine through
    int64_t frameTime = 100000;   // microseconds
    std::vector<std::pair<int, std::vector<int>>> animations;
};

struct Background {
    Name name;
    Picture picture;
    std::optional<TileGrid> tiles;
};

struct Glyph {
    char32_t character = 0;
    Picture picture; // from the line's top to the character's lowest pixel
    int shift = 0;   // to the next character
    int offset = 0;
    std::vector<std::pair<char32_t, int>> kerning; // by the character before
    int above = 0; // by so many pixels the picture begins above the line's top
};

// Either baked from a font file, or made of glyphs.
struct Font {
    Name name;
    std::string file;
    std::string faceName; // the file's own when empty
    float size = 12;      // points
    bool bold = false, italic = false;
    bool smooth = true;
    int first = 32, last = 126;
    std::string moreCharacters; // UTF-8, beyond that range
    std::vector<Glyph> glyphs;
    float scaleX = 1, scaleY = 1;
    int ascenderOffset = 0, ascender = 0;
};

// --- shaders ---------------------------------------------------------------------------------------------

// Its stages are listings of their own kind, see shader_assembler.h. With one stage alone, that is no listing
// but what its compiler had to complain about.
struct Shader {
    Name name;
    Listing vertex, pixel;
    bool columnMajor = true; // how its code expects matrices
};

// What a filter or an effect is called and which parameters it has, in JSON.
struct EffectDescription {
    Name name;
    Listing info;
};

// --- objects ----------------------------------------------------------------------------------------------

// `on` names the event as the engine does: "Create", "Step", "Alarm 3", "Collision obj_wall", "KeyPress
// Space", "Other 10". Some have names of their own, such as "EndStep", "DrawGui" and "RoomStart".
struct Event {
    SourceText on;
    Listing code;
};

struct ObjectPhysics {
    int shape = 1; // 0 circle, 1 box, 2 polygon
    std::vector<std::pair<float, float>> points;
    bool sensor = false, awake = true, kinematic = false;
    int group = 0;
    float density = 0.5f, restitution = 0.1f, friction = 0.2f;
    float linearDamping = 0.1f, angularDamping = 0.1f;
};

struct Object {
    Name name;
    Name sprite, mask, parent;
    bool visible = true, solid = false, persistent = false, managed = false;
    int depth = 0;
    std::vector<Event> events;
    std::optional<ObjectPhysics> physics;
};

enum class ExtensionType { text = 1, number = 2 };
struct ExtensionFunction {
    std::string name, symbol; // for game code, and in the library
    ExtensionType result = ExtensionType::number;
    std::vector<ExtensionType> arguments;
};
struct ExtensionFile {
    std::string name;
    std::string initialiser, finaliser; // scripts, or functions of the package
    std::vector<ExtensionFunction> functions;
};
struct Extension {
    Name name;
    std::vector<ExtensionFile> files;
};

struct PathPoint {
    float x = 0, y = 0, speed = 100;
};
struct Path {
    Name name;
    std::vector<PathPoint> points;
    bool smooth = false, closed = true;
    int precision = 4;
};

struct Moment {
    int step = 0;
    Listing code;
};
struct Timeline {
    Name name;
    std::vector<Moment> moments;
};

struct Script {
    Name name;
    Listing code;
    bool constructor = false;
};

// --- curves and sequences ---------------------------------------------------------------------------------

enum class CurveShape { linear, smooth, bezier };
struct CurvePoint {
    float x = 0, value = 0;
    float inX = 0, inY = 0, outX = 0, outY = 0; // the handles of a Bezier curve, from the point
};
struct CurveChannel {
    std::string name;
    std::vector<CurvePoint> points;
    CurveShape shape = CurveShape::linear;
    int iterations = 16;
};
struct Curve {
    Name name;
    std::vector<CurveChannel> channels;
};

struct Key {
    float frame = 0, length = 1;
    std::vector<double> values; // one for each row of a number; a colour, a frame or a truth
    Name resource;              // sprite, sound, sequence, object or font; of numbers and colours a curve
    bool stretch = false;
    std::optional<Curve> curve; // one of its own
    std::string text;
    bool wraps = false;
    int alignment = 0;
    bool loops = true; // a sound
};

// clang-format off
enum class TrackKind {
    graphic, audio, real, colour, truth, string, sequence, clip, mask, subject, group, spriteFrames, instance, text
};
// clang-format on

// The engine turns lists of tracks round: the first one here is drawn last, over the others.
struct Track {
    TrackKind kind = TrackKind::real;
    std::string
        name; // of a number or colour, what it is for the track above: "position", "blend_multiply" ...
    std::vector<Key> keys;
    std::vector<Track> tracks;
    bool interpolated = true, applyOnce = false, visible = true, enabled = true;
    int traits = 0;
    std::optional<int>
        link; // the track whose keys it shares; all of the file are counted, those of sprites first
    std::vector<Curve> curves;
};

enum class Playback { once, loop, bounce };
enum class SequenceEventKind { create, destroy, cleanUp, step, beginStep, endStep, system };
struct SequenceMessage {
    float frame = 0;
    std::vector<std::string> texts;
};
struct SequenceMoment {
    float frame = 0;
    Name script;
};

struct Sequence {
    Name name;
    float length = 60;
    Playback playback = Playback::once;
    float speed = 60;
    bool speedPerGameFrame = false;
    int originX = 0, originY = 0;
    float volume = 1;
    std::vector<Track> tracks;
    std::vector<SequenceMessage> messages;
    std::vector<SequenceMoment> moments;
    std::vector<std::pair<SequenceEventKind, Name>> events; // scripts
};

// --- rooms ------------------------------------------------------------------------------------------------

struct Instance {
    Name object;
    int x = 0, y = 0;
    int id = 0; // 0 takes the next free one
    float scaleX = 1, scaleY = 1, angle = 0;
    float imageSpeed = 1;
    int imageIndex = 0;
    uint32_t colour = OPAQUE_WHITE;
    Listing creationCode, preCreationCode;
};

struct BackgroundElement {
    Name sprite;
    bool visible = true, foreground = false;
    bool tiledX = false, tiledY = false, stretched = false;
    uint32_t colour = OPAQUE_WHITE;
    float imageIndex = 0;
    std::optional<float> speed; // the sprite's when not given
    bool speedPerGameFrame = false;
};

struct SpriteElement {
    Name sprite;
    int x = 0, y = 0;
    std::string name;
    float scaleX = 1, scaleY = 1, angle = 0;
    uint32_t colour = OPAQUE_WHITE;
    float imageIndex = 0;
    std::optional<float> speed; // the sprite's when not given
    bool speedPerGameFrame = true;
};

struct SequenceElement {
    int sequence = 0;
    int x = 0, y = 0;
    std::string name;
    float scaleX = 1, scaleY = 1, angle = 0;
    uint32_t colour = OPAQUE_WHITE;
    float head = 0, speed = 1;
    bool speedPerGameFrame = true;
};

// A piece of a picture, placed freely: of a sprite on a layer, of a background in a room without layers,
// which alone uses the depth.
struct FreeTile {
    Name picture;
    int x = 0, y = 0;
    int left = 0, top = 0, width = 16, height = 16;
    int depth = 1000000;
    float scaleX = 1, scaleY = 1;
    uint32_t colour = OPAQUE_WHITE;
};

constexpr uint32_t TILE_MIRROR = 1u << 28, TILE_FLIP = 1u << 29, TILE_ROTATE = 1u << 30;
struct Tilemap {
    Name tileset;
    int width = 0; // in cells
    std::vector<uint32_t> cells;
};

enum class EffectValue { number, colour, text };
struct EffectProperty {
    EffectValue type = EffectValue::number;
    std::string name, value;
};
struct LayerEffect {
    std::string type;
    std::vector<EffectProperty> properties;
    bool enabled = true;
};

// What a layer holds is of one kind: instances, one background, one tilemap, or sprites, tiles and sequences.
struct Layer {
    Name name;
    std::optional<int> depth; // 100 below the layer before it when left out
    bool visible = true;
    float x = 0, y = 0, speedX = 0, speedY = 0;
    std::optional<LayerEffect> effect;
    std::vector<Instance> instances;
    std::optional<BackgroundElement> background;
    std::optional<Tilemap> tilemap;
    std::vector<SpriteElement> sprites;
    std::vector<FreeTile> tiles;
    std::vector<SequenceElement> sequences;
};

struct View {
    int x = 0, y = 0, width = 640, height = 480;
    int portX = 0, portY = 0, portWidth = 640, portHeight = 480;
    Name follow; // an object
    int borderX = 32, borderY = 32, speedX = -1, speedY = -1;
    bool visible = true;
};

// One of the eight backgrounds of a room without layers.
struct RoomBackground {
    Name background;
    bool visible = true, foreground = false;
    int x = 0, y = 0, speedX = 0, speedY = 0;
    bool tiledX = true, tiledY = true, stretched = false;
};

struct RoomPhysics {
    float gravityX = 0, gravityY = 10;
    float pixelsToMetres = 0.1f;
};

struct Room {
    Name name;
    std::string caption;
    int width = 640, height = 480;
    std::optional<int> speed; // the game's when not given; games with layers have that one for all rooms
    bool persistent = false;
    uint32_t colour = 0;
    bool showColour = true;
    Listing creationCode;
    std::vector<Layer> layers;
    std::vector<View> views;
    bool clearsViews = false, clearsDisplay = true;
    std::optional<RoomPhysics> physics;
    std::vector<int> sequences;

    // Rooms without layers.
    std::vector<Instance> instances;
    std::vector<RoomBackground> backgrounds;
    std::vector<FreeTile> tiles;
};

// --- the game ---------------------------------------------------------------------------------------------

struct Options {
    bool fullScreen = false;
    bool resizable = false, borderless = false; // the window
    bool verticalSync = false;
    bool smooth = false;    // pictures are drawn smoothly when they are not drawn pixel by pixel
    bool keepAspect = true; // with bars where the window has other proportions
    bool audio = true;
    bool showCursor = true;
    bool altEnterSwitchesFullScreen = true;
    bool freezeWhenInactive = false;
    bool errorsEndGame = false;
    bool inclusiveBoxes = false;
    bool fileSandboxOff = false;
    bool copyOnWriteArrays = true;
    uint32_t windowColour = 0; // of the bars beside the picture
    std::vector<std::pair<std::string, std::string>> constants;
};

enum class SoundKind {
    streamed = 100, // Ogg Vorbis, in a file of its own beside the data file
    uncompressed,   // WAV
    compressed,     // Ogg Vorbis, decoded while it plays
    decoded,        // Ogg Vorbis, decoded when it is loaded
};

struct Sound {
    Name name;
    std::vector<uint8_t> data; // the whole WAV or Ogg file
    SoundKind kind = SoundKind::uncompressed;
    float gain = 1;
    Name group;           // the first one when empty
    std::string fileName; // made from the name when empty
};

struct AudioGroup {
    Name name;
};

struct SideFile {
    std::string name;
    std::vector<uint8_t> bytes;
};

struct Language {
    std::string name, region;
    std::vector<std::string> texts; // one for each id of the game's languageTexts
};

struct EmbeddedImage {
    std::string name;
    Picture picture;
};

struct Tag {
    Name name;
    std::vector<Name> assets; // of any kind
};

struct GameBuilder {
    std::string name = "Game"; // also the folder of its saved files
    std::string caption;       // the name when empty
    std::string configuration = "Default";
    int gameId = 0;
    int windowWidth = 0, windowHeight = 0; // when 0 the first room's views together, or its size
    std::optional<float> speed;            // steps a second; 60 when not given, 30 without layers
    // False: a game of the older kind, whose rooms have backgrounds and tiles of their own.
    bool layers = true;
    bool debuggerOff = false;
    // Whoever writes the data file is to put that beside it. Games that are read from a description have it.
    bool debugInformation = false;
    bool builtInSplash = false;
    bool roamingSaveArea = false;
    Options options;
    std::vector<std::string> languageTexts;
    std::vector<Language> languages;

    std::vector<Sprite> sprites;
    std::vector<Background> backgrounds;
    std::vector<Font> fonts;
    std::vector<Shader> shaders;
    std::vector<EffectDescription> effects;
    std::vector<Path> paths;
    std::vector<Timeline> timelines;
    std::vector<Curve> curves;
    std::vector<Sequence> sequences;
    std::vector<Object> objects;
    std::vector<Room> rooms; // played in this order
    std::vector<EmbeddedImage> embeddedImages;
    std::vector<Extension> extensions;
    std::vector<Sound> sounds;
    std::vector<AudioGroup> audioGroups; // the first is always loaded
    std::vector<Tag> tags;

    std::vector<Script> scripts;
    std::vector<Script> globalCode;  // runs once before the first room
    std::vector<Script> gameEndCode; // runs once before the game ends
    std::vector<AssembledCode> code; // entries that events and scripts find by their names

    // A compiled game brings no bytecode: its functions, in the order in which the program has them.
    std::vector<std::string> compiledFunctions;

    ImageFormat pageFormat = ImageFormat::png;
    int largestPage = 2048;

    std::vector<std::string>
        sources; // the author's files that it was read from: nothing is written over them

    // Throws a PackError that names what is wrong, and where.
    std::vector<uint8_t> Pack() const;
    std::vector<uint8_t>
    PackDebugInformation() const;                // sources and lines: the data file's name with ".wzdebug"
    std::vector<SideFile> PackSideFiles() const; // to lie beside the data file: audio groups, streamed sounds
};

} // namespace packer

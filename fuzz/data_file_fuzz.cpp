// Games whose data file is damaged, from loading them through their first frames and rooms. The input is a
// list of edits, whose first one also chooses between a game with layers and one without.
#include "audio/audio.h"
#include "damage.h"
#include "graphics/device/device.h"
#include "graphics/view/view.h"
#include "host/os/process.h"
#include "object/objects.h"
#include "packer/game_builder.h"
#include "room/rooms.h"
#include "runner/frame/frame_loop.h"
#include "runner/frame/room_switching.h"
#include "runner/loading/chunks.h"
#include "runner/loading/game_data_file.h"
#include "runner/loading/game_files.h"
#include "runner/start_up.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/scripts.h"
#include "sequence/curves.h"
#include "sequence/sequence_loading.h"
#include "support/fake_clock.h"
#include "support/gpu_recorder.h"
#include "support/shader_listings.h"
#include "support/wave_file.h"

namespace {

// Every kind of track, with curves, links and nesting.
void AddSequences(packer::GameBuilder& game) {
    using enum packer::TrackKind;
    using packer::Track;
    const packer::Curve curve{"crv",
                              {{"x", {{0, 0}, {1, 5}}, packer::CurveShape::smooth, 2},
                               {"y", {{0, 0}, {1, 5}}, packer::CurveShape::bezier, 2}}};
    const Track position{real, "position", {{0, 2, {}, "crv"}, {2, 1, {3, 4}, {}, true}}};
    const Track tint{colour, "blend_multiply", {{.length = 2, .curve = curve}}};
    const Track picture{graphic,
                        "",
                        {{0, 4, {}, "spr_timed"}},
                        {position, {real, "image_speed", {{0, 1, {2}}, {1, 1, {1}}}}}};
    const Track panel{
        graphic,
        "",
        {{0, 1, {}, "spr_slices", true}, {1, 1, {}, "spr"}},
        {tint, {real, "rotation", {{0, 1, {0}}, {1, 1, {90}}}}, {real, "image_index", {{0, 1, {1}}}}}};
    const Track words{text,
                      "",
                      {{.length = 4, .resource = "fnt", .text = "ab ab ab", .wraps = true}},
                      {{real, "frame_size", {{0, 1, {8, 4}}}}, tint}};
    game.curves = {curve};
    game.sequences = {
        {.name = "seq",
         .length = 4,
         .playback = packer::Playback::bounce,
         .tracks = {{sequence, "", {{0, 4, {}, "seq_inner"}}},
                    {instance, "", {{0, 4, {}, "obj_parent"}}, {{.name = "scale", .link = 4}}}},
         .messages = {{0, {"hello"}}},
         .moments = {{0, "scr"}},
         .events = {{packer::SequenceEventKind::step, "scr"}}},
        {.name = "seq_inner",
         .length = 2,
         .playback = packer::Playback::loop,
         .tracks = {position,
                    panel,
                    {clip, "", {}, {{mask, "", {}, {picture}}, {subject, "", {}, {words}}}},
                    {.kind = group,
                     .tracks = {{audio, "", {{0, 4, {}, "snd"}}}, {truth, "", {{}}}, {string, "", {{}}}},
                     .curves = {curve}}}},
        {.name = "seq_frames",
         .length = 2,
         .playback = packer::Playback::loop,
         .tracks = {{spriteFrames, "", {{0, 1, {0}}, {1, 1, {1}}}}},
         .messages = {{0, {"step"}}}}};
    game.sprites.push_back({.name = "spr_timed", .frames = game.sprites[0].frames, .sequence = "seq_frames"});
    game.objects[0].sprite = "spr_timed";
}

// Something of everything that a data file can hold.
packer::GameBuilder MakeGame(bool layers) {
    using packer::DrawPicture;
    packer::GameBuilder game{.layers = layers};
    game.extensions = {
        {"ext", {{"ext.zvl", "", "", {{"ext_call", "Call", {}, {packer::ExtensionType::text}}}}}}};
    const packer::Picture picture = DrawPicture({"##.#", ".###", "####"});
    game.options.constants = {{"VersionMajor", "1"}};
    game.languageTexts = {"hello"};
    game.languages = {{"English", "US", {"Hello"}}};
    game.sprites = {
        {.name = "spr", .frames = {picture, picture}, .collision = packer::CollisionShape::precise},
        {.name = "spr_slices", .frames = {picture}, .nineSlice = packer::NineSlice{1, 1, 1, 1}},
        {.name = "spr_shapes",
         .shapes = {{{.corners = {{0, 0}, {4, 0}, {0, 4}}, .gradient = {0, 255}, .lineWidth = 1}}}}};
    game.sounds = {{"snd", WaveFile({0, 9000, 0, -9000}, 8000)}};
    game.audioGroups = {{"always"}};
    game.shaders = {GreyShader("_filter_grey_shader")};
    game.effects = {
        {"_filter_grey",
         R"({"name": "_filter_grey", "type": "filter", "parameters": [{"name": "tint", "type": "float", "elements": 4}]})"}};
    game.tags = {{"tag", {"spr", "obj"}}};
    game.backgrounds = {
        {.name = "bg", .picture = picture},
        {.name = "tiles", .picture = picture, .tiles = packer::TileGrid{.width = 2, .height = 2}}};
    game.fonts = {{.name = "fnt", .glyphs = {{U'a', picture, 5}, {U'b', picture, 5, 0, {{U'a', 1}}}}}};
    game.paths = {{.name = "pth", .points = {{0, 0}, {10, 0}, {10, 10}}, .smooth = true}};
    game.timelines = {{.name = "tml", .moments = {{1, "exit.i"}, {5, "exit.i"}}}};
    game.scripts = {{"scr", "arguments 1\npush.v argument0\nret.v"}};
    game.objects = {{.name = "obj_parent", .solid = true, .events = {{"Collision obj_parent", "exit.i"}}},
                    {.name = "obj",
                     .sprite = "spr",
                     .parent = "obj_parent",
                     .persistent = true,
                     .events = {{"Create", "push.i.e 1\npop.v.i self.a"}, {"Step", "call.i scr 0\npopz.v"}}}};
    game.embeddedImages = {{"image", picture}};
    packer::Room room{.name = "room", .width = 32, .height = 24, .creationCode = "exit.i"};
    room.views = {{.width = 32, .height = 24, .portWidth = 32, .portHeight = 24, .follow = "obj"}};
    if (layers) {
        room.layers = {
            {.name = "Instances", .instances = {{"obj", 1, 2}, {"obj_parent", 3, 4}}},
            {.name = "Background", .background = packer::BackgroundElement{.sprite = "spr", .tiledX = true}},
            {.name = "Map", .tilemap = packer::Tilemap{"tiles", 2, {1, 0, 1, 1}}},
            {.name = "Assets",
             .effect = {{"_filter_grey", {{packer::EffectValue::colour, "tint", "#FF00FF00"}}}},
             .sprites = {{.sprite = "spr"}, {.sprite = "spr_slices", .scaleX = 2}, {.sprite = "spr_shapes"}},
             .tiles = {{.picture = "spr"}}}};
        AddSequences(game);
        room.layers.push_back(
            {.name = "Sequences", .sprites = {{.sprite = "spr_timed"}}, .sequences = {{0}}});
    } else {
        room.instances = {{"obj", 1, 2}, {"obj_parent", 3, 4}};
        room.backgrounds = {{.background = "bg"}};
        room.tiles = {{.picture = "bg"}};
    }
    game.rooms = {room, room};
    game.rooms[1].name = "room_persistent";
    game.rooms[1].persistent = true;
    game.rooms[1].physics = packer::RoomPhysics();
    game.objects[1].physics = packer::ObjectPhysics{.shape = 2, .points = {{0, 0}, {4, 0}, {0, 4}}};
    return game;
}

const std::vector<uint8_t>& GetGame(bool layers) {
    static const std::vector<uint8_t> games[] = {MakeGame(false).Pack(), MakeGame(true).Pack()};
    return games[layers];
}

// Each chunk gets its share, however short it is. Sequences and their curves are by far the most intricate.
void Damage(std::vector<uint8_t>& file, const std::vector<Edit>& edits) {
    std::vector<std::span<uint8_t>> regions{file};
    for (const auto& [kind, contents] : Chunks_Read({file, "sound file"})) {
        const int shares = kind == "SEQN" ? 24 : kind == "ROOM" || kind == "SPRT" || kind == "ACRV" ? 6 : 1;
        if (contents.Remaining() >= 4)
            regions.insert(regions.end(), shares, {&file[contents.Begin()], contents.Remaining()});
    }
    for (const Edit& edit : edits)
        edit.Apply(regions[edit.region % regions.size()], 4);
}

// As game code would; tracks read the samples in their own way.
void EvaluateCurves() {
    for (const CAnimCurve* curve : AnimCurveTable.Places()) {
        if (!curve) continue;
        for (CAnimCurveChannel* channel : curve->channels)
            for (const float x : {0.0f, 0.4f, 1.0f})
                channel->Evaluate(x);
    }
}

// No event's code runs: it has a fuzz target of its own.
void Play(std::vector<uint8_t>& file) {
    constexpr int FRAMES = 6; // the longest sequence turns round after four
    HostFakeClock clock;
    Audio_Init(false, true); // while there are no sounds, so that no device is opened
    if (!Code_Load(file.data(), file.size()) || !LoadGameChunks(file.data(), file.size())) return;
    Code_ExecutionOff = true;
    Object_Prepare();
    Sequence_Prepare();
    Audio_Prepare();
    ResetRunState();
    GameRunning = true;
    const ErrorSuppression quiet;
    EvaluateCurves();
    StartGame();
    for (int frame = 0; frame < FRAMES; ++frame) {
        clock.Advance(16'667);
        Run_Step();
    }
    for (int room = std::min(Room_Count(), 3) - 1; room >= 0; --room) {
        SwitchRoom(room);
        Run_Step();
    }
    Run_EndGame();
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    Host_Start(0, nullptr, "fuzz");
    std::freopen("/dev/null", "w", stdout);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::vector<Edit> edits = ReadEdits(data, size);
    GameFile = GetGame(edits.empty() || edits[0].kind < 224);
    Damage(GameFile, edits);
    auto device = std::make_unique<GpuRecorder>();
    device->recording = false;
    GR_UseDevice(std::move(device));
    Runner_EarlyInit();
    GameDisplay.backBufferSize = GameDisplay.windowSize = {32, 24};
    ApplicationSurface.width = 32;
    ApplicationSurface.height = 24;
    GR_D3D_Setup(nullptr, 32, 24, 0);
    try {
        Play(GameFile);
    } catch (const WZZVLException&) {
    }
    Runner_Shutdown();
    Runner_ResetGlobals();
    return 0;
}

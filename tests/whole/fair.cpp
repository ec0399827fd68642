#include "whole/fair.h"

#include <filesystem>

#include "runner/loading/game_files.h"
#include "skeleton/walker.h"
#include "support/data_folder.h"
#include "support/shader_listings.h"
#include "support/wave_file.h"
#include "whole/game_code.h"

namespace {

using packer::Object;

// Numbers, as game code writes them.
constexpr int FACE_1 = 32769, TCP = 0, DATA = 3, CONNECTED = 4, GROWING = 1, TEXT = 13;
constexpr int RED = 0x0000FF, GREEN = 0x00FF00, GREY_OF_RED = 0x4C4C4C;
constexpr char WEB[] = "Other 62", NETWORK[] = "Other 68", SKELETON_EVENT[] = "Other 59",
               BROADCAST[] = "Other 76";

std::string Say(const Expression& text) { return Do("show_debug_message", {Expression("* ") + text}); }
Expression Text(const Expression& value) { return Ask("string", {value}); }
Expression Entry(const char* map, const char* key) { return Ask("ds_map_find_value", {Get(map), key}); }
Expression Arrived(const char* key) { return Entry("self.async_load", key); }

// The diary is a map, which a saved game leaves as it is.
Expression HasSeen(const char* sight) { return Ask("ds_map_exists", {Get("global.diary"), sight}); }
std::string See(const char* sight) {
    return If(HasSeen(sight), "", Do("ds_map_add", {Get("global.diary"), sight, 1}) + Say(sight));
}

// --- who stays all day ---

Object Visitor(const Visit& visit) {
    constexpr int PATIENCE = 120'000; // milliseconds for one day
    const std::string arrive =
        Set("global.day", Get("global.day") + 1) + Set("global.diary", Ask("ds_map_create")) +
        Set("global.closing", Get("builtin.current_time") + PATIENCE) +
        Set("global.music", Ask("audio_play_sound", {Asset("snd_organ"), 1, 1})) +
        Do("audio_play_sound", {Asset("snd_crowd"), 1, 1}) + Do("audio_group_load", {1});
    const std::string goHome =
        Say(Expression("end of day ") + Text(Get("global.day"))) +
        If(Is(Get("global.day"), "<", visit.days), Do("game_restart"), Do("game_end", {visit.exitCode}));
    const std::string look =
        If(Is(Ask("ds_map_size", {Get("global.diary")}), "==", int(SIGHTS.size())), goHome) +
        If(Is(Get("builtin.current_time"), ">", Get("global.closing")), Say("closed") + Do("game_end", {99}));
    return {.name = "obj_visitor",
            .persistent = true,
            .events = {{"GameStart", arrive},
                       {"EndStep", look},
                       {WEB, If(Is(Arrived("status"), "<=", 0),
                                Do("ds_map_delete", {Get("global.orders"), Arrived("id")}))},
                       {"GameEnd", Do("ds_map_destroy", {Get("global.diary")})}}};
}

// --- the gate and the camp ---

Object Gate() {
    return {
        .name = "obj_gate",
        .events = {{"Step", If(Ask("gamepad_button_check", {0, FACE_1}),
                               See("pad") + Do("gamepad_set_vibration", {0, 1, 1}) + Do("room_goto_next"))}}};
}

// Saves with three coins, spends them, and has them back by loading. Only the file tells that it was saved.
Object Camp() {
    const std::string saveAndSpend =
        Do("game_save", {"camp.sav"}) + Set("self.coins", 0) + Do("game_load", {"camp.sav"});
    const std::string goOn = See("load") + Do("file_delete", {"camp.sav"}) + Do("room_goto_next");
    return {.name = "obj_camp",
            .sprite = "spr_walker",
            .events = {{"Create", Set("self.coins", 3)},
                       {"Step", If(Ask("file_exists", {"camp.sav"}), If(Is(Get("self.coins"), "==", 3), goOn),
                                   saveAndSpend)}}};
}

// --- the attractions ---

packer::ObjectPhysics Box(float half, float density) {
    return {.points = {{-half, -4}, {half, -4}, {half, 4}, {-half, 4}}, .density = density};
}

// It falls on the ground, and rings a bell as soon as that is loaded.
Object Weight() {
    const std::string ring = Do("audio_play_sound", {Asset("snd_bell"), 1, 0}) +
                             If(Ask("audio_is_playing", {Asset("snd_bell")}), See("bell"));
    return {.name = "obj_weight",
            .sprite = "spr_white",
            .events = {{"Collision obj_ground", See("collision")},
                       {"Step", If(Ask("audio_group_is_loaded", {1}), If(HasSeen("bell"), "", ring))}},
            .physics = Box(4, 1)};
}

// The music has played since the gate.
Object Organ() {
    return {.name = "obj_organ",
            .events = {{"Step", If(Is(Ask("audio_sound_get_track_position", {Get("global.music")}), ">", 0),
                                   See("music"))}}};
}

Object Fountain() {
    const std::string fill =
        Do("physics_particle_group_begin", {0, 0, 100, 60, 0, 0, 0, 0, 0xFF0000, 1, 1, 0}) +
        Do("physics_particle_group_box", {20, 20}) + Set("self.water", Ask("physics_particle_group_end"));
    return {.name = "obj_fountain",
            .events = {{"Create", fill},
                       {"Step", If(Is(Ask("physics_particle_group_get_vel_y", {Get("self.water")}), ">", 0),
                                   See("liquid"))}}};
}

// Systems and types outlive a restart, so it clears them away, as it must in any game.
Object Fireworks() {
    const Expression sky = Get("self.sky"), spark = Get("self.spark");
    const std::string light = Set("self.sky", Ask("part_system_create_layer", {"Attractions", 0})) +
                              Set("self.spark", Ask("part_type_create")) +
                              Do("part_type_life", {spark, 5, 10}) +
                              Set("self.rocket", Ask("part_emitter_create", {sky})) +
                              Do("part_emitter_region", {sky, Get("self.rocket"), 100, 150, 30, 50, 0, 0}) +
                              Do("part_emitter_stream", {sky, Get("self.rocket"), spark, 5}) +
                              Do("effect_create_above", {3, 120, 60, 0, RED});
    return {.name = "obj_fireworks",
            .events = {{"Create", light},
                       {"Step", If(Is(Ask("part_particles_count", {sky}), ">", 10), See("particles"))},
                       {"CleanUp", Do("part_system_destroy", {sky}) + Do("part_type_destroy", {spark})}}};
}

// The parade brings a skeleton along, and a sound.
packer::Sequence Parade() {
    using enum packer::TrackKind;
    return {.name = "seq_parade",
            .length = 20,
            .playback = packer::Playback::loop,
            .speed = 1,
            .speedPerGameFrame = true,
            .tracks = {{instance, "", {{0, 20, {}, "obj_dancer"}}},
                       {graphic, "", {{0, 20, {}, "spr_white"}}},
                       {audio, "", {{0, 20, {}, "snd_crowd"}}}},
            .messages = {{3, {"drum"}}}};
}

Object Dancer() {
    return {.name = "obj_dancer",
            .sprite = "spr_walker",
            .events = {
                {"Create", Do("skeleton_animation_set", {"walk"})},
                {SKELETON_EVENT, If(Is(Entry("builtin.event_data", "name"), "==", "step"), See("skeleton"))},
                {BROADCAST, If(Is(Entry("builtin.event_data", "message"), "==", "drum"), See("sequence"))}}};
}

// Draws a red square through a shader, and looks at that and at the white one on the tinted layer.
Object Mirror() {
    const auto shows = [](int x, int y, int colour) {
        return Is(Ask("surface_getpixel", {Get("builtin.application_surface"), x, y}), "==", colour);
    };
    return {.name = "obj_mirror",
            .events = {{"Draw", Do("shader_set", {Asset("shd_grey")}) +
                                    Do("draw_sprite_ext", {Asset("spr_white"), 0, 0, 0, 1, 1, 0, RED, 1}) +
                                    Do("shader_reset")},
                       {"DrawGui", If(shows(4, 4, GREY_OF_RED), See("shader")) +
                                       If(shows(14, 4, GREEN), See("effect"))}}};
}

// Orders by a socket and on the web. A third order, kept in global.orders, still waits when the day ends.
Object Customer() {
    const Expression line = Get("self.line"), order = Get("self.order"), port = Get("global.port");
    const Expression kiosk = Expression("http://127.0.0.1:") + Text(port);
    const std::string call =
        Set("self.line", Ask("network_create_socket", {TCP})) + Set("self.heard", "") +
        Do("network_connect_raw_async", {line, "127.0.0.1", port}) +
        Do("ds_map_add", {Get("global.orders"), Ask("http_get", {kiosk + WAITING_ORDER}), 1}) +
        Set("self.request", Ask("http_get", {kiosk}));
    const Expression lineEnd = Ask("chr", {13}) + Ask("chr", {10});
    const std::string speak =
        Set("self.order", Ask("buffer_create", {1, GROWING, 1})) +
        Do("buffer_write", {order, TEXT, Expression("one, please") + lineEnd + lineEnd}) +
        Do("network_send_raw", {line, order, Ask("buffer_tell", {order})}) + Do("buffer_delete", {order});
    const std::string listen =
        Set("self.heard", Get("self.heard") + Ask("buffer_read", {Arrived("buffer"), TEXT})) +
        If(Ask("string_pos", {KIOSK_ANSWER, Get("self.heard")}), See("socket"));
    const std::string collect = If(Is(Arrived("result"), "==", KIOSK_ANSWER), See("request"));
    return {.name = "obj_customer",
            .events = {{"Create", call},
                       {NETWORK, If(Is(Arrived("type"), "==", CONNECTED), speak) +
                                     If(Is(Arrived("type"), "==", DATA), listen)},
                       {WEB, If(Is(Arrived("id"), "==", Get("self.request")),
                                If(Is(Arrived("status"), "==", 0), collect))},
                       {"CleanUp", Do("network_destroy", {line})}}};
}

// --- the whole ---

std::vector<packer::Sound> Sounds() {
    using enum packer::SoundKind;
    const auto ogg = [](const char* name) {
        return File_ReadWhole(
            (std::filesystem::path(Test_DataFolder() + "/../../audio/data") / name).lexically_normal());
    };
    return {{"snd_organ", ogg("low.ogg"), streamed},
            {"snd_crowd", ogg("stereo.ogg"), compressed},
            {"snd_bell", WaveFile(Sine(880, 80'000, 8000), 8000), uncompressed, 1, "later"}};
}

packer::Room Fairground() {
    const packer::LayerEffect green = {"_filter_tint", {{packer::EffectValue::colour, "tint", "#FF00FF00"}}};
    return {.name = "room_fairground",
            .layers = {{.name = "Mirrors", .instances = {{"obj_mirror"}}},
                       {.name = "Lanterns", .effect = green, .sprites = {{"spr_white", 10, 0}}},
                       {.name = "Attractions",
                        .instances = {{"obj_weight", 20, 98},
                                      {"obj_ground", 80, 108},
                                      {"obj_fountain"},
                                      {"obj_organ"},
                                      {"obj_fireworks"},
                                      {"obj_customer"}}},
                       {.name = "Street", .sequences = {{0, 50, 80}}}},
            .physics = packer::RoomPhysics{}};
}

// Each of them is the first of its kind, unless an earlier game has left something.
std::string TakeStock() {
    return Say(Expression("begins with ") + Text(Ask("variable_global_exists", {"day"})) +
               Text(Ask("ds_list_create")) + Text(Ask("buffer_create", {1, GROWING, 1})) +
               Text(Ask("part_type_create")) + Text(Ask("network_create_server", {TCP, 0, 1})));
}

} // namespace

packer::GameBuilder Fair(const Visit& visit) {
    packer::GameBuilder game{.name = visit.name};
    game.sprites = {{.name = "spr_white", .frames = {packer::Picture(8, 8, packer::OPAQUE_WHITE)}},
                    WalkerSprite()};
    game.audioGroups = {{"always"}, {"later"}};
    game.sounds = Sounds();
    game.shaders = {GreyShader("shd_grey"),
                    SpriteShader("_filter_tint_shader", "uniform tint, float4, cb0[0]",
                                 "mul r0.xyzw, r0.xyzw, cb0[0].xyzw")};
    game.effects = {{"_filter_tint", R"({"name": "_filter_tint", "type": "filter",
                         "parameters": [{"name": "tint", "type": "float", "elements": 4}]})"}};
    game.sequences = {Parade()};
    game.objects = {Visitor(visit),
                    Gate(),
                    Camp(),
                    Weight(),
                    Fountain(),
                    Organ(),
                    Fireworks(),
                    Dancer(),
                    Mirror(),
                    Customer(),
                    {.name = "obj_ground", .sprite = "spr_white", .physics = Box(80, 0)}};
    game.globalCode = {{"opening", TakeStock() + Set("global.day", 0) +
                                       Set("global.orders", Ask("ds_map_create")) +
                                       Set("global.port", visit.port)}};
    game.rooms = {
        {.name = "room_gate", .layers = {{.name = "People", .instances = {{"obj_visitor"}, {"obj_gate"}}}}},
        {.name = "room_camp", .layers = {{.name = "People", .instances = {{"obj_camp", 40, 60}}}}},
        Fairground()};
    for (packer::Room& room : game.rooms) {
        room.width = 160;
        room.height = 120;
    }
    return game;
}

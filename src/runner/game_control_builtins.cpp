// How game code ends, restarts, saves and paces the game, and what it may tell and ask the collector.
#include <algorithm>

#include "core/consoles.h"
#include "core/scoped_change.h"
#include "core/time/game_speed.h"
#include "debug/debugger.h"
#include "debug/upcalls.h"
#include "object/room_change_request.h"
#include "runner/builtin_tables.h"
#include "runner/program.h"
#include "runner/saves/game_saves.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/scripts.h"
#include "value/arguments.h"
#include "value/collector/collector.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

// --- end and restart ---

void EndGame(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    static bool ending = false; // the game's own last code may ask again
    result = RValue::Real(0);
    if (argc > 0) ExitCode = Arg_GetInt32(args, 0);
    if (ending) return;
    OutputConsole.Output("###game_end###%d\n", ExitCode);
    if (Debug_IsRestartPending()) return;
    const ScopedChange scope(ending, true);
    Script_RunGameEndCode();
    RoomChangeRequest = ROOM_CHANGE_END_GAME;
}

void RestartGame(RValue&, CInstance*, CInstance*, int, RValue*) { Runner_RequestRestart(); }

// --- saved games ---

template<void (*Action)(const char*)> void WithFile(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Action(Arg_GetString(args, 0));
}
template<bool (*Action)(int)> void WithBuffer(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Bool(Action(Arg_GetInt32(args, 0)));
}

// --- speed. Type 0 is frames a second, type 1 microseconds a frame ---

void GetSpeed(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const double rate = GameSpeed.rate;
    const bool microseconds = Arg_GetInt32(args, 0) != 0;
    result = RValue::Real(rate <= 0 ? 0 : microseconds ? 1e6 / rate : rate);
}

void SetSpeed(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const double value = Arg_GetReal(args, 0);
    const int type = Arg_GetInt32(args, 1);
    if (value < 0)
        Error_Raise("game_set_speed() - game time can't run backwards");
    else if (value == 0 || type == 0)
        GameSpeed_SetFPS(value);
    else if (type == 1)
        GameSpeed_SetFPS(1e6 / value);
}

// --- the collector ---

void Collect(RValue&, CInstance*, CInstance*, int, RValue*) { GC_Request(); }
void EnableCollector(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GC_SetEnabled(Arg_GetBool(args, 0));
}
void IsCollectorEnabled(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(GC_IsEnabled());
}
void SetTargetFrameTime(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GC_SetTargetFrameTime(std::max<int64_t>(Arg_GetInt64(args, 0), 0));
}
void GetTargetFrameTime(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Int64(GC_GetTargetFrameTime());
}

void GetStatistics(RValue& result, CInstance*, CInstance*, int, RValue*) {
    const GCStatistics statistics = GC_GetStatistics();
    Struct_NewValue(result);
    Struct_InitAsObject(result);
    const std::pair<const char*, double> members[] = {
        {"objects_touched", statistics.objectsTouched},
        {"objects_collected", statistics.objectsCollected},
        {"traversal_time", static_cast<double>(statistics.traversalTime)},
        {"collection_time", static_cast<double>(statistics.collectionTime)},
        {"gc_frame", statistics.frame},
        {"generation_collected", statistics.generationCollected},
        {"num_generations", GC_GENERATION_COUNT},
    };
    for (const auto& [name, number] : members)
        result.object->AddReal(name, number, PROPERTY_NORMAL);
    double counts[GC_GENERATION_COUNT];
    std::ranges::copy(statistics.objectsInGeneration, counts);
    ScopedValue list;
    Array_CreateFromReals(list, GC_GENERATION_COUNT, counts);
    result.object->Add("num_objects_in_generation", list, PROPERTY_NORMAL);
}

constexpr BuiltinRow ROWS[] = {
    {"game_end", EndGame, -1},
    {"game_restart", RestartGame, 0},
    {"game_save", WithFile<GameSave_SaveFile>, 1},
    {"game_save_buffer", WithBuffer<GameSave_SaveBuffer>, 1},
    {"game_load", WithFile<GameSave_LoadFile>, 1},
    {"game_load_buffer", WithBuffer<GameSave_LoadBuffer>, 1},
    {"game_set_speed", SetSpeed, 2},
    {"game_get_speed", GetSpeed, 2},
    {"gc_collect", Collect, 0},
    {"gc_enable", EnableCollector, 1},
    {"gc_is_enabled", IsCollectorEnabled, 0},
    {"gc_get_stats", GetStatistics, 0},
    {"gc_target_frame_time", SetTargetFrameTime, 1},
    {"gc_get_target_frame_time", GetTargetFrameTime, 1},
};

} // namespace

void Runner_RequestRestart() {
    RoomChangeRequest = ROOM_CHANGE_RESTART;
    Debug_PostEvent(DEBUG_EVENT_GAME, "Game restarted");
}

BuiltinTable GameControl_Builtins() { return ROWS; }

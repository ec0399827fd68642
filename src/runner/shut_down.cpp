// The end of a game, and the traces of it that must not reach the next one.
#include "audio/audio.h"
#include "core/start_value.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_tables.h"
#include "debug/debugger.h"
#include "debug/profiler.h"
#include "files/formats/high_scores.h"
#include "files/handles/open_files.h"
#include "graphics/device/device.h"
#include "graphics/images/gif_writing.h"
#include "graphics/textures/textures.h"
#include "graphics/vertex_buffers/vertex_formats.h"
#include "host/desktop/events.h"
#include "input/gestures/gestures.h"
#include "input/input_state.h"
#include "motion/planning_grids.h"
#include "network/async_events.h"
#include "network/buffer_requests.h"
#include "network/http/http_requests.h"
#include "network/sockets/socket_table.h"
#include "object/events.h"
#include "object/objects.h"
#include "object/time/time_sources.h"
#include "object/time/timelines.h"
#include "particle/particle_systems.h"
#include "physics/physics.h"
#include "rollback/rollback.h"
#include "room/effects/effect_infos.h"
#include "room/effects/layer_effects.h"
#include "room/rooms.h"
#include "runner/command_line.h"
#include "runner/frame/room_switching.h"
#include "runner/loading/game_files.h"
#include "runner/saves/game_saves.h"
#include "runner/start_up.h"
#include "runner/window/main_window.h"
#include "script/builtin_functions.h"
#include "script/builtin_variables.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/scripts.h"
#include "script/upcalls.h"
#include "sequence/sequences.h"
#include "sprite/backgrounds.h"
#include "sprite/sprites.h"
#include "system/extensions/extension_packages.h"
#include "system/video/video_player.h"
#include "text/fonts.h"
#include "text/text_drawing.h"
#include "value/collector/collector.h"
#include "value/collector/object_release.h"

void Runner_SaveFiles() {
    BufferAsync_Shutdown();
    Highscore_Save();
    FileText_CloseAll();
    FileBin_DropAll();
    Ini_Drop();
    FileSearch_Close();
}

namespace {

// They were meant for this game. Those that arrive from now on can tell the next one to end before it starts.
void DropMessages() {
    Host_SetEventHandler([](const HostEvent&) {});
    Runner_ProcessMessages();
}

// In this order. What a routine frees may still be looked at by those before it, never by those behind it.
constexpr void (*ENDS[])() = {
    // clang-format off
    FX_FreeAll,
    FX_ForgetInfos,
    Gif_FreeAll,
    Rollback_Reset,
    TimeSources_Free,
    Function_FreeAll,
    Room_Free,
    CInstance_FreeIdHash,
    FreeCarriedInstances,
    ObjectEventLists_Free,
    Object_Free,
    Physics_Shutdown,
    Particle_Shutdown,
    Sprite_FreeAll,
    VertexFormat_FreeAll,
    Background_Free,
    GR_Texture_FreeAll,
    Script_Free,
    Code_FreeList,
    Variable_FreeBuiltIns,
    Font_Free,
    Text_Free,
    TimeLine_FreeAll,
    Path_FreeAll,
    MPGrid_FreeAll,
    Extension_FreeAll,
    Runner_FreeGameData,
    GR_Shutdown,
    Runner_DestroyWindow,
    DropMessages,
    [] { Http_StopAll(); }, // nobody has to look at a window that does nothing
    AsyncEvent_FreeAll,
    Buffer_FreeAll,
    // clang-format on
};

void EndCollector() {
    GC_Shutdown();
    DS_FreeAll();
    if (!CommandLine.headless) GC_Collect();
    GC_ResetGenerations();
}

} // namespace

void Runner_Shutdown() {
    GC_SetGameRunning(false);
    try {
        // First of all, whatever goes wrong later. An error in the last events has left no file open.
        FileBin_CloseAll();
        Runner_SaveFiles();
        IO_Shutdown();
        Gesture_Shutdown();
        Sequence_FreeAll(); // while their voices, sprites and rooms are still there
        Audio_Shutdown();   // its threads read the data file and the buffers
        Video_Shutdown();
        Debug_Shutdown();
        Profiler::Free();
        Http_StopDownloads();
        FreeAllSockets();
        for (void (*end)() : ENDS)
            end();
        EndCollector();
    } catch (const WZZVLException& exception) {
        Exception_ReportUncaught(exception.Value());
    }
}

void Runner_ResetGlobals() {
    GameSave_DropQueuedLoad();
    Error_Reset();
    StartValue::PutAllBack();
    GC_Collect();
    WZObjectBase_FreePools();
}

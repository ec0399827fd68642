#include "runner/start_up.h"

#include "audio/audio.h"
#include "core/consoles.h"
#include "core/game_format.h"
#include "core/memory_manager.h"
#include "core/time/timing.h"
#include "debug/crash_dumps.h"
#include "debug/debugger.h"
#include "debug/upcalls.h"
#include "files/formats/high_scores.h"
#include "files/game_folders.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "host/desktop/events.h"
#include "input/input_state.h"
#include "object/objects.h"
#include "particle/particle_drawing.h"
#include "runner/command_line.h"
#include "runner/frame/frame_loop.h"
#include "runner/frame/room_switching.h"
#include "runner/loading/debug_information.h"
#include "runner/loading/game_data_file.h"
#include "runner/loading/game_files.h"
#include "runner/loading/game_header.h"
#include "runner/loading/game_options.h"
#include "runner/registration/function_registration.h"
#include "runner/registration/variable_tables.h"
#include "runner/window/main_window.h"
#include "runner/window/splash.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/link_record.h"
#include "script/reports/out_of_memory.h"
#include "script/scripts.h"
#include "script/variables.h"
#include "sequence/sequence_loading.h"
#include "skeleton/skeleton_sprite.h"
#include "sprite/backgrounds.h"
#include "sprite/sprites.h"
#include "system/extensions/extension_packages.h"
#include "value/collector/collector.h"

// --- without a game ----------------------------------------------------------------------------------------

void Runner_EarlyInit() {
    MemoryManager_Init();
    MemoryManager_SetOutOfMemoryHandler([](const char* message, bool) { Error_RaiseOutOfMemory(message); });
    try {
        Timing_Init();
        GR_Draw_InitCircleTable();
        Variable_RegisterBuiltIns();
        ChangedObjectList.Clear();
        DepthChangeList.Clear();
        Highscore_Reset();
        Camera_RegisterFunctions();
        Host_SetEventHandler(Runner_TakeEvent);
        Runner_ProcessMessages(); // while there is no window, buttons of gamepads count whoever has the focus
    } catch (const WZZVLException& exception) {
        Exception_ReportUncaught(exception.Value());
    }
}

// --- with one ----------------------------------------------------------------------------------------------

namespace {

constexpr int MAJOR = 1, MINOR = 0, BUILD = 0, REVISION = 0;
constexpr char BANNER[] = "\n***************************************\n"
                          "*     Wuzu Games Runner v%d.%d(%d)[r%d]    *\n"
                          "***************************************\t \n";

bool Fail(const std::string& message) {
    Runner_ShowMessage(message.c_str());
    return false;
}

bool ReadCode() {
    if (!Code_Load(GameFile.data(), GameFile.size())) return Fail(GameDataFault);
    if (!Header_CanNameFolder())
        return Fail("The game cannot start: its name, \"" + Header.projectName +
                    "\", cannot be the name of a folder");
    StartupConsole.Output("SavePrePend = %s\n", Runner_GetSaveDirectory().c_str());
    CrashDump_SetSaveArea(Runner_GetSaveDirectory());
    DebugInformation_Load(Run_GameFilePath);
    return true;
}

// What a game finds when it starts. Its name is known by now, and with it where its scores lie; its options
// are still to come and may set another colour.
void SetStartingState() {
    Highscore_Load();
    DefaultDrawColour = LayersEnabled ? 0xFFFFFFFF : 0xFF000000;
    GR_Draw_SetColourWord(DefaultDrawColour);
    if (LayersEnabled) MatrixStack_Clear();
}

bool CreateGameWindow() {
    const GameWindowHeader size = Header_GetWindow();
    ApplicationSurface.width = size.width;
    ApplicationSurface.height = size.height;
    return Runner_CreateMainWindow(size.width, size.height);
}

bool GR_D3D_Init() {
    StartupConsole.Output("GR_D3D_Init()\n");
    const GameWindowHeader header = Header_GetWindow();
    if (!GR_D3D_Setup(GameDisplay.window, header.width, header.height, header.flags)) return false;
    StartupConsole.Output("Background_InitTextures()\n");
    Background_InitTextures();
    StartupConsole.Output("Sprite_InitTextures()\n");
    Sprite_InitTextures();
    return true;
}

bool ShowSplash() {
    if (!CommandLine.headless) Splash_Show();
    return true;
}

bool StartDebugLink() {
    if (CommandLine.debugPort) Debug_InitRemoteInterface(*CommandLine.debugPort, CommandLine.debugWait);
    return true;
}

bool LoadGameData() {
    StartupConsole.Output("LoadGameData()\n");
    if (LoadGameChunks(GameFile.data(), GameFile.size())) return true;
    DebugConsole.Output("Failed to load the game\n");
    return GameDataFault.empty() ? false : Fail(GameDataFault);
}

// The data file of a compiled game names scripts and events, but their code is in the game's own program.
bool CheckCodeIsHere() {
    if (Game_IsCompiled() || GameCode.hasBytecode) return true;
    bool namesCode = Script_Count() > 0;
    for (const auto& entry : ObjectTable)
        namesCode = namesCode || entry.value->events.Count() > 0;
    return !namesCode ||
           Fail("The game cannot start: its code is not in the data file. This game needs its own program.");
}

template<auto Routine> bool Run() {
    Routine();
    return true;
}
bool Nothing() { return true; } // only the log's readers expect the step

struct Preparation {
    const char* logLine;
    bool (*run)();
    const char* failure;
};
constexpr Preparation PREPARATIONS[] = {
    {"Extension_Prepare() \n", Extension_Prepare, "Failed to prepare extension packages."},
    {"Script_Prepare() \n", Script_Prepare, "Failed to compile the scripts."},
    {"TimeLine_Prepare() \n", Nothing, ""},
    {"Object_Prepare() \n", Run<Object_Prepare>, ""},
    {"Room_Prepare() \n", Nothing, ""},
    {"", Sequence_Prepare, "Failed to prepare Sequences"},
};

bool PrepareGame() {
    Audio_Init(CommandLine.audioOff, GameOptions_Audio);
    ResetRunState();
    for (const Preparation& preparation : PREPARATIONS) {
        StartupConsole.Output("%s", preparation.logLine);
        if (!preparation.run()) return Fail(preparation.failure);
    }
    Audio_Prepare();
    StartupConsole.Output("InitGraphics() \n");
    RenderStates.PushState();
    StartupConsole.Output("Finished PrepareGame() \n");
    return true;
}

void ReportDamagedSkeletons() {
    if (SkeletonLoadErrors.count == 0) return;
    DebugConsole.Output(
        "Spine Errors Detected: %d errors found - last error:\n%s\n see console output for further errors\n",
        SkeletonLoadErrors.count, SkeletonLoadErrors.last.c_str());
}

struct StartStep {
    const char* logLine;
    bool (*run)();
};
constexpr StartStep START_STEPS[] = {
    {"", RunnerLoadGame},
    {"Get Resolution\n", ReadCode},
    {"", Run<SetStartingState>},
    {"Create Window\n", CreateGameWindow},
    {"Init Graphics\n", GR_D3D_Init},
    {"IO Init\n", Run<IO_Init>},
    {"Process Messages\n", Run<Runner_ProcessMessages>},
    {"Splash!\n", ShowSplash},
    {"Start Frame\n", Start_Frame},
    {"Part Create Textures\n", Run<Particle_CreateTextures>},
    {"Debug Init Remote Interface\n", StartDebugLink},
    {"VM Init\n", Nothing},
    {"Create Load Form\n", Nothing},
    {"Do The Work\n", LoadGameData},
    {"", CheckCodeIsHere},
    {"", Run<Temp_ArrayInit>},
    {"PrepareGame()\n", PrepareGame},
    {"Run_Start\n", Run<Run_Start>},
    {"", Run<Audio_PostSystemStatus>},
    {"", Run<ReportDamagedSkeletons>},
};

} // namespace

RunnerVersions Runner_GetVersions() {
    const char* game = GameFile.empty() ? nullptr : Header.displayName.c_str();
    return {MAJOR, MINOR, BUILD, "Zorvane", game, GameVersionMajor, GameVersionMinor};
}

bool Runner_Init() {
    StartupConsole.Output("Create Error Form\n");
    StartupConsole.Output(BANNER, MAJOR, MINOR, BUILD, REVISION);
    try {
        for (const StartStep& step : START_STEPS) {
            StartupConsole.Output("%s", step.logLine);
            if (!step.run()) return false;
        }
        return true;
    } catch (const WZZVLException& exception) {
        Exception_ReportUncaught(exception.Value());
    }
}

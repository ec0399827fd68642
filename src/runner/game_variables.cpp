#include "runner/game_variables.h"

#include <string>

#include "core/consoles.h"
#include "core/start_value.h"
#include "core/time/game_speed.h"
#include "debug/overlay.h"
#include "files/disk_paths.h"
#include "files/game_folders.h"
#include "host/os/folders.h"
#include "host/os/process.h"
#include "runner/frame/frame_loop.h"
#include "runner/loading/game_header.h"
#include "text/fonts.h"
#include "value/arguments.h"

namespace {

std::string WorkingDirectory;
const StartValue DirectoryAtStart(WorkingDirectory);

bool GetDebugMode(CInstance*, int, RValue& result) {
    result = RValue::Real(!GameHeader_DebuggerDisabled);
    return true;
}
bool GetGameId(CInstance*, int, RValue& result) {
    result = RValue::Real(Header.gameId);
    return true;
}
bool GetDisplayName(CInstance*, int, RValue& result) {
    result = RValue::String(Header.displayName.c_str());
    return true;
}
bool GetProjectName(CInstance*, int, RValue& result) {
    result = RValue::String(Header.projectName.c_str());
    return true;
}
bool GetWorkingDirectory(CInstance*, int, RValue& result) {
    result = RValue::String(WorkingDirectory.c_str());
    return true;
}
bool GetProgramDirectory(CInstance*, int, RValue& result) {
    result = RValue::String(Path_GetDirectory(Host_ProgramPath(), true).c_str());
    return true;
}

bool GetSaveDirectory(CInstance*, int, RValue& result) {
    result = RValue::String(Runner_GetSaveDirectory().c_str());
    return true;
}

bool GetFramesPerSecond(CInstance*, int, RValue& result) {
    result = RValue::Real(Run_FramesLastSecond);
    return true;
}
bool GetStepDelta(CInstance*, int, RValue& result) {
    result = RValue::Real(static_cast<double>(Run_StepDelta));
    return true;
}

bool GetFontPageSize(CInstance*, int, RValue& result) {
    result = RValue::Real(font_texture_page_size);
    return true;
}
bool SetFontPageSize(CInstance*, int, const RValue& value) {
    font_texture_page_size = Arg_GetInt32(&value, 0);
    return true;
}

bool GetTemporaryDirectory(CInstance*, int, RValue& result) {
    result = RValue::String((Host_TemporaryFolder() + "/").c_str());
    return true;
}

// If nothing but the work itself took time.
bool GetPossibleFramesPerSecond(CInstance*, int, RValue& result) {
    result = RValue::Real(DebugOverlay_FramesPerSecond());
    return true;
}

constexpr BuiltinVariableRow ROWS[] = {
    {"debug_mode", GetDebugMode},
    {"game_id", GetGameId},
    {"game_display_name", GetDisplayName},
    {"game_project_name", GetProjectName},
    {"game_save_id", GetSaveDirectory},
    {"working_directory", GetWorkingDirectory},
    {"program_directory", GetProgramDirectory},
    {"fps", GetFramesPerSecond},
    {"delta_time", GetStepDelta},
    {"temp_directory", GetTemporaryDirectory},
    {"fps_real", GetPossibleFramesPerSecond},
    {"font_texture_page_size", GetFontPageSize, SetFontPageSize},
};

} // namespace

BuiltinVariableTable Game_Variables() { return ROWS; }

void Variable_InitWorkingDirectory(const char* gameFile) {
    if (!WorkingDirectory.empty()) return;
    WorkingDirectory = Path_GetDirectory(gameFile, true);
    if (WorkingDirectory.empty()) return;
    const std::string rule(73, '#');
    StartupConsole.Output("%s\n", rule.c_str());
    StartupConsole.Output("####!!!!$$$$$$ pwd - %s\n", WorkingDirectory.c_str());
    StartupConsole.Output("%s\n", rule.c_str());
}

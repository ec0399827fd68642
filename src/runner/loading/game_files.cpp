#include "runner/loading/game_files.h"

#include <cstring>
#include <utility>

#include "core/consoles.h"
#include "files/game_folders.h"
#include "host/desktop/dialogs.h"
#include "host/os/files.h"
#include "host/os/process.h"
#include "runner/command_line.h"
#include "runner/game_variables.h"
#include "runner/loading/debug_information.h"
#include "runner/loading/game_header.h"
#include "runner/loading/game_options.h"
#include "runner/upcalls.h"
#include "runner/window/main_window.h"
#include "script/link_record.h"

std::vector<uint8_t> GameFile;

std::string Runner_GetExePath() { return Host_ProgramPath(); }

// --- reading -----------------------------------------------------------------------------------------------

std::vector<uint8_t> File_ReadWhole(const std::string& path) {
    std::vector<uint8_t> bytes;
    HostFile file;
    const HostFileInfo info = Host_GetFileInfo(path);
    if (info.folder || info.device || !file.Open(path, "rb")) return bytes;
    bytes.resize(static_cast<size_t>(info.size));
    size_t done = 0;
    if (!file.Read(bytes.data(), bytes.size(), done)) done = 0;
    bytes.resize(done);
    return bytes;
}

namespace {

std::string AskForGame() {
    const HostAnswer answer = Host_Ask({.kind = HostQuestionKind::openFile,
                                        .caption = "Which game shall be played?",
                                        .filters = {{"All Files (*.*)", "*.*"}}});
    return answer.accepted ? answer.text : "";
}

std::string ChooseGame() {
    if (LinkRecord.embeddedData) return Runner_GetExePath();
    if (!CommandLine.gameFile.empty()) return Host_FullPath(CommandLine.gameFile);
    if (CommandLine.headless) return "";
    return AskForGame();
}

std::vector<uint8_t> ReadGame(const std::string& path) {
    if (LinkRecord.embeddedData)
        return {LinkRecord.embeddedData, LinkRecord.embeddedData + LinkRecord.embeddedSize};
    StartupConsole.Output("Reading File %s\n", path.c_str());
    std::vector<uint8_t> file = File_ReadWhole(path);
    if (file.empty())
        OutputConsole.Output("FAILED to load File %s\n", path.c_str());
    else
        StartupConsole.Output("Loaded File %s(%d)\n", path.c_str(), static_cast<int>(file.size()));
    return file;
}

} // namespace

bool RunnerLoadGame() {
    StartupConsole.Output("RunnerLoadGame: %s\n", CommandLine.gameFile.c_str());
    LinkRecord = {};
    Game_FillLinkRecord(LinkRecord);
    Run_GameFilePath = ChooseGame();
    if (Run_GameFilePath.empty()) {
        DebugConsole.Output("There is no game to play: put its data file beside the program, as data.win, "
                            "or name it with -game FILE\n");
        return false;
    }
    if (!LinkRecord.embeddedData) StartupConsole.Output("RunnerLoadGame() - %s\n", Run_GameFilePath.c_str());
    Variable_InitWorkingDirectory(Run_GameFilePath.c_str());
    StartupConsole.Output("WZG Game launching. Game file: %s\n", Run_GameFilePath.c_str());
    Options_ReadIni(Runner_GetProgramDirectory() + "options.ini");
    GameFile = ReadGame(Run_GameFilePath);
    if (GameFile.empty()) {
        Runner_ShowMessage(("Unable to find game!!: " + Run_GameFilePath).c_str());
        return false;
    }
    const bool isContainer = GameFile.size() >= 4 && (std::memcmp(GameFile.data(), "FORM", 4) == 0 ||
                                                      std::memcmp(GameFile.data(), "MROF", 4) == 0);
    if (isContainer) StartupConsole.Output("IFF wad found\n");
    return true;
}

void Runner_FreeGameData() {
    GameFile = {};
    LinkRecord = {};
    DebugInformation_Free();
}

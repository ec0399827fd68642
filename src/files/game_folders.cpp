#include "files/game_folders.h"

#include "core/game_format.h"
#include "core/start_value.h"
#include "files/disk_paths.h"
#include "host/os/folders.h"

std::string Run_GameFilePath;
const StartValue PathAtStart(Run_GameFilePath);

std::string Runner_GetProgramDirectory() { return Path_GetDirectory(Run_GameFilePath, true); }

std::string Runner_GetSaveDirectory() {
    if (Header.projectName.empty() || !Header_CanNameFolder()) return "";
    const bool roaming = Header.infoFlags & HEADER_ROAMING_SAVE_AREA;
    return Host_UserDataFolder(roaming ? HostDataFolder::roaming : HostDataFolder::local) + "/" +
           Header.projectName + "/";
}

bool Header_CanNameFolder() {
    const std::string& name = Header.projectName;
    return name != "." && name != ".." && name.find_first_of("/\\") == std::string::npos;
}

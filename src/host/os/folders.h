// The places that a desktop sets aside for programs. All without a "/" at the end; none need exist yet.
#pragma once

#include <string>
#include <string_view>

enum class HostDataFolder {
    local,   // what belongs to this machine
    roaming, // settings, which users take with them
};
std::string Host_UserDataFolder(HostDataFolder which);
std::string Host_TemporaryFolder();

// The path of an installed font by its plain file name, as it stands or with ".ttf" added; empty when there
// is none. A name that holds a folder finds nothing.
std::string Host_FindFont(std::string_view fileName);

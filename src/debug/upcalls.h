// What the debug folder expects of the runner.
#pragma once

#include <cstdint>
#include <span>

bool Runner_HasQuit(); // the window was closed
void Runner_BringToFront();
void Runner_RequestRestart(); // as game code does

extern bool FrameLimiting; // off: the game runs as fast as it can

std::span<const uint8_t> DebugInformation_Bytes(); // the whole file; empty without one
// Of the creation code of the rooms' instances, counted over all that have some. Null when it is not known.
const char* DebugInformation_InstanceCodeName(int number);

// For the overlay's title.
struct RunnerVersions {
    int major, minor, build;
    const char* release;
    const char* gameName; // null before a game's header is read
    int gameMajor, gameMinor;
};
RunnerVersions Runner_GetVersions();

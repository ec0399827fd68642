// What the files of the debugger's link share. Commands run on the main thread, or on the debugger's own
// while the main thread waits for a dialog, so nothing here needs a lock.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_set>
#include <vector>

struct DebugEvent {
    int kind;
    std::string text;
};

struct DebugLinkState {
    bool connected = false;
    bool quit = false; // the link ends with this connection
    bool restartPending = false;
    bool breakpointsReceived = false;
    int32_t pickedInstance = -1; // clicked while the game stood
    std::string errorText;       // of the error at which the game stands
    std::unordered_set<uint64_t> sentReferences;

    // Kept until the debugger asks for the status.
    std::vector<DebugEvent> events;
    std::vector<float> frameRates;
    double frameRateSum = 0; // older games tell only the mean
    int frameRateCount = 0;
};
extern DebugLinkState DebugLink;

void Debug_SetPaused(bool paused);
void Debug_StartStep(int kind);

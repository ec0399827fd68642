// What sessions with other players expect of the floors above them.
#pragma once

// --- runner: the parts of a frame, which a session runs itself, some frames more than once

struct FrameFunctions {
    void (*step)(); // all of the following
    void (*beginStep)();
    void (*applyQueuedLoad)();
    void (*readInput)();
    void (*update)();
    void (*draw)();
    void (*collect)();
    void (*updateActiveLists)();
    bool (*handleRoomChange)(); // true when the game has ended
};
const FrameFunctions& Run_GetFrameFunctions();
using StepHook = void (*)(const FrameFunctions& functions);
const FrameFunctions& Run_SetStepHook(StepHook hook); // is called in place of the step; null ends that

// --- runner: the command line

int Parameter_Count();
const char* Parameter_String(int index);

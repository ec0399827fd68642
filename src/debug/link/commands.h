// What a debugger can ask for: the fourth word of its packets. Those that steer the game get no answer; the
// others get one that begins with the magic word, its length and the command.
#pragma once

#include <cstdint>

enum DebugCommand : int32_t {
    DEBUG_STATUS = 1,
    DEBUG_CODE_BUFFERS = 2,
    DEBUG_PAUSE = 3,
    DEBUG_RUN = 4,
    DEBUG_STEP = 6,
    DEBUG_INSTANCES = 7,
    DEBUG_STRUCTS = 8,
    DEBUG_BREAKPOINTS = 9,
    DEBUG_WATCHES = 10,
    DEBUG_GAME_STATE = 11,
    DEBUG_ARRAYS = 12,
    DEBUG_STRUCTURES = 13,
    DEBUG_RESTART = 14,
    DEBUG_PICKED_INSTANCE = 15,
    DEBUG_BUFFERS = 16,
    DEBUG_SET_ELEMENT = 17,
    DEBUG_IMAGES = 18,
    DEBUG_BATCH = 19, // several of those that read, with one answer
    DEBUG_QUIT = 20,
    DEBUG_INFORMATION = 21, // its answer has no command word
};

// What a line in a debugger's list of events tells about. Folders on many floors post such lines; the numbers
// go to the debugging tool as they are.
#pragma once

enum DebugEventKind : int {
    DEBUG_EVENT_USER = 1, // a message or dialog of game code
    DEBUG_EVENT_GAME = 2, // rooms, restarts and saved games
    DEBUG_EVENT_GRAPHICS = 4,
};

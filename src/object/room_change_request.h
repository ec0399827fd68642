// Game code never changes rooms at once. It leaves a request, events and the stages of the frame stop early
// because of it, and the frame loop acts on it when everything has been drawn.
#pragma once

// A room's index, or one of these.
enum RoomChange {
    ROOM_CHANGE_NONE = -1,
    ROOM_CHANGE_END_GAME = -100,
    ROOM_CHANGE_RESTART = -200,
    ROOM_CHANGE_LOAD_GAME = -300, // nobody asks for it today, but saved games may carry the number
    ROOM_CHANGE_ABORT = -400,     // the game ends for an error
};
extern int RoomChangeRequest;
bool Run_IsEnding(); // the request is to end the game

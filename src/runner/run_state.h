// What the running game has asked for: looked at once a frame, and by whoever must stop early because of it.
#pragma once

// A room's index, or one of these.
enum RoomChange {
    ROOM_CHANGE_NONE = -1,
    ROOM_CHANGE_END_GAME = -100,
    ROOM_CHANGE_RESTART = -200,
    ROOM_CHANGE_LOAD_GAME = -300,
    ROOM_CHANGE_ABORT = -400, // the game ends for an error
};
extern int RoomChangeRequest;

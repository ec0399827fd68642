#include "room/room_changes.h"

#include "core/consoles.h"
#include "object/game_state.h"
#include "room/live_room.h"
#include "value/upcalls.h"

int RoomChangeRequest = ROOM_CHANGE_NONE;

void Room_RequestChange(int32_t room) {
    if (RoomChangeRequest == ROOM_CHANGE_ABORT || RoomChangeRequest == ROOM_CHANGE_END_GAME) {
        DebugConsole.Output("Unable to change room when exiting the game\n");
        return;
    }
    Game.transitionKind = 0;
    RoomChangeRequest = room;
    if (Room_Exists(room)) return;
    RoomChangeRequest = ROOM_CHANGE_ABORT; // before the error, which leaves this function
    Error_Raise("Unexisting room number: %d", room);
}

void Room_RequestRestart() { Room_RequestChange(CurrentRoomIndex); }

void Room_GotoNext() {
    if (CurrentRoomIndex != Room_Last()) return Room_RequestChange(Room_Next(CurrentRoomIndex));
    RoomChangeRequest = ROOM_CHANGE_ABORT;
    Error_Raise("Moving to next room after the last room.");
}

void Room_GotoPrevious() {
    if (CurrentRoomIndex != Room_First()) return Room_RequestChange(Room_Previous(CurrentRoomIndex));
    RoomChangeRequest = ROOM_CHANGE_ABORT;
    Error_Raise("Moving to previous room before the first room.");
}

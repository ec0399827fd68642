#include "room/room_changes.h"

#include "core/consoles.h"
#include "object/room_change_request.h"
#include "object/variables/game_state.h"
#include "room/live_room.h"
#include "script/errors.h"

namespace {

bool IsGameEnding() {
    if (!Run_IsEnding()) return false;
    DebugConsole.Output("Unable to change room when exiting the game\n");
    return true;
}

void RefuseToMoveOn(const char* message) {
    if (IsGameEnding()) return;
    RoomChangeRequest = ROOM_CHANGE_ABORT; // before the error, which leaves this function
    Error_Raise("%s", message);
}

} // namespace

void Room_RequestChange(int32_t room) {
    if (IsGameEnding()) return;
    Game.transitionKind = 0;
    RoomChangeRequest = room;
    if (Room_Exists(room)) return;
    RoomChangeRequest = ROOM_CHANGE_ABORT;
    Error_Raise("Unexisting room number: %d", room);
}

void Room_RequestRestart() { Room_RequestChange(CurrentRoomIndex); }

void Room_GotoNext() {
    if (CurrentRoomIndex != Room_Last())
        Room_RequestChange(Room_Next(CurrentRoomIndex));
    else
        RefuseToMoveOn("Moving to next room after the last room.");
}
void Room_GotoPrevious() {
    if (CurrentRoomIndex != Room_First())
        Room_RequestChange(Room_Previous(CurrentRoomIndex));
    else
        RefuseToMoveOn("Moving to previous room before the first room.");
}

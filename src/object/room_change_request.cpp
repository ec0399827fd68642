#include "object/room_change_request.h"

#include "script/upcalls.h"

int RoomChangeRequest = ROOM_CHANGE_NONE;

bool Run_IsEnding() {
    return RoomChangeRequest == ROOM_CHANGE_END_GAME || RoomChangeRequest == ROOM_CHANGE_ABORT;
}

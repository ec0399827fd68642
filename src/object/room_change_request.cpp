#include "object/room_change_request.h"

#include "core/start_value.h"
#include "script/upcalls.h"

int RoomChangeRequest = ROOM_CHANGE_NONE;
const StartValue RequestAtStart(RoomChangeRequest);

bool Run_IsEnding() {
    return RoomChangeRequest == ROOM_CHANGE_END_GAME || RoomChangeRequest == ROOM_CHANGE_ABORT;
}

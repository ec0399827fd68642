#include "runner/run_state.h"

int RoomChangeRequest = ROOM_CHANGE_NONE;

// How game code asks for another room.
#pragma once

#include <cstdint>

// Nothing changes any more once the game is about to end. A room that does not exist ends it.
void Room_RequestChange(int32_t room);
void Room_RequestRestart();
void Room_GotoNext();
void Room_GotoPrevious();

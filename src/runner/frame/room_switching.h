// Starts the game in its first room and takes it from room to room, with the events that game code expects
// around the change.
#pragma once

#include <cstdint>

void StartGame();
void SwitchRoom(int32_t room);
void EndRoom(bool gameEnds);
void GotoRoom(int32_t room, bool gameStarts);
void FinishBeginning();      // of the current room: in a game that was saved meanwhile, some is still to come
void FreeCarriedInstances(); // those that never reached their next room
void ResetRunState();        // before a game starts

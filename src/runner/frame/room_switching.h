// Starts the game in its first room and takes it from room to room, with the events that game code expects
// around the change.
#pragma once

#include <cstdint>

void StartGame();
void SwitchRoom(int32_t room);
void EndRoom(bool gameEnds);
void GotoRoom(int32_t room, bool gameStarts);
void ContinueRoom(); // in a loaded game: what was still to come when events of its start or end saved it
void FreeCarriedInstances(); // those that never reached their next room
void ResetRunState();        // before a game starts

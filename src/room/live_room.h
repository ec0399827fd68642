// The rooms that run. A room that is entered for the first time is a copy of its template with an instance
// for each one of the design; a persistent room stays as it was left until the game comes back to it.
// Persistent instances travel from room to room. The runner drives all of this (room changes, the end of each
// stage); everybody else asks for the room that is being played.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "room/rooms.h"

// The room that is being played; null while there is none.
CRoom* Room_Current();
void Room_SetCurrent(CRoom* room); // tells the instances' folder as well
extern int32_t CurrentRoomIndex;   // the game's variable "room"

// By room index. Holds the current room and the persistent ones that wait; all other places are null.
extern std::vector<std::unique_ptr<CRoom>> LiveRoomSlots;
// Ends a live room for good: what is left of its instances gets its Clean Up event, except persistent ones
// and those that are being carried, which go on living.
void Room_DeleteLive(int32_t index);

// Persistent instances between two rooms, in the order of the room that they come from.
struct CarriedInstance {
    CInstance* instance;
    std::string layerName; // empty for layers that were made for a depth
};
extern std::vector<CarriedInstance> CarriedInstances;

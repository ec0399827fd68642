// The live rooms in a saved game: the current one and the persistent ones that rest. Each has a block with
// its properties, layers and instances, and at the end of the save an arrangement: the orders in which its
// instances are drawn and get their events, without which a loaded game would play on differently. Reading
// builds rooms that the running game knows nothing of; only Room_Restore changes it.
#pragma once

#include <array>
#include <memory>
#include <unordered_map>
#include <vector>

#include "object/instances/instance_saves.h"
#include "room/layers/layer_saves.h"

// Where an instance stands in the lists, and in the sequence that times its sprite.
struct SavedStanding {
    float sortedDepth = 0;
    int32_t turn = 0;        // among the instances of its family of objects
    int32_t depthChange = 0; // its number among those of the stage in which it was saved, from 1
    float sequencePosition = 0, sequenceDirection = 1;
};
// Whether the camera of a view ends with the room.
struct SavedCameraLife {
    bool madeForRoom = false, keptWithRoom = false;
};

struct SavedRoom {
    int32_t index = 0;
    std::unique_ptr<CRoom> room; // without its instances
    std::vector<SavedLayer> layers;
    std::vector<SavedInstance> instances;
    std::vector<SavedStanding> standings; // one for each of them
    std::array<SavedCameraLife, ROOM_VIEWS> cameras;
};

// A runtime error for a room with physics.
void CRoom_Serialise(CRoom& room, SaveWriter& writer);
SavedRoom CRoom_Deserialise(SaveReader& reader, int32_t index);
void Room_WriteArrangement(CRoom& room, SaveWriter& writer);
void Room_ReadArrangement(SavedRoom& saved, SaveReader& reader);

// All live rooms go, without events. Answers the instances that were in them, by id.
std::unordered_map<int32_t, CInstance*> Room_DiscardLive();
// Into its slot, which must be there; the cameras must be those of the save, and its instances chosen. The
// room of the index CurrentRoomIndex runs from now on, any other one rests.
void Room_Restore(SavedRoom& saved);

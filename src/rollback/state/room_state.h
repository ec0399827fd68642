// The managed instances of the current room as a whole: into a saved frame, and back. After a load the room
// must go on exactly as it did from the saved moment, so not only their values return but also their places
// in every list that decides whose event comes first.
#pragma once

#include <vector>

#include "core/byte_reader.h"
#include "core/byte_writer.h"
#include "object/instance.h"
#include "rollback/state/saved_objects.h"

// What a saved frame knows besides its bytes.
struct RoomState {
    SavedObjects objects; // the instances of the records come first
    struct Order {
        int64_t turn, place; // in the lists of its object, and on its layer
    };
    std::vector<Order> order;  // of each record
    int32_t lastManagedId = 0; // all that have come since have greater ones
};

bool RollbackState_SaveInstances(ByteWriter& records, RoomState& saved);
// Those that were made since are destroyed, with only their Clean Up event; those that have ended since come
// back. The current frame must be the saved one already.
bool RollbackState_LoadInstances(ByteReader& records, RoomState& saved);
// For reports: instances outside any room, which last as long as `objects`, an empty table. False, with those
// that could be read, when there are more.
bool RollbackState_ReadInstances(ByteReader& records, SavedObjects& objects,
                                 std::vector<CInstance*>& instances);

// Before each frame. The shape of the collision tree and the layers that depths have made depend on all that
// has happened, taken back or not, and game code can tell. Afterwards they depend on the state alone.
void RollbackState_ForgetHistory();

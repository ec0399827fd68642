// The table of each kind of data structure by its class, for code that is the same for several kinds.
#pragma once

#include "data/structures/ds_grids.h"
#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "data/structures/ds_queues.h"
#include "script/errors.h"
#include "value/arguments.h"

template<class Structure> HandleTable<Structure>& DS_TableOf();
template<> inline HandleTable<CDS_Map>& DS_TableOf() { return DsMaps; }
template<> inline HandleTable<CDS_List>& DS_TableOf() { return DsLists; }
template<> inline HandleTable<CDS_Stack>& DS_TableOf() { return DsStacks; }
template<> inline HandleTable<CDS_Queue>& DS_TableOf() { return DsQueues; }
template<> inline HandleTable<CDS_Grid>& DS_TableOf() { return DsGrids; }
template<> inline HandleTable<CDS_Priority>& DS_TableOf() { return DsPriorities; }

// A runtime error, and null, when there is none. Reading an argument may run game code that destroys the
// structure, so all arguments are read first.
template<class Structure> Structure* DS_Require(int index) {
    Structure* structure = DS_TableOf<Structure>().Get(index);
    if (!structure) Error_Raise(DS_MISSING);
    return structure;
}

// For quick forms: the first argument names such a structure ...
template<class Structure> bool DS_IsNamed(const RValue* args) {
    return DS_TableOf<Structure>().Get(Arg_GetInt32(args, 0));
}
// ... that is far from the size at which it refuses more values.
template<class Structure> bool DS_HasRoom(const RValue* args) {
    const Structure* structure = DS_TableOf<Structure>().Get(Arg_GetInt32(args, 0));
    return structure && structure->Size() < DsSlots::MAX_COUNT / 4;
}

template<class Structure> int DS_CountLive(int& slotCount) {
    slotCount = DS_TableOf<Structure>().SlotCount();
    return DS_TableOf<Structure>().CountLive();
}

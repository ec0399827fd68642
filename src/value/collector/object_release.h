// How dead objects go away. The collector thread empties them and frees their memory; what only the main
// thread may do, because counts and pools are plain data of its own, comes back in a GCFreeList, which the
// main thread works off before it hands over the next batch.
#pragma once

#include <cstdint>
#include <vector>

#include "value/objects/script_object.h"

class GCFreeList {
  public:
    // Takes over what the value holds, if its release touches a count or another object, and unsets it.
    void Release(RValue& value);
    void ReturnBlock(RValue* block);         // of cells
    void DeleteObject(WZObjectBase* object); // an empty one, to be used again if it is of a plain kind
    // On the main thread: empties and takes the objects of plain kinds, and leaves the others in the batch.
    void EmptyPooledKinds(std::vector<WZObjectBase*>& batch);

    void WorkOff();      // on the main thread
    void ReturnMemory(); // the part of that which no game can notice

  private:
    std::vector<RValue> values;
    RValue* firstBlock = nullptr; // chained through their payloads
    RValue* lastBlock = nullptr;
    int blockCount = 0;
    struct ObjectChain { // through their prototypes
        WZObjectBase* first = nullptr;
        WZObjectBase* last = nullptr;
        int count = 0;

        void Add(WZObjectBase* object);
    };
    ObjectChain objects[OBJECT_KIND_COUNT];
};

// The thread starts once a game is loaded and ends with the process. Without it the main thread frees.
void GC_StartThread();
void GC_StopThread();

constexpr bool Object_IsPooledKind(ObjectKind kind) {
    return kind == OBJECT_STRUCT || kind == OBJECT_ARRAY || kind == OBJECT_METHOD ||
           kind == OBJECT_GETTER_SETTER || kind == OBJECT_ACCESSOR;
}

// Null unless an object that has not gone away lies there. Looks at all of them: for the debugger.
WZObjectBase* GC_FindObject(uint64_t address);

// --- for the collector's sweep ---

// Objects that nobody can reach any more. FreeBatch hands them over; the next batch begins when the thread is
// done with this one and its lists were worked off.
std::vector<WZObjectBase*>& GC_Batch();
void GC_FreeBatch(bool onThread);
bool GC_ThreadIsBusy();
void GC_WaitForThread();
void GC_ProcessFreeLists();
void GC_ReclaimMemory();     // at any time: emptied objects and cells that the thread is done with
int64_t GC_GetFreeingTime(); // microseconds that the last batch took

// How dead objects go away. The collector thread empties them and frees their memory; what only the main
// thread may do, because counts and pools are plain data of its own, comes back in a GCFreeList that
// GC_ProcessFreeLists works off before the next batch.
#pragma once

#include <cstdint>
#include <vector>

#include "value/script_object.h"

class GCFreeList {
  public:
    // Takes over a value whose release touches a count or another object, and leaves the place unset. Other
    // kinds hold nothing and are only cleared.
    void Release(RValue& value);
    void ReturnCell(RValue* cell);
    // Deleted after all values were released, because those may count down this array.
    void DeleteArray(RefDynamicArrayOfRValue* array);

  private:
    friend void GC_ProcessFreeLists();

    std::vector<RValue> values;
    std::vector<RefDynamicArrayOfRValue*> arrays;
    RValue* firstCell = nullptr; // chained through their first eight bytes
    RValue* lastCell = nullptr;
    int cellCount = 0;
};

// The thread starts once a game is loaded, and ends with the process or when it is stopped.
void GC_StartThread();
void GC_StopThread();

// The main thread's half. Only while the thread has nothing to do.
void GC_ProcessFreeLists();

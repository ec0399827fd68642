// What the targets for the readers of stored data share: a game without code to read into.
#pragma once

#include "core/memory_manager.h"
#include "data/structures/ds_tables.h"
#include "script/variables.h"
#include "value/collector/collector.h"

// Nothing that an input has made outlasts it.
class EmptyGame {
  public:
    EmptyGame() {
        MemoryManager_Init();
        Code_Variable_Init();
        GlobalObject = WZObjectBase_Alloc(0, VALUE_UNSET, OBJECT_STRUCT, false);
    }
    ~EmptyGame() {
        DS_FreeAll();
        GC_Shutdown();
        GC_Collect();
        GC_ResetGenerations();
    }
};

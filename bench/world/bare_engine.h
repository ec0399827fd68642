// As much of the engine as instances need, without a game. The only code is an event that counts its runs.
#pragma once

#include "core/memory_manager.h"
#include "object/instance.h"
#include "runner/registration/variable_tables.h"
#include "script/link_record.h"
#include "script/variables.h"

inline int64_t EventsRun = 0;

inline bool StartBareEngine() {
    MemoryManager_Init();
    Variable_RegisterBuiltIns();
    GlobalObject = WZObjectBase_Alloc(2, VALUE_UNSET, OBJECT_STRUCT, false);
    GlobalObject->AddObject("ObjectContainer", new GCObjectContainer, 0);
    const auto count = +[](CInstance*, CInstance*) { ++EventsRun; };
    static LinkedEvent event{"event", reinterpret_cast<void (*)()>(count), nullptr};
    LinkRecord.events = &event;
    LinkRecord.codeEntryCount = 1;
    return true;
}

// What the room does with the dead at the end of a stage.
inline void RemoveInstance(CInstance* instance) {
    instance->RemoveFromIdMap();
    instance->Unlink();
    GCObjectContainer_Remove(instance);
}

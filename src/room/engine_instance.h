// Instances that stand in no room and run code of the game for the engine: the scripts of layers and cameras.
#pragma once

#include <utility>

#include "object/instance.h"
#include "object/objects.h"
#include "value/collector/collector.h"

inline CInstance* EngineInstance_Create() { return new CInstance(0, 0, 0, InternalObjectIndex, false); }

// The collector frees it, when there is one.
inline void EngineInstance_End(CInstance*& holder) {
    CInstance* instance = std::exchange(holder, nullptr);
    if (!GC_On) delete instance;
}

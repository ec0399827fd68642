#include "object/instances/engine_instances.h"

#include <utility>

#include "object/objects.h"
#include "value/collector/collector.h"

CInstance* EngineInstance_Create() {
    auto* instance = new CInstance(0, 0, 0, InternalObjectIndex, false);
    GCObjectContainer_Add(instance);
    return instance;
}

// Game code may have taken a reference, so it is for the collector to free the instance. A headless run has
// none, and keeps to its end whatever game code could hold.
void EngineInstance_End(CInstance*& holder) {
    if (CInstance* instance = std::exchange(holder, nullptr)) GCObjectContainer_Remove(instance);
}

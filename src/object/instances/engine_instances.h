// Instances that stand in no room and run code of the game for the engine: the scripts of layers and cameras,
// the constructors of effects, the debugger's watches. They live until the engine ends them, which it does
// before the collector itself ends.
#pragma once

#include "object/instance.h"

CInstance* EngineInstance_Create();
void EngineInstance_End(CInstance*& holder); // which may be empty

// One for the code of a moment, however that ends.
struct EngineInstanceScope {
    EngineInstanceScope() = default;
    ~EngineInstanceScope() { EngineInstance_End(instance); }
    EngineInstanceScope(const EngineInstanceScope&) = delete;
    EngineInstanceScope& operator=(const EngineInstanceScope&) = delete;

    CInstance* instance = EngineInstance_Create();
};

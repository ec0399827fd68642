// What the collector's own files share; nobody else includes it.
#pragma once

#include <cstdint>
#include <vector>

#include "value/collector/collector.h"
#include "value/collector/object_table.h"
#include "value/scoped_value.h"

// Objects are also made and deleted by static initialisers and destructors.
template<class Value> union NeverDestroyed {
    constexpr NeverDestroyed() : value() {}
    ~NeverDestroyed() {}
    Value value;
};

// What is known of the cycles that had a generation as their boundary.
struct GCGeneration {
    // The last one.
    int lastFrame = -1; // never
    int touched = 0;
    int collected = 0;
    int64_t traversalTime = 0; // microseconds

    // The one that later ones are measured against.
    int baseTouched = 0;
    int baseCollected = 0;
    static constexpr float NO_RATIO = 4096;
    float collectRatio = NO_RATIO;
};

struct CollectorState {
    GCObjectTable table;
    GCGeneration generations[GC_GENERATION_COUNT];
    std::vector<WZObjectBase*> pushedOver; // the owners before each GC_PushOwner
    std::vector<WZObjectBase**> holders;   // to clear at shutdown
    int birthGeneration = 0;

    // The running cycle. An object is marked when its markEpoch is the cycle's.
    bool running = false;
    uint32_t epoch = 1;
    int boundary = GC_OLDEST_GENERATION;
    int rangeBegin = 0; // the slots it looks at
    int rangeEnd = 0;
    int marked = 0;
    std::vector<uint32_t> bitmap;

    // What may have to be marked, from `nextItem` on. An object can stand here many times, and is not looked
    // at before its turn: an array of thousands of objects must not cost more than its own length.
    std::vector<WZObjectBase*> workList;
    size_t nextItem = 0;
    // The same, whatever generation they are of.
    std::vector<WZObjectBase*> roots;
    bool isRoot = false; // the object being marked

    bool InRange(const WZObjectBase* object) const {
        return object->tableSlot >= rangeBegin && object->tableSlot < rangeEnd;
    }
};

inline constinit NeverDestroyed<CollectorState> CollectorStorage;
inline constexpr CollectorState& Collector = CollectorStorage.value;

// Goes through all that is alive and stops the program at a reference that the collector was not told of.
// Only between two cycles; they pay for it with `marked`, so that it never takes longer than they do.
void GC_CheckReferences(int marked);

// A struct's "dispose" function, if there is one to call.
ScopedValue GC_FindDisposeFunction(WZObjectBase* object);

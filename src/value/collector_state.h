// What the collector's own files share; nobody else includes it.
//
// Each object lives in a generation. A cycle looks at the generations up to its boundary and takes everything
// older for alive, so it needs to know what older objects refer to: the remembered sets. For a reference from
// a container of generation c to a value of a younger generation v, the value is remembered by v, and the
// container by every generation between the two. The roots of a cycle are what its boundary remembers.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "value/collector.h"
#include "value/object_table.h"

// Objects are also made and deleted by static initialisers and destructors.
template<class Value> union NeverDestroyed {
    constexpr NeverDestroyed() : value() {}
    ~NeverDestroyed() {}
    Value value;
};

struct GCGeneration {
    std::vector<WZObjectBase*> remembered;
    int minSlot = INT32_MAX; // at least the slots that its objects occupy
    int maxSlot = -1;

    // Of the last cycle that had this generation as its boundary.
    int lastFrame = -1; // never
    int touched = 0;
    int collected = 0;
    int64_t traversalTime = 0; // microseconds

    // Of the cycle that later ones are measured against.
    int baseTouched = 0;
    int baseCollected = 0;
    static constexpr float NO_RATIO = 4096;
    float collectRatio = NO_RATIO;

    void NoteSlot(int slot) {
        minSlot = std::min(minSlot, slot);
        maxSlot = std::max(maxSlot, slot);
    }
};

struct CollectorState {
    GCObjectTable table;
    GCGeneration generations[GC_GENERATION_COUNT];
    std::vector<WZObjectBase*> owners;
    std::vector<WZObjectBase**> holders; // to clear at shutdown

    // The running cycle. An object is marked when its markEpoch is the cycle's.
    bool running = false;
    uint32_t epoch = 1;
    int boundary = GC_OLDEST_GENERATION;
    int rangeBegin = 0; // the slots it looks at
    int rangeEnd = 0;
    int marked = 0;
    std::vector<uint32_t> bitmap;

    // Objects to mark, worked off from `nextItem` on. One that was released meanwhile is null.
    struct WorkItem {
        WZObjectBase* object;
        bool force; // whatever its generation is
    };
    std::vector<WorkItem> workList;
    size_t nextItem = 0;
    bool forceNextMark = false;

    bool InRange(const WZObjectBase* object) const {
        return object->tableSlot >= rangeBegin && object->tableSlot < rangeEnd;
    }
};

inline constinit NeverDestroyed<CollectorState> CollectorStorage;
inline constexpr CollectorState& Collector = CollectorStorage.value;

void GC_Remember(int generation, WZObjectBase* object);
void GC_EmptyWorkList();

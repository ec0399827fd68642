// The steps of the collector: marking in small portions, and once everything reachable is marked, the sweep,
// which hands the dead objects over to be freed and lets the survivors grow old.
#include "value/collector.h"

#include <algorithm>
#include <utility>

#include "core/consoles.h"
#include "core/timing.h"
#include "value/collector_state.h"
#include "value/object_release.h"
#include "value/properties.h"
#include "value/scoped_value.h"
#include "value/upcalls.h"

bool GC_On = true;

namespace {

// A clock read takes as long as marking an object or two.
constexpr int ITEMS_BETWEEN_CLOCK_READS = 32;

// Marking must keep up with a game that makes more objects than it drops: the number of objects that are
// marked whatever the clock says follows their growth.
constexpr double QUOTA_FACTOR = 3.0;
constexpr double QUOTA_SMOOTHING = 0.02;

// When a cycle was this small, nothing is gained by looking at older generations.
constexpr int SMALL_CYCLE_OBJECTS = 200;
constexpr int64_t SMALL_CYCLE_TIME = 500; // microseconds

constexpr double SURVIVOR_GROWTH = 2.0;
constexpr double TRAVERSAL_GROWTH = 2.0;
constexpr float COLLECT_RATIO_LIMIT = 4.0f;
constexpr float COLLECT_RATIO_FACTOR = 0.5f;
constexpr float COLLECT_RATIO_GROWTH = 1.1f;

constexpr int OLDEST_PLANNED = GC_OLDEST_GENERATION - 1;

constexpr char DISPOSE_METHOD[] = "@@Dispose@@";

bool GameRunning = false;
bool Enabled = true; // by game code
bool Requested = false;
bool Multithreaded = true;
int64_t TargetFrameTime = 100; // microseconds

int Frame = 0;   // completed collections
int Planned = 0; // the boundary of the next cycle
int LastCollected = 0;
bool CycleCompleted = false; // by the last step

double SmoothedGrowth = 0;
int PreviousCount = 0;

std::vector<int> DeadSlots; // kept for its memory

void SetRange(int begin, int end) {
    Collector.rangeBegin = begin;
    Collector.rangeEnd = end;
    Collector.table.Reserve(begin, end);
}

void EndCycle() {
    GC_EmptyWorkList();
    Collector.running = false;
    Collector.boundary = GC_OLDEST_GENERATION;
    SetRange(0, 0);
}

struct SlotRange {
    int begin = INT32_MAX;
    int end = 0;
};

// The slots of the generations up to this one.
SlotRange RangeOf(int boundary) {
    SlotRange range;
    for (int i = 0; i <= boundary; ++i) {
        range.begin = std::min(range.begin, Collector.generations[i].minSlot);
        range.end = std::max(range.end, Collector.generations[i].maxSlot + 1);
    }
    if (range.begin > range.end) range.begin = range.end;
    return range;
}

void BeginCycle(int boundary) {
    GCGeneration& generation = Collector.generations[boundary];
    const SlotRange range = RangeOf(boundary);
    SetRange(range.begin, range.end);
    ++Collector.epoch;
    Collector.running = true;
    Collector.boundary = boundary;
    Collector.marked = 0;
    Collector.bitmap.assign(Collector.table.Slots() / 32 + 1, 0);
    generation.traversalTime = 0;
    for (WZObjectBase* root : generation.remembered)
        GC_QueueMark(root, true);
}

// Instances of the engine that run code of the game stand in no room.
void QueueEngineInstances() {
    EngineInstances instances;
    Run_GetEngineInstances(instances);
    for (WZObjectBase* instance : {instances.layerScripts, instances.cameraScripts, instances.debugger})
        GC_QueueMark(instance, true);
}

int TakeQuota() {
    const int count = Collector.table.Count();
    const int growth = std::max(0, count - PreviousCount);
    PreviousCount = count;
    SmoothedGrowth = SmoothedGrowth * (1 - QUOTA_SMOOTHING) + QUOTA_FACTOR * QUOTA_SMOOTHING * growth;
    return static_cast<int>(SmoothedGrowth);
}

// False when the time was up first.
bool MarkUntil(int64_t deadline, bool force) {
    const int quota = TakeQuota();
    // New slots are outside of the range, so the bitmap need not grow with the table.
    uint32_t* bitmap = Collector.bitmap.data();
    const int bitCount = static_cast<int>(Collector.bitmap.size()) * 32;
    for (int worked = 0; Collector.nextItem < Collector.workList.size();) {
        const CollectorState::WorkItem item = Collector.workList[Collector.nextItem++];
        if (!item.object) continue;
        item.object->flags &= ~OBJECT_QUEUED;
        Collector.forceNextMark = item.force;
        item.object->GCMark(bitmap, bitCount);
        ++worked;
        if (!force && worked % ITEMS_BETWEEN_CLOCK_READS == 0 && worked >= quota && Timing_Time() > deadline)
            return false;
    }
    return true;
}

// Unmarked objects of the generations that the cycle looked at.
void FindDead() {
    DeadSlots.clear();
    for (int slot = Collector.rangeBegin; slot < Collector.rangeEnd; ++slot) {
        const uint32_t marks = Collector.bitmap[slot / 32];
        if (marks == UINT32_MAX) {
            slot |= 31;
            continue;
        }
        if (marks >> (slot % 32) & 1) continue;
        const WZObjectBase* object = Collector.table[slot];
        if (object && object->generation <= Collector.boundary) DeadSlots.push_back(slot);
    }
}

// An object that dies may have a method to call first. That method may store the object, or others that are
// dead as well, somewhere alive: so once one was called, nothing is freed, and a new cycle finds out who is
// still dead. True when any was called.
bool CallDisposeMethods() {
    struct Scope {
        ~Scope() {
            if (called) EndCycle(); // also when a method raises an error
        }
        bool called = false;
    } scope;
    if (!GameRunning || Code_Variable_Lookup(DISPOSE_METHOD) < 0) return false;
    for (int slot : DeadSlots) {
        WZObjectBase* object = Collector.table[slot];
        if (!object || (object->flags & OBJECT_DISPOSED)) continue;
        ScopedValue method = ScopedValue::Owning(object->GetDisposeMethod());
        if (RValue_GetKind(method) == VALUE_UNSET) continue;
        scope.called = true;
        object->flags |= OBJECT_DISPOSED;
        ScopedValue result;
        Call_ScriptFunctionValue(object, result, method, 0, nullptr);
    }
    return scope.called;
}

// Takes the dead objects out of everything that the main thread can reach, and has them freed.
void Sweep() {
    for (int slot : DeadSlots) {
        // An object may take another one with it.
        if (WZObjectBase* object = Collector.table[slot]) object->DetachWeakRefs();
    }

    std::vector<WZObjectBase*> methods;
    bool anyRemembered = false;
    for (int slot : DeadSlots) {
        WZObjectBase* object = Collector.table[slot];
        if (!object) continue;
        if (object->tableSlot != slot)
            DebugConsole.Output("Entry in wrong slot - entry = %d, actual = %d\n", object->tableSlot, slot);
        Collector.table.Remove(slot);
        object->tableSlot = -1;
        anyRemembered |= std::exchange(object->rememberedBy, 0) != 0;
        if (object->objectKind == OBJECT_METHOD)
            methods.push_back(object);
        else
            GC_AddToBatch(object);
    }
    for (int i = 0; anyRemembered && i <= Collector.boundary; ++i)
        std::erase_if(Collector.generations[i].remembered,
                      [](const WZObjectBase* object) { return object->tableSlot < 0; });
    for (WZObjectBase* method : methods)
        delete method;
    GC_FreeBatch(Multithreaded);
}

// What survived a look at three generations or more is worth looking at less often. Closing the gaps in the
// table at the same time keeps the next sweeps short.
void PromoteSurvivors(int boundary) {
    if (boundary < 2) return;
    for (int i = boundary - 2; i >= 0; --i) {
        for (WZObjectBase* object : Collector.generations[i].remembered) {
            object->rememberedBy &= ~(1u << i);
            GC_Remember(i + 1, object);
        }
        Collector.generations[i].remembered.clear();
    }
    const SlotRange range = RangeOf(boundary);
    for (int i = 0; i <= boundary; ++i) {
        Collector.generations[i].minSlot = INT32_MAX;
        Collector.generations[i].maxSlot = -1;
    }
    Collector.table.Compact(range.begin, range.end, [=](WZObjectBase* object, int slot) {
        if (object->generation < boundary - 1) ++object->generation;
        object->tableSlot = slot;
        Collector.generations[object->generation].NoteSlot(slot);
    });
}

void UpdateFigures(int boundary, int collected) {
    GCGeneration& generation = Collector.generations[boundary];
    const int marked = Collector.marked;
    if (generation.baseTouched == 0) {
        generation.baseTouched = marked;
        generation.baseCollected = collected;
    } else if (Frame > generation.lastFrame + 1) {
        // An older generation was collected since, so what is left here is the new normal.
        const bool olderSince =
            std::any_of(&generation + 1, std::end(Collector.generations),
                        [&](const GCGeneration& older) { return older.lastFrame > generation.lastFrame; });
        if (olderSince) {
            generation.baseTouched = marked;
            generation.collectRatio = marked ? static_cast<float>(collected) / marked : generation.NO_RATIO;
        }
    }
    generation.lastFrame = Frame;
    generation.touched = marked;
    generation.collected = collected;
}

// Leaves the running cycle where it is when the time is up.
void MarkAndSweep(int boundary, bool force) {
    const int64_t start = Timing_Time();
    if (!Collector.running) BeginCycle(boundary);
    GCGeneration& generation = Collector.generations[Collector.boundary];
    struct Clock {
        ~Clock() { generation.traversalTime += Timing_Time() - start; }
        GCGeneration& generation;
        int64_t start;
    } clock{generation, start};

    QueueEngineInstances();
    if (!MarkUntil(start + TargetFrameTime, force)) return;
    if (!force && GC_ThreadIsBusy()) return;
    GC_WaitForThread();
    GC_ProcessFreeLists();

    FindDead();
    if (CallDisposeMethods()) return;
    Sweep();
    const int done = Collector.boundary;
    EndCycle();
    PromoteSurvivors(done);
    UpdateFigures(done, static_cast<int>(DeadSlots.size()));
    CycleCompleted = true;
}

bool MustEscalate(int index) {
    GCGeneration& generation = Collector.generations[index];
    const double survivors = generation.touched - generation.collected;
    const double baseSurvivors = generation.baseTouched - generation.baseCollected;
    if (baseSurvivors > 0 && survivors / baseSurvivors > SURVIVOR_GROWTH) return true;

    if (index < OLDEST_PLANNED && generation.touched > 0) {
        if (generation.collectRatio == 0) return true;
        const float ratio = static_cast<float>(generation.collected) / generation.touched;
        const float before = generation.collectRatio;
        generation.collectRatio *= COLLECT_RATIO_GROWTH;
        if (ratio < COLLECT_RATIO_LIMIT && ratio / before < COLLECT_RATIO_FACTOR) return true;
    }
    if (index == 1 || index == 2) {
        const int64_t youngerTime = Collector.generations[index - 1].traversalTime;
        return youngerTime > 0 && double(generation.traversalTime) / youngerTime > TRAVERSAL_GROWTH;
    }
    return false;
}

int PlanNextCycle(int index) {
    GCGeneration& generation = Collector.generations[index];
    const bool small =
        generation.touched <= SMALL_CYCLE_OBJECTS && generation.traversalTime <= SMALL_CYCLE_TIME;
    if (generation.baseTouched == 0 || small || !MustEscalate(index)) return 0;
    if (index < OLDEST_PLANNED) return index + 1;
    Collector.generations[OLDEST_PLANNED].baseTouched = Collector.generations[OLDEST_PLANNED].touched;
    return OLDEST_PLANNED;
}

} // namespace

RValue WZObjectBase::GetDisposeMethod() {
    RValue method = RValue::Unset();
    if (GameRunning && HasVar(DISPOSE_METHOD)) RValue_CopyConstruct(method, *FindVarByName(DISPOSE_METHOD));
    return method;
}

void GC_CollectGenerations(int generation) {
    CycleCompleted = false;
    if (!GC_On || (!Enabled && !Requested)) return;
    const bool force = Requested || generation >= 0;
    Requested = false;
    if (force && Collector.running) EndCycle();
    if (generation >= 0) Planned = std::min(generation, GC_OLDEST_GENERATION);

    MarkAndSweep(Planned, force);
    if (Collector.running) return;
    LastCollected = Planned;
    Planned = PlanNextCycle(LastCollected);
    ++Frame;
}

void GC_Collect() {
    const bool before = std::exchange(Enabled, true);
    GC_CollectGenerations(GC_OLDEST_GENERATION);
    Enabled = before;
    GC_WaitForThread();
    GC_ProcessFreeLists();
}

void GC_ClearAtShutdown(WZObjectBase*& holder) { Collector.holders.push_back(&holder); }

void GC_Shutdown() {
    GC_WaitForThread();
    GC_ProcessFreeLists();
    for (int i = 0; GlobalObject && i < GC_GENERATION_COUNT; ++i)
        GCGeneration_Remove(i, GlobalObject);
    GlobalObject = nullptr;
    ObjectContainer = nullptr;
    for (WZObjectBase** holder : Collector.holders)
        *holder = nullptr;
    Collector.holders.clear();
}

void GC_ResetGenerations() {
    GC_WaitForThread();
    GC_ProcessFreeLists();
    Planned = 0;
    Frame = 0;
    for (int i = 0; i < GC_GENERATION_COUNT; ++i) {
        GCGeneration& generation = Collector.generations[i];
        for (WZObjectBase* object : generation.remembered)
            object->rememberedBy &= ~(1u << i);
        generation = {};
    }
}

// --- settings and figures ---

void GC_Request() {
    Requested = true;
    Planned = OLDEST_PLANNED;
}

void GC_SetGameRunning(bool running) { GameRunning = running; }
bool GC_IsGameRunning() { return GameRunning; }
void GC_SetEnabled(bool enabled) { Enabled = enabled; }
bool GC_IsEnabled() { return Enabled; }
void GC_SetTargetFrameTime(int64_t microseconds) { TargetFrameTime = std::max<int64_t>(0, microseconds); }
int64_t GC_GetTargetFrameTime() { return TargetFrameTime; }
void GC_SetMultithreaded(bool multithreaded) { Multithreaded = multithreaded; }

GCStatistics GC_GetStatistics() {
    GCStatistics statistics;
    if (CycleCompleted) {
        const GCGeneration& generation = Collector.generations[LastCollected];
        statistics.objectsTouched = generation.touched;
        statistics.objectsCollected = generation.collected;
        statistics.traversalTime = generation.traversalTime;
    }
    statistics.collectionTime = GC_GetFreeingTime();
    statistics.frame = Frame;
    statistics.generationCollected = LastCollected;
    for (int slot = 0; slot < Collector.table.Slots(); ++slot) {
        if (const WZObjectBase* object = Collector.table[slot])
            ++statistics.objectsInGeneration[object->generation];
    }
    return statistics;
}

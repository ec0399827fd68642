// The steps of the collector: marking in small portions, and once everything reachable is marked, the sweep,
// which hands the dead objects over to be freed and lets the survivors grow old.
#include "value/collector/collector.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "core/check.h"
#include "core/start_value.h"
#include "core/time/timing.h"
#include "value/arguments.h"
#include "value/collector/collector_state.h"
#include "value/collector/object_release.h"
#include "value/element_references.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"
#include "value/upcalls.h"

bool GC_On = true;

namespace {

// A clock read takes as long as marking an object or two.
constexpr int ITEMS_BETWEEN_CLOCK_READS = 32;

// Objects lie all over the memory, and waiting for each of them takes longer than marking it.
constexpr int ITEMS_PREFETCHED = 16;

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

// A young cycle frees nothing that an old object has ever held, so a game that replaces the contents of a
// large array makes each of them longer than the last while its garbage piles up. Once there are so many
// times the objects that survived the last full cycle, the next one is full too; and later still the
// collector thread is waited for, should it get no time on a busy machine.
constexpr double GROWTH_FOR_FULL_CYCLE = 1.5;
constexpr double GROWTH_FOR_WAITING = 4.0;
constexpr int FEW_OBJECTS = 30000; // growth is measured from here at least

// What a game makes and drops frame by frame still lies in this processor's cache, and is needed again at
// once: to empty it takes the main thread less than to fetch it back from the other. That thread gets the
// batches that are larger than so many times what the frame has made.
constexpr int BATCH_FOR_THREAD = 4;

constexpr char DISPOSE_METHOD[] = "@@Dispose@@";

bool DisposeMethodsRun = false; // while there is a game whose code they can be
bool Enabled = true;            // by game code
bool Requested = false;
bool Multithreaded = true;
int64_t TargetFrameTime = 100; // microseconds
const StartValue SettingsAtStart(Enabled, Multithreaded, TargetFrameTime);

int Frame = 0;   // completed collections
int Planned = 0; // the boundary of the next cycle
int LastCollected = 0;
bool CycleCompleted = false; // by the last step
bool CycleDropped = false;   // the last one, for dispose methods that it called

double SmoothedGrowth = 0;
int PreviousCount = 0;
int CountAtBeginning = 0; // of the running cycle
int FullCycleSurvivors = 0;
int CountAfterStep = 0;

bool HasGrownBy(double factor) {
    return Collector.table.Count() > factor * std::max(FullCycleSurvivors, FEW_OBJECTS);
}

// What a cycle found dead. Most objects only need to be handed over; kept here for their memory.
std::vector<int> DeadSlots;
std::vector<int> DeadSlotsWithCare;

void EndCycle() {
    Collector.workList.clear();
    Collector.nextItem = 0;
    Collector.roots.clear();
    Collector.running = false;
    Collector.boundary = GC_OLDEST_GENERATION;
    Collector.rangeBegin = Collector.rangeEnd = 0;
    Collector.table.EndCycle();
}

// Objects tell the table when they get a dispose method, once the name is known at all. Between two games the
// names are still those of the first.
void LookForDisposeMethods() {
    if (WZObjectBase::DisposeVariable >= 0 || !DisposeMethodsRun) return;
    WZObjectBase::DisposeVariable = Code_Variable_Lookup(DISPOSE_METHOD);
    if (WZObjectBase::DisposeVariable >= 0) Collector.table.SetAllNeedCare();
}

void BeginCycle(int boundary) {
    GCGeneration& generation = Collector.generations[boundary];
    if constexpr (CHECKS_ARE_ON) GC_CheckReferences(Collector.marked);
    LookForDisposeMethods();
    Collector.table.BeginCycle();
    Collector.rangeBegin = boundary == 0 ? Collector.table.FirstYoungSlot() : 0;
    Collector.rangeEnd = Collector.table.Slots();
    ++Collector.epoch;
    Collector.running = true;
    Collector.boundary = boundary;
    Collector.marked = 0;
    CountAtBeginning = Collector.table.Count();
    Collector.bitmap.assign(Collector.table.Slots() / 32 + 1, 0);
    generation.traversalTime = 0;
    // Everything alive hangs on the global object, or on the container, whose global variable game code can
    // overwrite. Mostly they are too old to be looked at, and what hangs on them is remembered.
    for (WZObjectBase* root : {GlobalObject, static_cast<WZObjectBase*>(ObjectContainer)})
        if (root && Collector.table.GenerationOf(root->tableSlot) <= boundary)
            Collector.roots.push_back(root);
    Collector.table.AddRememberedTo(Collector.roots, boundary);
}

int TakeQuota() {
    const int count = Collector.table.Count();
    const int growth = std::max(0, count - PreviousCount);
    PreviousCount = count;
    SmoothedGrowth = SmoothedGrowth * (1 - QUOTA_SMOOTHING) + QUOTA_FACTOR * QUOTA_SMOOTHING * growth;
    return static_cast<int>(SmoothedGrowth);
}

// `near` was asked for a while ago, so it can tell where its cells are. Both may lie beyond the list.
void Prefetch(const std::vector<WZObjectBase*>& list, size_t near, size_t far) {
    if (far < list.size()) __builtin_prefetch(list[far]);
    const WZObjectBase* object = near < list.size() ? list[near] : nullptr;
    if (object && object->Variables()) __builtin_prefetch(object->variables.Cell(0));
}

// The next object to look at, or null when there is none.
WZObjectBase* TakeNext() {
    std::vector<WZObjectBase*>& roots = Collector.roots;
    Collector.isRoot = !roots.empty();
    if (Collector.isRoot) {
        WZObjectBase* object = roots.back();
        roots.pop_back();
        Prefetch(roots, roots.size() - ITEMS_PREFETCHED / 2, roots.size() - ITEMS_PREFETCHED);
        return object;
    }
    while (Collector.nextItem < Collector.workList.size()) {
        const size_t item = Collector.nextItem++;
        Prefetch(Collector.workList, item + ITEMS_PREFETCHED / 2, item + ITEMS_PREFETCHED);
        if (WZObjectBase* object = Collector.workList[item]) return object;
    }
    return nullptr;
}

// False when the time was up first.
bool MarkUntil(int64_t deadline, bool force) {
    const int quota = TakeQuota();
    // New slots are outside of the range, so the bitmap need not grow with the table.
    uint32_t* bitmap = Collector.bitmap.data();
    const int bitCount = static_cast<int>(Collector.bitmap.size()) * 32;
    int worked = 0;
    while (WZObjectBase* object = TakeNext()) {
        object->GCMark(bitmap, bitCount);
        ++worked;
        if (!force && worked % ITEMS_BETWEEN_CLOCK_READS == 0 && worked >= quota && Timing_Time() > deadline)
            return false;
    }
    return true;
}

// Unmarked objects of the generations that the cycle looked at.
[[gnu::flatten]] void FindDead() {
    const GCObjectTable& table = Collector.table;
    DeadSlots.clear();
    DeadSlotsWithCare.clear();
    for (int slot = Collector.rangeBegin; slot < Collector.rangeEnd; ++slot) {
        const bool isMarked = Collector.bitmap[slot / 32] >> (slot % 32) & 1;
        if (isMarked || !table[slot] || table.GenerationOf(slot) > Collector.boundary) continue;
        (table.NeedsCare(slot) ? DeadSlotsWithCare : DeadSlots).push_back(slot);
    }
}

// Hands `visit` each dead object that has a method to call before it goes, with that method.
template<class Visit> void VisitDisposeMethods(Visit visit) {
    const auto lookAt = [&visit](WZObjectBase* object) {
        if (!object || (object->flags & OBJECT_DISPOSED)) return;
        // Without the thread, objects go the way of those that are released on the spot.
        const ScopedValue methods[] = {ScopedValue::Owning(object->GetDisposeMethod()),
                                       Multithreaded ? ScopedValue() : GC_FindDisposeFunction(object)};
        for (const RValue& method : methods)
            if (RValue_GetMethod(method)) visit(object, method);
    };
    if (!DisposeMethodsRun || (Multithreaded && WZObjectBase::DisposeVariable < 0)) return;
    for (int slot : DeadSlotsWithCare)
        lookAt(Collector.table[slot]);
    if (!Multithreaded)
        for (int slot : DeadSlots)
            lookAt(Collector.table[slot]);
}

// A dispose method may store its object, or others that are dead as well, somewhere alive: so once one was
// called, nothing is freed, and a new cycle finds out who is still dead.
void CallDisposeMethods() {
    struct Scope {
        ~Scope() {
            if (CycleDropped) EndCycle(); // also when a method raises an error
        }
    } scope;
    VisitDisposeMethods([](WZObjectBase* object, const RValue& method) {
        CycleDropped = true;
        object->flags |= OBJECT_DISPOSED;
        ScopedValue result;
        Call_ScriptFunctionValue(object, result, method, 0, nullptr);
    });
}

// That new cycle leaves those that have died since to a later one. If it called their methods too, nothing
// would ever be freed in a game that drops such an object in every frame.
void SpareUndisposed() {
    VisitDisposeMethods([](WZObjectBase* object, const RValue&) { Collector.roots.push_back(object); });
    if (Collector.roots.empty()) return;
    MarkUntil(0, true);
    FindDead();
}

// Signs the dead objects off from everything that the main thread can reach.
[[gnu::flatten]] void Sweep() {
    GCObjectTable& table = Collector.table;
    for (int slot : DeadSlotsWithCare) {
        // An object may take another one with it.
        if (table[slot]) table[slot]->DetachWeakRefs();
    }
    std::vector<WZObjectBase*>& batch = GC_Batch();
    for (const std::vector<int>& slots : {std::cref(DeadSlots), std::cref(DeadSlotsWithCare)}) {
        for (int slot : slots) {
            if (!table[slot]) continue;
            batch.push_back(table[slot]);
            table.Remove(slot);
        }
    }
    Reference_ForgetDead(
        [](const WZObjectBase* array) { return Collector.table[array->tableSlot] == array; });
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
    if (boundary >= OLDEST_PLANNED) FullCycleSurvivors = CountAtBeginning - collected;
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

    if (!MarkUntil(start + TargetFrameTime, force)) return;
    if (!force && GC_ThreadIsBusy() && !HasGrownBy(GROWTH_FOR_WAITING)) return;
    GC_WaitForThread();
    GC_ProcessFreeLists();

    const int64_t made = Collector.table.Count() - CountAfterStep;
    FindDead();
    if (std::exchange(CycleDropped, false))
        SpareUndisposed();
    else
        CallDisposeMethods();
    if (CycleDropped) return;
    Sweep();
    const int done = Collector.boundary;
    EndCycle();
    // What survived a look at three generations or more is worth looking at less often.
    if (done >= 2) Collector.table.Promote(done - 1);
    const int collected = static_cast<int>(DeadSlots.size() + DeadSlotsWithCare.size());
    UpdateFigures(done, collected);
    // Last, because the thread looks at slots that promotion may change.
    GC_FreeBatch(Multithreaded && collected > made * BATCH_FOR_THREAD);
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
    if (HasGrownBy(GROWTH_FOR_FULL_CYCLE)) return OLDEST_PLANNED;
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
    if (DisposeMethodsRun && HasVar(DISPOSE_METHOD))
        RValue_CopyConstruct(method, *FindVarByName(DISPOSE_METHOD));
    return method;
}

void GC_CollectGenerations(int generation) {
    CycleCompleted = false;
    if (!GC_On || (!Enabled && !Requested)) return;
    const bool force = Requested || generation >= 0;
    Requested = false;
    if (force && Collector.running) EndCycle();
    if (generation >= 0) Planned = std::min(generation, GC_OLDEST_GENERATION);
    Arg_ResetStringScratch(); // nothing marks the values in it

    MarkAndSweep(Planned, force);
    CountAfterStep = Collector.table.Count();
    if (Collector.running) return;
    LastCollected = Planned;
    // A cycle over fewer generations would take the disposed objects for alive, and they would die again.
    if (!CycleDropped) Planned = PlanNextCycle(LastCollected);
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
    Collector.table.ForgetAll();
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
    CycleDropped = false;
    Frame = 0;
    FullCycleSurvivors = 0;
    for (GCGeneration& generation : Collector.generations)
        generation = {};
    WZObjectBase::DisposeVariable = -1; // the next game has names of its own
}

// --- settings and figures ---

void GC_Request() {
    Requested = true;
    Planned = OLDEST_PLANNED;
}

void GC_SetGameRunning(bool running) { DisposeMethodsRun = running; }
bool GC_IsGameRunning() { return DisposeMethodsRun; }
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
        if (Collector.table[slot]) ++statistics.objectsInGeneration[Collector.table.GenerationOf(slot)];
    }
    return statistics;
}

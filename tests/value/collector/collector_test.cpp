#include "value/object_world.h"

#include <algorithm>
#include <ctime>
#include <numeric>
#include <random>
#include <unordered_set>
#include <vector>

#include "core/check.h"
#include "host/os/clock.h"
#include "script/variables.h"
#include "support/fake_clock.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

class Collector : public ObjectWorld {};

// What the thread itself has spent, so that a busy machine does not count.
int64_t ThreadTime() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * 1000000LL + time.tv_nsec / 1000;
}

// Ten thousand frames of a game that makes and drops everything the collector knows. Each object carries a
// note that tells when it was freed.
TEST_F(Collector, TenThousandFramesOfMakingAndDropping) {
    constexpr int FRAMES = 10000;
    constexpr int KEPT = 500;
    ScopedValue kept = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    GlobalObject->Add("kept", kept, PROPERTY_NORMAL);

    const auto makeStruct = [&](RValue& out) {
        JS_NewPlainObject(out);
        WZObjectBase* object = out.object;
        Watch(object);
        object->AddString("name", "a name of its own", PROPERTY_NORMAL);
        ScopedValue list = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
        list.array->Push(ScopedValue("element"));
        list.array->Push(RValue::Object(object)); // a ring
        object->Add("list", list, PROPERTY_NORMAL);
        object->AddObject("method", JS_NewFunctionObject(Struct_ToString, 0, false), PROPERTY_NORMAL);
        auto* reference = new CWeakRef;
        reference->SetTarget(object);
        object->AddWeakRef(reference);
        object->AddObject("weakSelf", reference, PROPERTY_NORMAL);
    };

    int64_t longestStep = 0;
    int mostObjects = 0;
    for (int frame = 0; frame < FRAMES; ++frame) {
        for (int i = 0; i < 10; ++i) {
            ScopedValue value;
            makeStruct(value);
            if (i != 0) continue;
            // One of ten replaces an older one.
            if (kept.array->length < KEPT) {
                kept.array->Push(value);
            } else {
                OwnerScope owner(kept.array);
                RValue_Assign(kept.array->items[frame % KEPT], value);
            }
        }
        const int64_t start = ThreadTime();
        GC_CollectGenerations(-1);
        longestStep = std::max(longestStep, ThreadTime() - start);
        if (frame % 100 == 0) mostObjects = std::max(mostObjects, ObjectCount());
    }
    std::printf("longest step of the main thread: %lld microseconds; most objects: %d\n",
                static_cast<long long>(longestStep), mostObjects);

    // On a busy machine the collector's thread may get no time: from 120,000 on it is waited for.
    EXPECT_LT(mostObjects, 150000) << "of " << deaths.size() * 4 << " that were made";
    for (int i = 0; i < KEPT; ++i) {
        WZObjectBase* object = kept.array->items[i].object;
        ASSERT_FALSE(IsDead(object));
        EXPECT_STREQ(RValue_GetText(*object->FindVarByName("name")), "a name of its own");
        EXPECT_EQ(object->FindVarByName("list")->array->items[1].object, object);
        EXPECT_EQ(static_cast<CWeakRef*>(object->FindVarByName("weakSelf")->object)->target, object);
    }
    CollectAll();
    EXPECT_EQ(Deaths(), FRAMES * 10 - KEPT);
}

// Random references between objects of all ages, with cycles of every kind in between: whatever can still be
// reached must be alive.
TEST_F(Collector, NeverFreesWhatCanBeReached) {
    std::mt19937 random(7);
    const auto pick = [&](size_t count) { return random() % count; };
    constexpr const char* MEMBERS[] = {"a", "b", "c", "d"};

    for (const bool multithreaded : {true, false}) {
        GC_SetMultithreaded(multithreaded);
        GC_SetTargetFrameTime(0); // cycles take many steps
        for (int frame = 0; frame < 3000; ++frame) {
            // All that a walk from the global object meets.
            std::vector<WZObjectBase*> reachable{GlobalObject};
            std::unordered_set<WZObjectBase*> seen{GlobalObject};
            for (size_t i = 0; i < reachable.size(); ++i) {
                for (const char* member : MEMBERS) {
                    const RValue* cell = reachable[i]->FindVar(Code_Variable_FindAlloc(member));
                    if (!cell || cell->kind != VALUE_OBJECT || !seen.insert(cell->object).second) continue;
                    ASSERT_FALSE(IsDead(cell->object)) << "frame " << frame;
                    reachable.push_back(cell->object);
                }
            }
            for (int change = 0; change < 20; ++change) {
                WZObjectBase* holder = reachable[pick(reachable.size())];
                const char* member = MEMBERS[pick(4)];
                switch (reachable.size() > 1 ? pick(4) : 3) {
                case 0:
                    Clear(holder, member);
                    break;
                case 1:
                    holder->AddObject(member, reachable[1 + pick(reachable.size() - 1)], PROPERTY_NORMAL);
                    break;
                default:
                    Watch(NewStruct(holder, member));
                }
            }
            GC_CollectGenerations(frame % 50 == 0 ? static_cast<int>(pick(4)) : -1);
        }
    }
    for (const char* member : MEMBERS)
        Clear(GlobalObject, member);
    CollectAll();
    EXPECT_EQ(Deaths(), static_cast<int>(deaths.size()));
}

// The value would be freed with the next young cycle, and the old holder read what took its place.
TEST_F(Collector, AReferenceThatItWasNotToldOfIsFoundAtOnce) {
    if (!CHECKS_ARE_ON) GTEST_SKIP() << "this build has no checks";
    const ScopedValue young = NewStruct();
    RValue& cell = GlobalObject->GetOrAddVar(Code_Variable_FindAlloc("untold"));
    cell = young;
    EXPECT_DEATH(GC_CollectGenerations(0), "told of every reference");
    cell = RValue::Undefined();
}

// A game that gathers a hundred thousand live objects: marking them takes many frames, and no frame pays for
// more than its share.
TEST_F(Collector, ReplacingTheContentsOfAnOldArrayLeavesMemoryLevel) {
    constexpr int ALIVE = 40000, REPLACED = 200;
    GC_SetTargetFrameTime(0); // as on the slowest machine
    ScopedValue list = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    GlobalObject->Add("list", list, PROPERTY_NORMAL);
    int most = 0;
    for (int made = 0; made < 20 * ALIVE; ++made) {
        Array_SetElement(list, NewStruct(), nullptr, made % ALIVE);
        if (made % REPLACED != 0) continue;
        GC_CollectGenerations(-1);
        GC_WaitForThread();
        if (made % (10 * REPLACED) != 0) continue;
        const GCStatistics statistics = GC_GetStatistics();
        most = std::max(
            most, std::reduce(statistics.objectsInGeneration, std::end(statistics.objectsInGeneration)));
    }
    EXPECT_LT(most, 3 * ALIVE);
}

TEST_F(Collector, WhatIsUsedAgainIsAsNew) {
    const ScopedValue text("held by the dead");
    const ScopedValue living = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    GlobalObject->Add("living", living, PROPERTY_NORMAL);
    // What dies in its own frame is emptied on the spot, the rest by the collector thread.
    for (const bool diesAtOnce : {true, false, true}) {
        WZObjectBase* holder = NewStruct(GlobalObject, "holder");
        for (int length = 0; length < 20; ++length) {
            ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
            ASSERT_TRUE(array.array->length == 0 && array.array->refCount == 1 && array.array->owner == 0 &&
                        array.array->arrayFlags == 0);
            for (int index = 0; index < length; ++index)
                array.array->Push(index % 2 ? text : living);
            array.array->owner = 7;
            array.array->arrayFlags = ARRAY_IMMUTABLE;
            CScriptRef* method = CScriptRef::Create();
            ASSERT_TRUE(!method->Variables() && !method->statics && method->boundSelf.kind == VALUE_UNSET);
            method->boundSelf = RValue::Object(method->statics = holder);
            method->Add("array", array, PROPERTY_NORMAL);
            holder->AddObject(std::to_string(length).c_str(), method, PROPERTY_NORMAL);
        }
        if (!diesAtOnce) CollectAll();
        Clear(GlobalObject, "holder");
        CollectAll();
        EXPECT_EQ(text.string->Holders(), 1);
        EXPECT_EQ(living.array->refCount, 2);
    }
}

TEST_F(Collector, MarkingKeepsItsBudget) {
    HostFakeClock clock;
    clock.AdvanceAtEveryRead(10); // so time stands for the work that is done between the reads
    ScopedValue list = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    GlobalObject->Add("list", list, PROPERTY_NORMAL);
    std::vector<int64_t> steps;
    int stepsOfCycle = 0;
    int mostSteps = 0;
    for (int frame = 0; frame < 400; ++frame) {
        for (int i = 0; i < 250; ++i)
            list.array->Push(NewStruct());
        const int completed = GC_GetStatistics().frame;
        const int64_t start = Host_Microseconds();
        GC_CollectGenerations(-1);
        steps.push_back(Host_Microseconds() - start);
        stepsOfCycle = GC_GetStatistics().frame == completed ? stepsOfCycle + 1 : 0;
        mostSteps = std::max(mostSteps, stepsOfCycle);
    }
    EXPECT_GT(mostSteps, 10);
    std::sort(steps.begin(), steps.end());
    EXPECT_LT(steps[steps.size() * 9 / 10], 5 * GC_GetTargetFrameTime());
}

// What an older object let go of stays remembered until a cycle looks at both. That such a cycle comes must
// not depend on what the very first one found.
TEST_F(Collector, FreesWhatTheGlobalObjectLetsGoOf) {
    constexpr int FRAMES = 10'000, PATIENCE = 100'000; // on a busy machine a cycle takes longer, but it comes
    GC_CollectGenerations(-1);
    int frame = 0;
    for (; frame < FRAMES || (ObjectCount() > FRAMES / 5 && frame < PATIENCE); ++frame) {
        NewStruct(GlobalObject, "latest");
        GC_CollectGenerations(-1);
    }
    EXPECT_LT(frame, PATIENCE);
}

// Games clear all their globals by name before a restart, which looks at the oldest generation too.
TEST_F(Collector, KeepsWhatTheEngineHoldsWhateverBecomesOfTheGlobals) {
    WZObjectBase* held = NewStruct().object;
    GCObjectContainer_Add(held);
    const int serial = Watch(held);
    Clear(GlobalObject, "ObjectContainer");
    GC_Collect();
    GC_Collect();
    EXPECT_EQ(deaths[serial], 0);
}

TEST_F(Collector, RunsWhenEnabledOrAsked) {
    Watch(NewStruct(GlobalObject, "dropped"));
    Clear(GlobalObject, "dropped");
    GC_SetEnabled(false);
    GC_CollectGenerations(-1);
    EXPECT_EQ(GC_GetStatistics().frame, 0);

    GC_Request();
    GC_CollectGenerations(-1);
    const GCStatistics statistics = GC_GetStatistics();
    EXPECT_EQ(statistics.frame, 1);
    EXPECT_EQ(statistics.generationCollected, 3);
    EXPECT_EQ(statistics.objectsCollected, 1);
    GC_WaitForThread();
    GC_ProcessFreeLists();
    EXPECT_EQ(Deaths(), 1);
}

TEST_F(Collector, LeavesNoDeadValuesInTheScratchArea) {
    // As when compiled game code reads a property that answers an array of its own.
    const RValue& answer = ArgScratch_AllocValue() = RValue::Array(RefDynamicArrayOfRValue_Create());
    EXPECT_EQ(answer.array->refCount, 1);
    CollectAll();
    Arg_ResetStringScratch(); // touches what it still holds
}

// --- dispose methods ---

int DisposeCalls = 0;
bool ComesBack = false;

void OnDispose(RValue&, CInstance* self, CInstance*, int, RValue*) {
    ++DisposeCalls;
    if (ComesBack) GlobalObject->AddObject("saved", reinterpret_cast<WZObjectBase*>(self), PROPERTY_NORMAL);
}

TEST_F(Collector, DyingObjectsAreDisposedOfOnceForEachDeath) {
    DisposeCalls = 0;
    WZObjectBase* object = NewStruct(GlobalObject, "saved");
    Watch(object);
    object->AddObject("@@Dispose@@", JS_NewFunctionObject(OnDispose, 0, false), 0);
    const auto letDie = [&](bool comesBack) {
        ComesBack = comesBack;
        Clear(GlobalObject, "saved");
        CollectAll();
    };
    letDie(true);
    EXPECT_EQ(DisposeCalls, 1);
    EXPECT_EQ(Deaths(), 0) << "its method has stored it";
    letDie(false);
    EXPECT_EQ(DisposeCalls, 2);
    EXPECT_EQ(Deaths(), 1);

    object = NewStruct(GlobalObject, "saved");
    object->AddObject("@@Dispose@@", JS_NewFunctionObject(OnDispose, 0, false), 0);
    GC_SetGameRunning(false); // the scripts are gone
    letDie(false);
    EXPECT_EQ(DisposeCalls, 2);
}

TEST_F(Collector, DisposeMethodsKeepNoGarbageFromBeingFreed) {
    DisposeCalls = 0;
    ComesBack = false;
    const auto addDisposeMethod = [&](WZObjectBase* object) {
        Watch(object);
        object->AddObject("@@Dispose@@", JS_NewFunctionObject(OnDispose, 0, false), 0);
    };
    const auto step = [] {
        GC_Request();
        GC_CollectGenerations(-1);
        GC_WaitForThread();
        GC_ProcessFreeLists();
    };
    addDisposeMethod(NewStruct(GlobalObject, "saved")); // young cycles take it for alive
    step();
    Clear(GlobalObject, "saved");
    for (int restart = 0; restart < 3; ++restart) {
        GC_CollectGenerations(3);
        step();
    }
    EXPECT_EQ(DisposeCalls, 1);
    EXPECT_EQ(Deaths(), 1);

    for (int frame = 0; frame < 100; ++frame) {
        addDisposeMethod(NewStruct().object);
        step();
    }
    EXPECT_GE(Deaths(), 95) << "although every cycle finds a new one";
    CollectAll();
    CollectAll();
    EXPECT_EQ(DisposeCalls, 101);
    EXPECT_EQ(Deaths(), 101);
}

TEST_F(Collector, ReleasingAStructCallsItsDisposeFunction) {
    DisposeCalls = 0;
    ComesBack = true;
    ScopedValue value = NewStruct();
    Watch(value.object);
    value.object->AddObject("dispose", JS_NewFunctionObject(OnDispose, 0, false), PROPERTY_NORMAL);
    WZObjectBase::Dispose(value.object);
    EXPECT_EQ(DisposeCalls, 1);
    EXPECT_EQ(GlobalObject->FindVarByName("saved")->object, value.object);
    EXPECT_EQ(Deaths(), 0) << "somebody holds it now";

    WZObjectBase* locals = Locals_Create(2);
    Watch(locals);
    locals->AddObject("dispose", JS_NewFunctionObject(OnDispose, 0, false), PROPERTY_NORMAL);
    WZObjectBase::Dispose(locals);
    EXPECT_EQ(DisposeCalls, 1) << "a local variable is only called when the function says so";
    EXPECT_EQ(Deaths(), 1);
}

TEST_F(Collector, WithoutItsThreadItCallsTheDisposeFunctionOfDeadStructs) {
    DisposeCalls = 0;
    ComesBack = false;
    GC_SetMultithreaded(false);
    WZObjectBase* object = NewStruct(GlobalObject, "saved");
    Watch(object);
    object->AddObject("dispose", JS_NewFunctionObject(OnDispose, 0, false), PROPERTY_NORMAL);
    CollectAll();
    EXPECT_EQ(DisposeCalls, 0);
    Clear(GlobalObject, "saved");
    CollectAll();
    EXPECT_EQ(DisposeCalls, 1);
    EXPECT_EQ(Deaths(), 1);
}

// --- weak references ---

CWeakRef* NewWeakRef(WZObjectBase* holder, const char* member, WZObjectBase* target) {
    auto* reference = new CWeakRef;
    reference->SetTarget(target);
    target->AddWeakRef(reference);
    holder->AddObject(member, reference, PROPERTY_NORMAL);
    return reference;
}

TEST_F(Collector, WeakReferencesKeepNothingAlive) {
    WZObjectBase* target = NewStruct(GlobalObject, "target");
    CWeakRef* first = NewWeakRef(GlobalObject, "first", target);
    NewWeakRef(GlobalObject, "second", target);
    NewWeakRef(GlobalObject, "third", target);
    const auto read = [&] {
        ScopedValue answer;
        Array_GetIndexed(answer, *first->FindVarByName("ref"), first, WHOLE_VALUE);
        return answer;
    };
    CollectAll();
    EXPECT_EQ(read().object, target);

    Clear(GlobalObject, "second"); // unreachable itself, with its target alive
    CollectAll();
    EXPECT_EQ(target->weakRefs->size(), 2u);

    Clear(GlobalObject, "target");
    CollectAll();
    EXPECT_EQ(read().kind, VALUE_UNDEFINED);
}

} // namespace

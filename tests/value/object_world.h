// A loaded game without any code: a global object and a root container, with the collector at work.
#pragma once

#include <algorithm>
#include <deque>

#include <gtest/gtest.h>

#include "core/memory_manager.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/collector/object_release.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"

class ObjectWorld : public testing::Test {
  protected:
    ObjectWorld() {
        MemoryManager_Init();
        Code_Variable_Init();
        GC_SetBirthGeneration(GC_OLDEST_GENERATION);
        GlobalObject = GlobalScope = WZObjectBase_Alloc(2, VALUE_UNSET, OBJECT_STRUCT, false);
        GlobalObject->AddObject("ObjectContainer", new GCObjectContainer, 0);
        GC_SetBirthGeneration(0);
        GC_StartThread();
        GC_SetGameRunning(true);
    }
    ~ObjectWorld() override {
        GC_SetGameRunning(false);
        GC_SetEnabled(true);
        GC_SetMultithreaded(true);
        GC_SetTargetFrameTime(100);
        GlobalScope = nullptr;
        GC_Shutdown();
        GC_Collect();
        EXPECT_EQ(ObjectCount(), 0);
        GC_ResetGenerations();
        WZObjectBase_FreePools();
    }

    static int ObjectCount() {
        int count = 0;
        for (int inGeneration : GC_GetStatistics().objectsInGeneration)
            count += inGeneration;
        return count;
    }

    static ScopedValue NewStruct() {
        ScopedValue value;
        JS_NewPlainObject(value);
        return value;
    }
    // A struct that a member of another one holds.
    static WZObjectBase* NewStruct(WZObjectBase* holder, const char* member) {
        const ScopedValue value = NewStruct();
        holder->Add(member, value, PROPERTY_NORMAL);
        return value.object;
    }

    // The value can hold no object any more, so the collector may take it.
    static void Clear(WZObjectBase* holder, const char* member) {
        holder->Add(member, RValue::Undefined(), PROPERTY_NORMAL);
    }

    // Gives the object a number, under which `deaths` tells how often it was freed.
    int Watch(WZObjectBase* object) {
        struct DeathNote : ValueOwned {
            DeathNote(std::deque<int>& deaths, int serial) : deaths(deaths), serial(serial) {}
            ~DeathNote() override { ++deaths[serial]; }
            std::deque<int>& deaths;
            int serial;
        };
        const int serial = static_cast<int>(deaths.size());
        deaths.push_back(0);
        object->AddInt("serial", serial, PROPERTY_NORMAL);
        RValue& note = object->GetVarByName("deathNote");
        note = RValue::Ptr(static_cast<ValueOwned*>(new DeathNote(deaths, serial)));
        note.flags = VALUE_OWNS_POINTER;
        return serial;
    }
    bool IsDead(WZObjectBase* object) const {
        return deaths[static_cast<int>(object->FindVarByName("serial")->real)] > 0;
    }
    int Deaths() const { return static_cast<int>(std::count(deaths.begin(), deaths.end(), 1)); }

    std::deque<int> deaths;

    // Whole cycles over everything that was made since the game was loaded. The second one finds what the
    // first one's dispose methods left.
    static void CollectAll() {
        for (int cycle = 0; cycle < 2; ++cycle)
            GC_CollectGenerations(3);
        GC_WaitForThread();
        GC_ProcessFreeLists();
    }
};

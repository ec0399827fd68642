// A room without a frame loop, and objects whose events are routines of the test. What the frame does between
// its stages happens in EndStage.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "core/game_format.h"
#include "core/memory_manager.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "object/room_change_request.h"
#include "object/time/timelines.h"
#include "object/variables/game_state.h"
#include "runner/registration/variable_tables.h"
#include "script/builtin_variables.h"
#include "script/errors.h"
#include "script/link_record.h"
#include "script/variables.h"
#include "support/call_builtin.h"
#include "support/runtime_error.h"
#include "value/collector/collector.h"
#include "value/collector/object_release.h"
#include "value/scoped_value.h"

using EventRoutine = std::function<void(CInstance* self)>;

class ObjectWorld : public testing::Test {
  protected:
    ObjectWorld() {
        MemoryManager_Init();
        Variable_RegisterBuiltIns();
        Code_Variable_Init();
        GlobalObject = GlobalScope = WZObjectBase_Alloc(2, VALUE_UNSET, OBJECT_STRUCT, false);
        GlobalObject->AddObject("ObjectContainer", new GCObjectContainer, 0);
        LayersEnabled = false;
        CurrentInstances = &room;
        LastInstanceID = FIRST_INSTANCE_ID;
        Game = {};
        LinkRecord.events = functions.data();
        LinkRecord.codeEntryCount = static_cast<int32_t>(functions.size());
    }
    ~ObjectWorld() override {
        RoomChangeRequest = ROOM_CHANGE_NONE;
        for (RoomInstanceList* list : {&room.active, &room.deactivated})
            for (CInstance* instance : *list)
                Remove(instance);
        CurrentInstances = nullptr;
        TimeLine_FreeAll();
        Object_Free();
        ObjectEventLists_Free();
        routines.clear();
        LinkRecord = {};
        Error_Reset();
        GlobalScope = nullptr;
        GC_Shutdown();
        GC_Collect();
        GC_ResetGenerations();
        WZObjectBase_FreePools();
        Variable_FreeBuiltIns();
    }

    // An object that answers these events.
    static int NewObject(int parent = -1) {
        const int index = Object_Add();
        Object_SetParent(Object_Get(index), Object_Get(parent));
        return index;
    }
    void On(int object, int type, int subtype, EventRoutine routine) {
        Object_Get(object)->DefineEvent(type, subtype, NewEvent(object, std::move(routine)));
        Object_SetParent(Object_Get(object), Object_Get(object)->parent); // descendants answer it too
        ObjectEventLists_Build();
    }
    std::unique_ptr<ObjectEvent> NewEvent(int owner, EventRoutine routine) {
        const auto code = static_cast<uint32_t>(routines.size());
        routines.push_back(std::move(routine));
        return std::unique_ptr<ObjectEvent>(new ObjectEvent{std::make_unique<CCode>(code), owner});
    }
    // Writes down who got which event: "id:type.number".
    void Log(int object, int type, int subtype) {
        On(object, type, subtype, [this](CInstance* self) { Note(self); });
    }
    void Note(const CInstance* self) {
        log += (log.empty() ? "" : " ") + std::to_string(self->id - FIRST_INSTANCE_ID) + ":" +
               std::to_string(EventTypeCurrent) + "." + std::to_string(EventNumber);
    }
    std::string TakeLog() { return std::exchange(log, ""); }

    static CInstance* Create(int object, int depth = 0) {
        return Instance_CreateAtDepth(object, 0, 0, depth);
    }

    void EndStage() {
        if (!ActivationChangeList.IsEmpty()) {
            for (CInstance* instance : room.deactivated)
                if (!instance->Has(INSTANCE_DEACTIVATED)) Wake(instance);
            for (CInstance* instance : room.active)
                if (instance->Has(INSTANCE_DEACTIVATED)) PutToSleep(instance);
            ActivationChangeList.Clear();
        }
        for (CInstance* instance : ChangedObjectList) {
            CInstance_ApplyObjectChange(instance);
            instance->Set(INSTANCE_OBJECT_CHANGED, false);
        }
        ChangedObjectList.Clear();
        DepthChangeList.Clear();
        for (CInstance* instance : DeadInstances)
            Remove(instance);
    }

    static ScopedValue Get(WZObjectBase* self, const char* name, int arrayIndex = WHOLE_VALUE) {
        ScopedValue value;
        Variable_BuiltIn_Get(self, Variable_BuiltIn_Find(name), arrayIndex, value);
        return value;
    }
    static void Set(WZObjectBase* self, const char* name, const RValue& value, int arrayIndex = WHOLE_VALUE) {
        EXPECT_TRUE(Variable_BuiltIn_Set(self, Variable_BuiltIn_Find(name), arrayIndex, value)) << name;
    }

    // Calls a built-in function with real numbers.
    static double Call(BuiltinTable table, const std::string& name, CInstance* self,
                       std::initializer_list<double> numbers = {}) {
        std::vector<RValue> arguments;
        std::ranges::transform(numbers, std::back_inserter(arguments), RValue::Real);
        return CallBuiltinFor(self, table, name, std::move(arguments)).real;
    }

    RoomInstances room;
    std::string log;
    inline static CInstance* eventOther; // of the event that began last

  private:
    static constexpr int MOST_ROUTINES = 64;

    template<int Index> static void Run(CInstance* self, CInstance* other) {
        eventOther = other;
        const EventRoutine routine = routines[Index]; // it may add others
        routine(self);
    }
    using Functions = std::array<LinkedEvent, MOST_ROUTINES>;
    template<int... Indices> static Functions MakeFunctions(std::integer_sequence<int, Indices...>) {
        return {LinkedEvent{"event", reinterpret_cast<void (*)()>(Run<Indices>), nullptr}...};
    }
    inline static std::vector<EventRoutine> routines;
    inline static Functions functions = MakeFunctions(std::make_integer_sequence<int, MOST_ROUTINES>());

    static void Remove(CInstance* instance) {
        instance->RemoveFromIdMap();
        instance->Unlink();
        GCObjectContainer_Remove(instance);
    }
    void Wake(CInstance* instance) {
        room.deactivated.Remove(instance);
        room.InsertByDepth(instance);
        instance->Set(INSTANCE_IN_DEACTIVATED_LIST, false);
        Object_AddInstance(instance->object, instance);
    }
    void PutToSleep(CInstance* instance) {
        room.active.Remove(instance);
        room.deactivated.AddLast(instance);
        Object_RemoveInstance(instance);
        instance->Set(INSTANCE_IN_DEACTIVATED_LIST);
    }
};

#include "object/builtin_tables.h"
#include "object/object_world.h"

namespace {

class Events : public ObjectWorld {};

constexpr int A = 100001, B = 100002, C = 100003; // ids in the order of creation

TEST_F(Events, InstancesThatAPassMakesWaitForTheNextOne) {
    const int object = NewObject();
    On(object, EVENT_STEP, STEP_NORMAL, [&](CInstance* self) {
        Note(self);
        if (self->id == A) Create(object);
        if (self->id == B) Instance_DestroyTarget(self, self, C, true, false);
    });
    Create(object);
    Create(object);
    Create(object);
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EXPECT_EQ(TakeLog(), "1:3.0 2:3.0") << "the third was destroyed before its turn, the fourth is too young";
    EndStage();
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EXPECT_EQ(TakeLog(), "1:3.0 2:3.0 4:3.0");
}

TEST_F(Events, EveryStageGoesOnWhateverItsEventsDoToTheOthers) {
    const int before = NewObject(), after = NewObject();
    const EventRoutine upset = [&](CInstance* self) {
        Note(self);
        if (self->id != A) return;
        Create(before);
        CInstance_FindById(B)->Destroy();
        CInstance_FindById(C)->ChangeObject(after, true);
    };
    for (int object : {before, after})
        for (int type : {EVENT_STEP, EVENT_ALARM})
            On(object, type, 0, upset);
    const int timeline = TimeLine_Add();
    TimeLine_Get(timeline)->AddMoment(0, NewEvent(-1, upset));
    const struct {
        const char* name;
        std::function<void()> run;
        std::string log;
    } stages[] = {{"step", [] { EventPass().Perform(EVENT_STEP, STEP_NORMAL); }, "1:3.0 3:3.0"},
                  {"alarm", HandleAlarm, "1:2.0 3:2.0"},
                  {"timeline", TimeLine_StepInstances, "1:100000.0 3:100000.0"}};
    for (const auto& stage : stages) {
        LastInstanceID = FIRST_INSTANCE_ID;
        for (int i = 0; i < 3; ++i) {
            CInstance* instance = Create(before);
            instance->SetAlarm(0, 1);
            instance->SetTimelineIndex(timeline);
            instance->Set(INSTANCE_TIMELINE_RUNNING);
        }
        stage.run();
        EXPECT_EQ(TakeLog(), stage.log) << stage.name;
        EndStage();
        EXPECT_EQ(Instance_Count(nullptr, nullptr, before), 2) << stage.name;
        EXPECT_EQ(Instance_Count(nullptr, nullptr, after), 1) << stage.name;
        Instance_DestroyTarget(nullptr, nullptr, TARGET_ALL, false, false);
        EndStage();
    }
}

TEST_F(Events, EventInheritedClimbsOneDefinitionAtATime) {
    const int grandparent = NewObject(), parent = NewObject(grandparent), middle = NewObject(parent),
              child = NewObject(middle);
    std::string definers;
    for (int object : {grandparent, parent, child}) // the one in the middle has no event of its own
        On(object, EVENT_OTHER, OTHER_USER_0, [&](CInstance* self) {
            definers += std::to_string(EventObject) + " ";
            PerformEventInherited(self, self);
            definers += std::to_string(EventObject) + " ";
        });
    Call(Event_Builtins(), "event_user", Create(child), {0});
    Call(Event_Builtins(), "event_user", Create(child), {INT32_MAX});
    EXPECT_EQ(definers, "3 1 0 0 1 3 ");
    EXPECT_EQ(EventObject, -1);
    EXPECT_TRUE(Object_Get(middle)->HasEvent(EVENT_OTHER, OTHER_USER_0));
    EXPECT_FALSE(Object_Get(middle)->GetOwnEvent(EVENT_OTHER, OTHER_USER_0));
}

TEST_F(Events, OnTheWayToAnotherRoomOnlyWhatStaysGoesOn) {
    const int object = NewObject();
    constexpr int TYPES[] = {EVENT_CREATE, EVENT_DESTROY, EVENT_ALARM,    EVENT_STEP,
                             EVENT_OTHER,  EVENT_DRAW,    EVENT_CLEAN_UP, EVENT_PRE_CREATE};
    CInstance* instance = Create(object);
    for (int type : TYPES)
        Log(object, type, 0);
    const auto performAll = [&] {
        for (int type : TYPES)
            PerformEvent(instance, instance, object, type, 0);
        return TakeLog();
    };
    RoomChangeRequest = 1;
    EXPECT_EQ(performAll(), "1:12.0");
    instance->Set(INSTANCE_PERSISTENT);
    EXPECT_EQ(performAll(), "1:0.0 1:1.0 1:2.0 1:7.0 1:12.0 1:14.0");
    instance->Set(INSTANCE_PERSISTENT, false);
    room.persistent = true;
    EXPECT_EQ(performAll(), "1:0.0 1:1.0 1:2.0 1:7.0 1:12.0 1:14.0");
    PerformEventAll(EVENT_OTHER, 0);
    EXPECT_EQ(TakeLog(), "");
    RoomChangeRequest = ROOM_CHANGE_NONE;
    ErrorPending = true; // cleaning up would hide it
    PerformEvent(instance, instance, object, EVENT_CLEAN_UP, 0);
    ErrorPending = false;
    EXPECT_EQ(TakeLog(), "");
    CurrentInstances = nullptr; // only asynchronous events come without a room
    PerformEvent(instance, instance, object, EVENT_OTHER, 0);
    EXPECT_EQ(TakeLog(), "");
    PerformEventDirect(instance, instance, object, EVENT_OTHER, 0);
    EXPECT_EQ(TakeLog(), "1:7.0");
    CurrentInstances = &room;
}

TEST_F(Events, NestingEndsAtTheLimitAndLeavesNoTrace) {
    const int object = NewObject();
    int deepest = 0;
    On(object, EVENT_OTHER, OTHER_USER_0, [&](CInstance* self) {
        deepest = EventDepth;
        RelativeFlag = true;
        PerformEvent(self, self, object, EVENT_OTHER, OTHER_USER_0);
    });
    CInstance* instance = Create(object);
    EXPECT_EQ(ErrorOf([&] { PerformEvent(instance, instance, object, EVENT_OTHER, OTHER_USER_0); }),
              "PerformEvent recursion depth failure - check for infinite loops, check objects for parenting");
    EXPECT_EQ(deepest, 32);
    EXPECT_EQ(EventDepth, 0);
    EXPECT_EQ(EventObject, -1);
    EXPECT_FALSE(RelativeFlag);
}

TEST_F(Events, AlarmsCountDownAndRingOnce) {
    const int object = NewObject();
    for (int number : {0, 1, 11})
        On(object, EVENT_ALARM, number, [&, number](CInstance* self) {
            Note(self);
            if (number == 0) Create(object)->SetAlarm(11, 1); // too young for all alarms of this stage
        });
    CInstance* instance = Create(object);
    const struct { int number, steps; } alarms[] = {{0, 1}, {1, 2}, {11, 0}, {12, 5}};
    for (const auto& alarm : alarms)
        Call(Event_Builtins(), "alarm_set", instance, {double(alarm.number), double(alarm.steps)});
    HandleAlarm();
    EXPECT_EQ(TakeLog(), "1:2.0");
    EXPECT_EQ(instance->GetAlarm(11), -1) << "an alarm of 0 is over without ringing";
    EXPECT_EQ(Call(Event_Builtins(), "alarm_get", instance, {12}), -1);
    HandleAlarm();
    EXPECT_EQ(TakeLog(), "1:2.1 2:2.11");
    HandleAlarm();
    EXPECT_EQ(TakeLog(), "");
}

TEST_F(Events, GameCodeMayRebuildObjectsWhileAPassRuns) {
    const int first = NewObject(), second = NewObject(), third = NewObject();
    Log(second, EVENT_STEP, STEP_NORMAL);
    Log(third, EVENT_STEP, STEP_NORMAL);
    On(first, EVENT_STEP, STEP_NORMAL, [&](CInstance* self) {
        Note(self);
        Object_Delete(first); // the object whose event this is
        Object_Delete(second);
    });
    for (int object : {first, first, second, third})
        Create(object);
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EXPECT_EQ(TakeLog(), "1:3.0");
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EXPECT_EQ(TakeLog(), "4:3.0");
    EXPECT_EQ(CInstance_FindById(A)->object, nullptr);
    EXPECT_EQ(CInstance_FindById(A)->object_index, first);
}

} // namespace

#include <algorithm>
#include <random>

#include "object/builtin_tables.h"
#include "object/instances/engine_instances.h"
#include "object/object_world.h"
#include "script/methods.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "vm/upcalls.h"

namespace {

constexpr int A = 100001, B = 100002, C = 100003; // ids in the order of creation

class Instances : public ObjectWorld {
  protected:
    void LogLife(int object) {
        for (int type : {EVENT_PRE_CREATE, EVENT_CREATE, EVENT_DESTROY, EVENT_CLEAN_UP})
            Log(object, type, 0);
    }
    static int Count(int target) { return Instance_Count(nullptr, nullptr, target); }
    // The ids that a walk over the target meets, counted from 1.
    static std::string Walk(int target, bool includeDeactivated = false) {
        std::string ids;
        for (CInstanceIterator walk(target, nullptr, nullptr, includeDeactivated);
             WZObjectBase* object = walk.Current(); walk.Next())
            ids += std::to_string(Object_AsInstance(object)->id - FIRST_INSTANCE_ID);
        return ids;
    }
    template<class List> static std::vector<CInstance*> Gather(const List& list) {
        std::vector<CInstance*> instances;
        for (CInstance* instance : list)
            instances.push_back(instance);
        return instances;
    }
};

// --- creation ---

TEST_F(Instances, AreFoundByTheirIdsHoweverFarApartThoseAre) {
    const int object = NewObject();
    std::vector<CInstance*> made;
    for (int count = 0; count < 4; ++count) {
        made.push_back(Create(object));
        LastInstanceID += 65535; // the low bits are the same
    }
    const int32_t gone[] = {made[1]->id, made[3]->id};
    made[1]->Destroy();
    made[3]->Destroy();
    EndStage();
    for (const int32_t id : gone)
        EXPECT_EQ(CInstance_FindById(id), nullptr);
    for (CInstance* instance : {made[0], made[2]})
        EXPECT_EQ(CInstance_FindById(instance->id), instance);
}

TEST_F(Instances, BeginWithTheirObjectsLooksAndTheVariablesTheyAreGiven) {
    const int object = NewObject();
    Object_Get(object)->solid = true;
    Object_Get(object)->persistent = true;
    Object_Get(object)->depth = 7;

    ScopedValue settings, method;
    Struct_NewValue(settings);
    const int speed = Code_Variable_FindAlloc("hit_points"), act = Code_Variable_FindAlloc("act");
    Variable_SetValue(settings.object, speed, WHOLE_VALUE, RValue::Real(12));
    Variable_SetValue(settings.object, Code_Variable_FindAlloc("x"), WHOLE_VALUE, RValue::Real(40));
    Method_NewValue(method);
    static_cast<CScriptRef*>(method.object)->boundSelf = settings;
    Variable_SetValue(settings.object, act, WHOLE_VALUE, method);

    std::string seen;
    for (int type : {EVENT_PRE_CREATE, EVENT_CREATE})
        On(object, type, 0, [&](CInstance* self) { seen += self->FindVar(speed) ? "set " : "unset "; });
    CInstance* instance = Instance_CreateAtDepth(object, 3, 4, 5, {.variables = settings.object});
    EXPECT_EQ(seen, "unset set ");
    EXPECT_EQ(instance->x, 40);
    EXPECT_EQ(instance->xstart, 3);
    EXPECT_EQ(instance->depth, 5);
    EXPECT_TRUE(instance->Has(INSTANCE_SOLID) && instance->Has(INSTANCE_PERSISTENT) &&
                instance->Has(INSTANCE_CREATE_RAN));
    const auto boundTo = [=](WZObjectBase* holder) {
        return RValue_GetMethod(*holder->FindVar(act))->boundSelf.object;
    };
    EXPECT_EQ(boundTo(instance), instance);
    EXPECT_EQ(boundTo(settings.object), settings.object);
}

TEST_F(Instances, AreGivenTheValuesOfPropertiesAndNoEmptyCells) {
    ScopedValue target;
    Struct_NewValue(target);
    auto* reference = new CWeakRef;
    reference->SetTarget(target.object);
    target.object->AddWeakRef(reference);
    reference->GetVarByName("x");

    CInstance* instance = Instance_CreateAtDepth(NewObject(), 3, 4, 5, {.variables = reference});
    EXPECT_EQ(instance->GetVarByName("ref").object, target.object);
    EXPECT_EQ(instance->x, 3);
}

TEST_F(Instances, CannotBeMadeOfNothing) {
    EXPECT_EQ(ErrorOf([] { Create(99); }), "Creating instance for non-existing object: 99");
    ErrorSuppression quiet;
    EXPECT_EQ(Call(Instance_Builtins(), "instance_create_depth", nullptr, {0, 0, 0, 99}), -1);
    EXPECT_EQ(Call(Instance_Builtins(), "instance_create_layer", nullptr, {0, 0, 0, 99}), -4);
    EXPECT_EQ(Call(Instance_Builtins(), "instance_create_layer", nullptr, {0, 0, 5, double(NewObject())}),
              -4);
    CurrentInstances = nullptr;
    EXPECT_EQ(Create(0), nullptr);
    CurrentInstances = &room;
}

TEST_F(Instances, StandInTheRoomByDepthAndThenByArrival) {
    const int object = NewObject();
    for (int depth : {0, 10, 10, 5, -5})
        Create(object, depth);
    EXPECT_EQ(Walk(TARGET_ALL), "51423");
    EXPECT_EQ(Call(Instance_Builtins(), "instance_id_get", nullptr, {0}), 100005);
    EXPECT_EQ(Call(Instance_Builtins(), "instance_id_get", nullptr, {5}), -4);
}

// They stand in no room, and yet the collector must leave them alone.
TEST_F(Instances, OfTheEngineLiveUntilItEndsThem) {
    CInstance* holder = EngineInstance_Create();
    const auto address = reinterpret_cast<uintptr_t>(holder);
    GC_Collect();
    EXPECT_TRUE(GC_FindObject(address));
    EngineInstance_End(holder);
    EXPECT_FALSE(holder);
    GC_Collect();
    EXPECT_FALSE(GC_FindObject(address));
}

// --- destruction ---

TEST_F(Instances, AreDestroyedOnceWhateverTheirLastEventsDo) {
    const int object = NewObject();
    LogLife(object);
    On(object, EVENT_DESTROY, 0, [&](CInstance* self) {
        Note(self);
        Call(Instance_Builtins(), "instance_destroy", self);
        Call(Instance_Builtins(), "instance_destroy", self, {double(self->id), 0});
        if (self->id < 100010) Create(object); // must not be destroyed in turn
    });
    Create(object);
    Create(object);
    TakeLog();
    Instance_DestroyTarget(nullptr, nullptr, object, true, false);
    EXPECT_EQ(TakeLog(), "1:1.0 3:14.0 3:0.0 1:12.0 2:1.0 4:14.0 4:0.0 2:12.0");
    EXPECT_EQ(Count(object), 2);
    EXPECT_EQ(DeadInstances.Count(), 2);
    Call(Instance_Builtins(), "instance_destroy", nullptr, {C, 0});
    EXPECT_EQ(TakeLog(), "3:12.0");
    EndStage();
    EXPECT_EQ(CInstance_FindById(A), nullptr);
    EXPECT_EQ(Walk(object), "4");
}

TEST_F(Instances, WhoseLastEventsThrowAreNeitherLostNorLeftHalfDead) {
    struct Thrown {};
    const int object = NewObject();
    int throwsIn = EVENT_DESTROY;
    for (const int type : {EVENT_DESTROY, EVENT_CLEAN_UP})
        On(object, type, 0, [&throwsIn, type](CInstance*) {
            if (type == throwsIn) throw Thrown{};
        });
    Create(object);
    Create(object);
    EXPECT_THROW(Instance_DestroyTarget(nullptr, nullptr, object, true, false), Thrown);
    EXPECT_EQ(Count(object), 2);
    throwsIn = EVENT_CLEAN_UP;
    EXPECT_THROW(Instance_DestroyTarget(nullptr, nullptr, object, true, false), Thrown);
    EXPECT_EQ(Count(object), 1);
    throwsIn = -1;
    Instance_DestroyTarget(nullptr, nullptr, object, true, false);
    EXPECT_EQ(Count(object), 0);
}

TEST_F(Instances, CopiesLeadLivesOfTheirOwn) {
    const int object = NewObject();
    double copy = 0;
    On(object, EVENT_DESTROY, 0, [&](CInstance* self) {
        Note(self);
        if (!copy) copy = Call(Instance_Builtins(), "instance_copy", self, {0});
    });
    CInstance* original = Create(object);
    const int id = Code_Variable_FindAlloc("hit_points");
    Variable_SetValue(original, id, WHOLE_VALUE, RValue::Real(3));
    original->SetPathPosition(0.5f);
    original->SetAlarm(2, 8);
    original->Destroy(); // the copy is made by a dying instance
    EndStage();
    CInstance* instance = CInstance_FindById(static_cast<int>(copy));
    ASSERT_TRUE(instance && instance->IsAlive());
    EXPECT_EQ(instance->FindVar(id)->real, 3);
    EXPECT_EQ(instance->motionState->path_position, 0.5f);
    EXPECT_EQ(instance->GetAlarm(2), 8);
    EXPECT_TRUE(instance->Has(INSTANCE_CREATE_RAN));
    TakeLog();
    instance->Destroy();
    EXPECT_EQ(TakeLog(), "2:1.0");
}

// --- change of object ---

TEST_F(Instances, ChangeTheirObjectAtOnceAndTheirPlaceAtTheEndOfTheStage) {
    const int family = NewObject(), before = NewObject(family), between = NewObject(),
              after = NewObject(family);
    for (int object : {before, between, after})
        LogLife(object);
    CInstance* instance = Create(before);
    Create(after, -1);
    TakeLog();
    On(before, EVENT_STEP, STEP_NORMAL, [&](CInstance* self) {
        Call(Instance_Builtins(), "instance_change", self, {double(between), 0});
        Call(Instance_Builtins(), "instance_change", self, {double(after), 1});
    });
    On(after, EVENT_STEP, STEP_NORMAL, [&](CInstance* self) { Note(self); });
    Object_Get(after)->depth = -9;
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EXPECT_EQ(TakeLog(), "1:1.0 1:12.0 1:14.0 1:0.0 2:3.0") << "its new kind's step is for the next frame";
    EXPECT_EQ(Count(before), 0);
    EXPECT_EQ(Count(after), 2);
    EXPECT_EQ(Walk(after), "21");
    EXPECT_EQ(Walk(family), "12") << "once, though both objects are of the family";
    EXPECT_EQ(Walk(before), "1") << "walks that have begun go on";
    EndStage();
    EXPECT_EQ(Walk(before), "");
    EXPECT_EQ(Walk(after), "21");
    EXPECT_EQ(Walk(family), "21");
    EXPECT_EQ(Walk(TARGET_ALL), "12");
    EXPECT_EQ(ErrorOf([=] { instance->ChangeObject(99, true); }),
              "Asking to change into non-existing object: 99");
}

// --- sleep ---

TEST_F(Instances, SleepUntilTheyAreWoken) {
    const int parent = NewObject(), child = NewObject(parent);
    Log(parent, EVENT_STEP, STEP_NORMAL);
    for (int object : {parent, child, parent})
        Create(object);
    CInstance* first = CInstance_FindById(A);
    const auto step = [&] {
        EventPass().Perform(EVENT_STEP, STEP_NORMAL);
        return TakeLog();
    };
    Call(Instance_Builtins(), "instance_deactivate_all", first, {1});
    EXPECT_EQ(step(), "1:3.0");
    EXPECT_EQ(Count(parent), 1);
    EndStage();
    EXPECT_EQ(Walk(parent), "1");
    EXPECT_EQ(Walk(parent, true), "123");
    Call(Instance_Builtins(), "instance_activate_object", first, {double(child)});
    EXPECT_EQ(Count(child), 1) << "awake, though not yet back in the lists";
    EXPECT_EQ(Walk(child), "2");
    Call(Instance_Builtins(), "instance_deactivate_object", first, {double(child)});
    EXPECT_EQ(Count(child), 0);
    Call(Instance_Builtins(), "instance_activate_all", first);
    Call(Instance_Builtins(), "instance_activate_all", first);
    EXPECT_EQ(ActivationChangeList.Count(), 2);
    EndStage();
    EXPECT_EQ(step(), "1:3.0 3:3.0 2:3.0");
    Create(parent);
    Call(Instance_Builtins(), "instance_deactivate_all", first, {0});
    EXPECT_EQ(Count(TARGET_ALL), 0) << "new instances are not forgotten";
}

TEST_F(Instances, SleepByTheRegionTheyStandIn) {
    const int object = NewObject();
    const struct { float left, right; } places[] = {{0, 10}, {20, 30}, {31, 40}};
    for (const auto& place : places) {
        CInstance* instance = Create(object);
        instance->x = instance->bbox_left = place.left;
        instance->bbox_right = place.right;
        instance->Set(INSTANCE_BBOX_DIRTY, false);
    }
    // A box that touches the region's edge is inside.
    Call(Instance_Builtins(), "instance_deactivate_region", nullptr, {10, 0, 20, 10, 1, 0});
    EXPECT_EQ(Count(object), 1);
    Call(Instance_Builtins(), "instance_deactivate_region", CInstance_FindById(C), {10, 0, 20, 10, 0, 1});
    EXPECT_TRUE(CInstance_FindById(C)->IsAlive());
    // Without a sprite or mask only the position counts.
    Call(Instance_Builtins(), "instance_activate_region", nullptr, {10, 0, 20, 10, 1});
    EXPECT_FALSE(CInstance_FindById(A)->IsAlive());
    EXPECT_TRUE(CInstance_FindById(B)->IsAlive());
}

// --- questions ---

TEST_F(Instances, AreFoundByTarget) {
    const int parent = NewObject(), child = NewObject(parent), childless = NewObject();
    for (int x : {5, 1, 9})
        Create(x == 1 ? parent : child)->x = static_cast<float>(x);
    CInstance* self = CInstance_FindById(B);
    const auto ask = [=](const char* function, std::initializer_list<double> numbers) {
        return Call(Instance_Builtins(), function, self, numbers);
    };
    EXPECT_EQ(ask("instance_exists", {double(parent)}), 1);
    EXPECT_EQ(ask("instance_exists", {double(childless)}), 0);
    EXPECT_EQ(ask("instance_exists", {TARGET_SELF}), 1);
    EXPECT_EQ(ask("instance_exists", {TARGET_NOONE}), 0);
    EXPECT_EQ(ask("instance_exists", {-7}), 0);
    EXPECT_EQ(ask("instance_find", {double(child), 1}), C);
    EXPECT_EQ(ask("instance_find", {double(child), -1}), -4);
    EXPECT_EQ(ask("instance_number", {double(parent)}), 3);
    EXPECT_EQ(ask("instance_number", {C}), 1);
    EXPECT_EQ(ask("instance_nearest", {6, 0, double(parent)}), A);
    EXPECT_EQ(ask("instance_nearest", {0, 0, double(child)}), A);
    EXPECT_EQ(ask("instance_furthest", {0, 0, TARGET_ALL}), C);
    EXPECT_EQ(ask("instance_nearest", {0, 0, A}), -4);

    std::vector<WZObjectBase*> found;
    CInstance_FindById(A)->Deactivate();
    EXPECT_EQ(Instance_FirstLive(child), CInstance_FindById(C));
    EXPECT_EQ(Instance_FirstLive(A), CInstance_FindById(A)) << "by id, a sleeping one too";
    EXPECT_TRUE(Instance_CollectLive(parent, found));
    EXPECT_EQ(found.size(), 2u);
    found.clear();
    EXPECT_FALSE(Instance_CollectLive(childless, found));
    Instance_CollectForWith(A, found);
    EXPECT_TRUE(found.empty());
}

// The lists of their objects learn of it only when the stage ends.
TEST_F(Instances, BelongToTheirFamilyAsSoonAsTheyWakeOrChange) {
    const int foe = NewObject(), bat = NewObject(foe), stone = NewObject();
    const auto countInWith = [](int target) {
        std::vector<WZObjectBase*> found;
        Instance_CollectForWith(target, found);
        return int(found.size());
    };
    CInstance* sleeper = Create(bat);
    sleeper->Deactivate();
    EndStage();
    sleeper->Activate();
    for (int target : {foe, bat, int(TARGET_ALL)}) {
        EXPECT_EQ(Count(target), 1) << target;
        EXPECT_EQ(countInWith(target), 1) << target;
        EXPECT_EQ(Instance_Nearest(0, 0, target), sleeper) << target;
    }
    CInstance* changed = Create(stone);
    EndStage();
    changed->ChangeObject(bat, false);
    sleeper->ChangeObject(foe, false);
    EXPECT_EQ(Count(foe), 2);
    EXPECT_EQ(countInWith(foe), 2);
    EXPECT_EQ(Count(bat), 1);

    sleeper->Destroy();
    EXPECT_EQ(Instance_FirstOfTarget(nullptr, nullptr, foe), changed) << "the dead one stands in front of it";
    changed->Destroy();
    EXPECT_EQ(Instance_FirstOfTarget(nullptr, nullptr, foe), sleeper) << "better than none";
}

TEST_F(Instances, WakeWhereTheyStoodAmongTheirKind) {
    const int parent = NewObject(), child = NewObject(parent);
    for (int object : {parent, child, parent, child, parent})
        Create(object, -LastInstanceID); // in the room they stand the other way round
    const auto each = [](std::initializer_list<int> numbers, void (CInstance::*change)()) {
        for (int number : numbers)
            (CInstance_FindById(FIRST_INSTANCE_ID + number)->*change)();
    };
    each({1, 2, 4}, &CInstance::Deactivate);
    EndStage();
    EXPECT_EQ(Walk(parent), "35");
    Create(parent);
    CInstance_FindById(FIRST_INSTANCE_ID + 4)->ChangeObject(parent, false);
    EndStage();
    each({1, 2, 4}, &CInstance::Activate);
    EndStage();
    EXPECT_EQ(Walk(parent), "123564") << "who has changed comes last";
    Log(parent, EVENT_STEP, STEP_NORMAL);
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EXPECT_EQ(TakeLog(), "1:3.0 3:3.0 5:3.0 6:3.0 4:3.0 2:3.0");

    each({1, 2, 3, 4, 5, 6}, &CInstance::Deactivate);
    EndStage();
    Instance_ActivateTarget(nullptr, nullptr, TARGET_ALL);
    EXPECT_EQ(Instance_FindLiving(nullptr, nullptr, parent, 0)->id, A)
        << "already in the event that wakes them";
}

TEST_F(Instances, ThatOnlyNodOffLeaveNothingToPutInOrder) {
    CInstance* instance = Create(NewObject());
    instance->Deactivate();
    EXPECT_FALSE(ActivationChangeList.IsEmpty());
    instance->Activate();
    EXPECT_TRUE(ActivationChangeList.IsEmpty());
}

// Searches go on from where the last one ended, whatever has happened since.
TEST_F(Instances, KeepTheirNumbersInOrderWhileTheCrowdChanges) {
    const int parent = NewObject(), first = NewObject(parent), second = NewObject(parent);
    const int objects[] = {parent, first, second}, targets[] = {parent, first, second, TARGET_ALL};
    std::mt19937 random(38);
    const auto below = [&](size_t limit) { return int(random() % limit); };
    const auto anybody = [&] {
        return CInstance_FindById(FIRST_INSTANCE_ID + 1 + below(LastInstanceID - FIRST_INSTANCE_ID));
    };
    int asked[std::size(targets)] = {};
    for (int i = 0; i < 30; ++i)
        Create(objects[below(3)], below(3));
    for (int turn = 0; turn < 4000; ++turn) {
        CInstance* instance = anybody();
        const int deed = below(12);
        if (deed < 2)
            Create(objects[below(3)], below(3));
        else if (deed == 2)
            EndStage();
        else if (instance && deed == 3)
            instance->Destroy();
        else if (instance && deed == 4)
            instance->ChangeObject(objects[below(3)], false);
        else if (instance && deed == 5 && !instance->Has(INSTANCE_DEAD))
            instance->Has(INSTANCE_DEACTIVATED) ? instance->Activate() : instance->Deactivate();

        const int which = below(std::size(targets)), target = targets[which];
        std::vector<WZObjectBase*> living;
        for (CInstanceIterator walk(target, nullptr, nullptr); WZObjectBase* one = walk.Current();
             walk.Next())
            if (Object_AsInstance(one)->IsAlive()) living.push_back(one);
        int& number = asked[which]; // mostly the next one, sometimes one before or far away
        number = below(8) ? number + 1 : below(2) ? number - 1 : below(living.size() + 2);
        if (number > int(living.size())) number = 0;
        const bool exists = number >= 0 && number < int(living.size());
        ASSERT_EQ(Instance_FindLiving(nullptr, nullptr, target, number), exists ? living[number] : nullptr)
            << turn;

        int count = 0, place = 0;
        for (const RoomInstanceList* list : {&room.active, &room.deactivated})
            for (const CInstance* one : *list)
                count += one->IsAlive() && (target == TARGET_ALL || Instance_IsOfTarget(*one, target));
        ASSERT_EQ(Count(target), count) << turn;
        for (CInstance* one : room.active)
            if (place++ == number) {
                ASSERT_EQ(Instance_GetNth(number), one) << turn;
            }
        const auto inTurn = [before = int64_t(0)](const CInstance* one) mutable {
            return std::exchange(before, one->turn) < one->turn;
        };
        for (int object : objects) {
            const std::vector<CInstance*> own = Gather(Object_Get(object)->instances),
                                          family = Gather(Object_Get(object)->instancesWithDescendants);
            ASSERT_TRUE(std::ranges::all_of(own, inTurn) && std::ranges::all_of(family, inTurn)) << turn;
        }
    }
}

} // namespace

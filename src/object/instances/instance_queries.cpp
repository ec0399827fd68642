// Counting and finding instances.
#include <array>
#include <limits>

#include "object/instances/instance_services.h"
#include "object/instances/newcomers.h"
#include "object/objects.h"

namespace {

bool IsAlive(WZObjectBase* object) {
    const CInstance* instance = Object_AsInstance(object);
    return instance && instance->IsAlive();
}

// Of the instances that "all" or an object names, the one that `isBetter` prefers; the first of equals.
template<class IsBetter>
CInstance* FindByDistance(float x, float y, int32_t target, float distance, IsBetter isBetter) {
    CInstance* best = nullptr;
    const auto look = [&](const auto& list) {
        for (CInstance* instance : list) {
            if (!instance->IsAlive()) continue;
            const float dx = instance->x - x, dy = instance->y - y;
            const float candidate = dx * dx + dy * dy;
            if (!isBetter(candidate, distance)) continue;
            distance = candidate;
            best = instance;
        }
    };
    if (!CurrentInstances) return nullptr;
    if (target == TARGET_ALL)
        look(CurrentInstances->active);
    else if (const CObject* object = target < FIRST_INSTANCE_ID ? Object_Get(target) : nullptr)
        look(object->instancesWithDescendants);
    Instance_VisitNewcomers(target, [&](CInstance* instance) {
        look(std::array{instance});
        return true;
    });
    return best;
}

} // namespace

// --- by number ---------------------------------------------------------------------------------------------

namespace {

struct Members {
    using Place = CInstance*;
    static CInstance* Next(const CInstance* instance) { return RoomInstanceList::Next(instance); }
    static CInstance* Previous(const CInstance* instance) { return RoomInstanceList::Previous(instance); }
    static bool Counts(const CInstance*) { return true; }
    static float GetRank(const CInstance* instance) { return instance->sortedDepth; }
};
struct LivingMembers : Members {
    static bool Counts(const CInstance* instance) { return instance->IsAlive(); }
};

// Of the list that was asked last.
const RoomInstanceList* NumberedList = nullptr;
InstanceNumbers<Members> MemberNumbers;
InstanceNumbers<LivingMembers> LivingNumbers;

// The list of the current room, which must exist, with the numbers that belong to it.
const RoomInstanceList& PrepareNumbers() {
    const RoomInstanceList& list = CurrentInstances->active;
    // A list that ends with instances in it tells nobody, and another one may come to lie in its place.
    if (NumberedList != &list || MemberNumbers.KnownCount() != list.Count()) {
        NumberedList = &list;
        MemberNumbers.Forget();
        LivingNumbers.Forget();
        MemberNumbers.Count(list.First());
    }
    return list;
}

} // namespace

void RoomNumbers_Join(const RoomInstanceList& list, CInstance* instance) {
    if (&list != NumberedList) return;
    MemberNumbers.Join(instance);
    LivingNumbers.Join(instance);
}
void RoomNumbers_Leave(const RoomInstanceList& list, CInstance* instance) {
    if (&list != NumberedList) return;
    MemberNumbers.Leave(instance);
    LivingNumbers.Leave(instance);
}

LifeChange::LifeChange(CInstance& instance) : instance(instance), wasAlive(instance.IsAlive()) {}
LifeChange::~LifeChange() {
    if (instance.IsAlive() == wasAlive) return;
    const int32_t by = wasAlive ? -1 : 1;
    for (const FamilyPlace& place : instance.familyPlaces)
        static_cast<InstanceFamily*>(place.list)->ChangeLife(place.node, by);
    if (NumberedList && instance.roomLink.list == NumberedList) LivingNumbers.Change(&instance, by);
}

int32_t Instance_Count(WZObjectBase* self, WZObjectBase* other, int32_t target) {
    if (target == TARGET_SELF) return IsAlive(self);
    if (target == TARGET_OTHER) return IsAlive(other);
    if (!CurrentInstances) return 0;
    if (target >= FIRST_INSTANCE_ID) return IsAlive(CInstance_FindById(target));

    int32_t count = 0;
    if (target == TARGET_ALL) {
        count = LivingNumbers.Count(PrepareNumbers().First());
    } else if (CObject* object = Object_Get(target)) {
        count = object->instancesWithDescendants.CountLiving();
        for (const CInstance* instance : ChangedObjectList) // some have left the family
            count -= instance->IsAlive() && object->instancesWithDescendants.Holds(*instance) &&
                     !Instance_IsOfTarget(*instance, target);
    }
    Instance_VisitNewcomers(target, [&](const CInstance* instance) {
        count += instance->IsAlive();
        return true;
    });
    return count;
}

CInstance* Instance_FindLiving(WZObjectBase* self, WZObjectBase* other, int32_t target, int32_t number) {
    if (number < 0) return nullptr;
    if (target == TARGET_ALL && CurrentInstances) {
        CInstance* const first = PrepareNumbers().First();
        CInstance* found = LivingNumbers.Find(first, number);
        number -= found ? 0 : LivingNumbers.Count(first);
        Instance_VisitNewcomers(target, [&](CInstance* instance) {
            if (!found && instance->IsAlive() && number-- == 0) found = instance;
            return !found;
        });
        return found;
    }
    CInstanceIterator walk(target, self, other);
    if (CObject* object = target >= 0 && target < FIRST_INSTANCE_ID ? Object_Get(target) : nullptr) {
        InstanceFamily& family = object->instancesWithDescendants;
        if (number < family.CountLiving()) return family.FindLiving(number);
        number -= family.CountLiving();
        walk.SkipListed();
    }
    for (; WZObjectBase* found = walk.Current(); walk.Next())
        if (IsAlive(found) && number-- == 0) return Object_AsInstance(found);
    return nullptr;
}

CInstance* Instance_GetNth(int32_t number) {
    return CurrentInstances ? MemberNumbers.Find(PrepareNumbers().First(), number) : nullptr;
}

// --- by distance -------------------------------------------------------------------------------------------

CInstance* Instance_Nearest(float x, float y, int32_t target) {
    return FindByDistance(x, y, target, std::numeric_limits<float>::max(), std::less<>());
}
CInstance* Instance_Furthest(float x, float y, int32_t target) {
    return FindByDistance(x, y, target, -1, std::greater<>());
}

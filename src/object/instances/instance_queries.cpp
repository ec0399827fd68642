// Counting and finding instances.
#include <limits>

#include "object/instances/instance_services.h"
#include "object/objects.h"

namespace {

bool IsAlive(WZObjectBase* object) {
    const CInstance* instance = Object_AsInstance(object);
    return instance && instance->IsAlive();
}

template<class List> int32_t CountAlive(const List& list) {
    int32_t count = 0;
    for (const CInstance* instance : list)
        count += instance->IsAlive();
    return count;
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
    return best;
}

} // namespace

int32_t Instance_Count(WZObjectBase* self, WZObjectBase* other, int32_t target) {
    if (target == TARGET_SELF) return IsAlive(self);
    if (target == TARGET_OTHER) return IsAlive(other);
    if (!CurrentInstances) return 0;
    if (target == TARGET_ALL) return CountAlive(CurrentInstances->active);
    if (target >= FIRST_INSTANCE_ID) return IsAlive(CInstance_FindById(target));
    const CObject* object = Object_Get(target);
    if (!object) return 0;

    int32_t count = 0;
    for (const CInstance* instance : object->instancesWithDescendants)
        count += instance->IsAlive() && !instance->Has(INSTANCE_OBJECT_CHANGED);
    for (const CInstance* instance : ChangedObjectList)
        count += instance->IsAlive() && instance->object_index == target;
    for (const CInstance* instance : ActivationChangeList)
        count += instance->IsAlive() && instance->object_index == target &&
                 instance->Has(INSTANCE_IN_DEACTIVATED_LIST) && !instance->Has(INSTANCE_OBJECT_CHANGED);
    return count;
}

CInstance* Instance_GetNth(int32_t number) {
    if (!CurrentInstances || number < 0 || number >= CurrentInstances->active.Count()) return nullptr;
    CInstance* instance = CurrentInstances->active.First();
    while (number-- > 0)
        instance = RoomInstanceList::Next(instance);
    return instance;
}

CInstance* Instance_Nearest(float x, float y, int32_t target) {
    return FindByDistance(x, y, target, std::numeric_limits<float>::max(), std::less<>());
}
CInstance* Instance_Furthest(float x, float y, int32_t target) {
    return FindByDistance(x, y, target, -1, std::greater<>());
}

// What the numbers mean by which game code names instances.
#include <algorithm>

#include "builtins/upcalls.h"
#include "object/instances/newcomers.h"
#include "object/objects.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "value/upcalls.h"
#include "vm/upcalls.h"

bool Instance_IsOfTarget(const CInstance& instance, int32_t target) {
    if (target >= FIRST_INSTANCE_ID) return instance.id == target;
    return instance.object_index == target || (instance.object && instance.object->HasAncestor(target));
}

// --- the walk ----------------------------------------------------------------------------------------------

CInstanceIterator::CInstanceIterator(int32_t target, WZObjectBase* self, WZObjectBase* other,
                                     bool includeDeactivated)
    : target(target), includeDeactivated(includeDeactivated) {
    if (target == TARGET_SELF) {
        single = self;
    } else if (target == TARGET_OTHER) {
        single = other;
    } else if (target == TARGET_GLOBAL) {
        single = GlobalObject;
    } else if (target >= FIRST_INSTANCE_ID) {
        single = CInstance_FindById(target);
    } else if (target == TARGET_ALL && CurrentInstances) {
        stage = ALL;
        instance = CurrentInstances->active.First();
    } else if ((object = Object_Get(target))) {
        stage = LISTED;
        node = object->instancesWithDescendants.Head();
    }
}

WZObjectBase* CInstanceIterator::Current() {
    if (stage == SINGLE) return single;
    while (!FindInStage()) {
        if (stage == (target == TARGET_ALL ? ACTIVATED : DEACTIVATED)) return nullptr;
        EnterNextStage();
    }
    return stage == LISTED ? node->item : instance;
}

bool CInstanceIterator::FindInStage() {
    if (stage == LISTED) return node;
    while (instance && !BelongsToStage(*instance))
        instance = Following();
    return instance;
}

// Each instance is met once, though it may be in several lists.
bool CInstanceIterator::BelongsToStage(const CInstance& candidate) const {
    if (stage == ALL) return true;
    if (target == TARGET_ALL) return candidate.Has(INSTANCE_IN_DEACTIVATED_LIST);
    const bool belongs = Instance_IsOfTarget(candidate, target);
    const bool isChanged = belongs && ChangedObjectList.Contains(&candidate);
    if (stage == CHANGED) return isChanged && !object->instancesWithDescendants.Holds(candidate);
    // Awake again, but not back in the object's lists.
    const bool isWaking = belongs && !isChanged && candidate.Has(INSTANCE_IN_DEACTIVATED_LIST) &&
                          ActivationChangeList.Contains(&candidate);
    if (stage == ACTIVATED) return isWaking;
    return belongs && !isChanged && !isWaking;
}

CInstance* CInstanceIterator::Following() const {
    switch (stage) {
    case CHANGED:
        return ChangedObjectList.Next(instance);
    case ACTIVATED:
        return ActivationChangeList.Next(instance);
    default:
        return RoomInstanceList::Next(instance);
    }
}

void CInstanceIterator::EnterNextStage() {
    stage = stage == ALL ? ACTIVATED : static_cast<Stage>(stage + 1);
    if (stage == CHANGED) instance = ChangedObjectList.First();
    if (stage == ACTIVATED) instance = ActivationChangeList.First();
    if (stage == DEACTIVATED)
        instance = includeDeactivated && CurrentInstances ? CurrentInstances->deactivated.First() : nullptr;
}

void CInstanceIterator::Next() {
    if (stage == SINGLE)
        single = nullptr;
    else if (stage == LISTED)
        node = node ? node->next : nullptr;
    else if (instance)
        instance = Following();
}

// --- what the interpreter and the variables ask ------------------------------------------------------------

namespace {

// Calls `visit` for the instances that "all", an object or an id names, newcomers included, each once, in any
// state. Stops when it answers false.
template<class Visit> void VisitTarget(int target, Visit visit) {
    if (target >= FIRST_INSTANCE_ID) {
        if (CInstance* instance = CInstance_FindById(target)) visit(instance);
        return;
    }
    const auto visitAll = [&](const auto& list) {
        for (CInstance* instance : list)
            if (!visit(instance)) return false;
        return true;
    };
    if (target == TARGET_ALL) {
        if (!CurrentInstances || !visitAll(CurrentInstances->active)) return;
    } else {
        const CObject* object = Object_Get(target);
        if (!object || !visitAll(object->instancesWithDescendants)) return;
    }
    Instance_VisitNewcomers(target, visit);
}

// By id a deactivated instance can be reached.
bool IsReachable(const CInstance& instance, int target) {
    return !instance.Has(target >= FIRST_INSTANCE_ID ? INSTANCE_DEAD : INSTANCE_DEAD_OR_INACTIVE);
}

} // namespace

// Of an object's instances the first living one: whoever died or fell asleep in this stage is still listed in
// front of it.
WZObjectBase* Instance_FirstOfTarget(WZObjectBase* self, WZObjectBase* other, int target) {
    const bool namesMany = target == TARGET_ALL || (target >= 0 && target < FIRST_INSTANCE_ID);
    WZObjectBase* living = namesMany ? Instance_FirstLive(target) : nullptr;
    return living ? living : CInstanceIterator(target, self, other).Current();
}

void Instance_CollectOfTarget(WZObjectBase* self, WZObjectBase* other, int target,
                              std::vector<WZObjectBase*>& out) {
    for (CInstanceIterator walk(target, self, other); WZObjectBase* object = walk.Current(); walk.Next()) {
        const CInstance* instance = Object_AsInstance(object);
        if (!instance || instance->IsAlive()) out.push_back(object);
    }
}

WZObjectBase* Instance_FirstLive(int target) {
    WZObjectBase* first = nullptr;
    VisitTarget(target, [&](CInstance* instance) {
        if (IsReachable(*instance, target)) first = instance;
        return !first;
    });
    return first;
}

[[gnu::flatten]] WZObjectBase* Instance_OnlyLive(int target) {
    WZObjectBase* only = nullptr;
    VisitTarget(target, [&](CInstance* instance) {
        if (!IsReachable(*instance, target)) return true;
        only = only ? nullptr : instance;
        return only != nullptr;
    });
    return only;
}

bool Instance_CollectLive(int target, std::vector<WZObjectBase*>& out) {
    bool found = target == TARGET_ALL && !CurrentInstances; // without a room there is nobody to miss
    VisitTarget(target, [&](CInstance* instance) {
        if (IsReachable(*instance, target)) out.push_back(instance);
        // Of an object's instances, one that waits for its new lists counts whatever has become of it.
        const bool waits = ChangedObjectList.Contains(instance) || ActivationChangeList.Contains(instance);
        found |= waits && target >= 0 && target < FIRST_INSTANCE_ID;
        return true;
    });
    return found || !out.empty();
}

void Instance_CollectForWith(int target, std::vector<WZObjectBase*>& out) {
    VisitTarget(target, [&](CInstance* instance) {
        if (instance->IsAlive()) out.push_back(instance);
        return true;
    });
}

const char* Instance_ObjectName(WZObjectBase* instance) {
    const CObject* object = static_cast<CInstance*>(instance)->object;
    return object ? object->name.c_str() : nullptr;
}

bool Instance_IsManaged(WZObjectBase* instance) {
    return static_cast<CInstance*>(instance)->Has(INSTANCE_MANAGED);
}

int Instance_Id(WZObjectBase* instance) { return static_cast<CInstance*>(instance)->id; }

// Who has woken, or changed into another object, stands in the new lists only when the stage has ended.
// Whoever looks for the members of a family, or for everybody, looks here as well.
#pragma once

#include <utility>

#include "object/objects.h"

// Calls `visit` for those that "all" or an object names but does not list yet, each once and in any state,
// until it answers false.
template<class Visit> void Instance_VisitNewcomers(int32_t target, Visit visit) {
    if (target == TARGET_ALL) {
        for (CInstance* instance : ActivationChangeList)
            if (instance->Has(INSTANCE_IN_DEACTIVATED_LIST) && !visit(instance)) return;
        return;
    }
    const CObject* object = target < FIRST_INSTANCE_ID ? Object_Get(target) : nullptr;
    if (!object) return;
    const auto isNew = [=](const CInstance& instance) {
        return Instance_IsOfTarget(instance, target) && !object->instancesWithDescendants.Holds(instance);
    };
    for (CInstance* instance : ChangedObjectList)
        if (isNew(*instance) && !visit(instance)) return;
    for (CInstance* instance : ActivationChangeList)
        if (isNew(*instance) && !ChangedObjectList.Contains(instance) && !visit(instance)) return;
}

// Whether it is one of those. Whoever comes across many instances need not look through all newcomers.
inline bool Instance_IsNewcomer(const CInstance& instance, const CObject& object) {
    return (ChangedObjectList.Contains(&instance) || ActivationChangeList.Contains(&instance)) &&
           Instance_IsOfTarget(instance, object.index) && !object.instancesWithDescendants.Holds(instance);
}
// Of two, the lower one is visited first.
inline std::pair<bool, int64_t> Newcomer_GetTurn(const CInstance* instance) {
    return {!ChangedObjectList.Contains(instance), instance->changeTurn};
}

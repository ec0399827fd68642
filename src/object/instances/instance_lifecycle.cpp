// How instances turn into others, and how they end.
#include "core/check.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "object/session_frame.h"
#include "script/errors.h"

SessionFrame PlayedFrame;

namespace {

// The instance is gone afterwards, even if its Clean Up event throws.
void CleanUpAndMark(CInstance* instance) {
    struct Marker {
        ~Marker() { Instance_MarkDestroyed(instance); }
        CInstance* instance;
    } marker{instance};
    instance->CleanUp();
}

void DestroyLater(CInstance* instance, bool executeEvent) {
    if (instance->Has(INSTANCE_DESTROY_PENDING)) return;
    const LifeChange change(*instance);
    instance->Set(INSTANCE_DESTROY_PENDING);
    instance->Set(INSTANCE_PENDING_RUNS_EVENT, executeEvent && !Event_IsHeldBack(instance, EVENT_DESTROY));
    instance->destroyFrame = PlayedFrame.number;
    g_ActiveSnapshotStale = true;
    ++PendingDestroyCount;
}

std::vector<WZObjectBase*> Gather(int32_t target, WZObjectBase* self, WZObjectBase* other) {
    std::vector<WZObjectBase*> found;
    for (CInstanceIterator walk(target, self, other); WZObjectBase* object = walk.Current(); walk.Next())
        found.push_back(object);
    return found;
}

} // namespace

// --- change ------------------------------------------------------------------------------------------------

bool Instance_CanChangeInto(int32_t object) {
    if (Object_Exists(object)) return true;
    Error_Raise("Asking to change into non-existing object: %d", object);
    return false;
}

void CInstance::ChangeObject(int32_t index, bool performEvents) {
    if (!Instance_CanChangeInto(index)) return;
    if (index == object_index || !IsInARoom()) return;
    if (performEvents && !Has(INSTANCE_DESTROY_RAN | INSTANCE_CLEANED_UP | INSTANCE_AWAITS_CREATE)) {
        Instance_PerformEvent(this, this, EVENT_DESTROY, 0);
        Instance_PerformEvent(this, this, EVENT_CLEAN_UP, 0); // the new object has its own to come
    }
    // Until the stage ends, its old object lists it as well, and collisions by point or circle find it under
    // both: existing games still ask for what it was in the same event.
    ChangeObjectDeferred(index);
    if (performEvents) Instance_Begin(this);
}

// --- end ---------------------------------------------------------------------------------------------------

void Instance_MarkDestroyed(CInstance* instance) {
    if (instance->Has(INSTANCE_DESTROY_PENDING) && !instance->Has(INSTANCE_DESTROYED)) {
        CHECK_RULE(PendingDestroyCount > 0, "every instance that is to go later was counted");
        --PendingDestroyCount;
    }
    const LifeChange change(*instance);
    instance->Set(INSTANCE_DESTROYED);
    DepthChangeList.Remove(instance);
    DeadInstances.AddLast(instance);
    (instance->Has(INSTANCE_DEACTIVATED) ? g_DeactivatedSnapshotStale : g_ActiveSnapshotStale) = true;
}

void CInstance::CleanUp() {
    if (Has(INSTANCE_CLEANED_UP)) return;
    Set(INSTANCE_CLEANED_UP);
    if (!Has(INSTANCE_AWAITS_CREATE)) Instance_PerformEvent(this, this, EVENT_CLEAN_UP, 0);
}

void CInstance::Destroy() {
    if (Has(INSTANCE_DESTROY_RAN) || !IsInARoom()) return;
    Set(INSTANCE_DESTROY_RAN);
    try {
        // After Clean Up, the Destroy event would work with what has been freed.
        if (!Has(INSTANCE_CLEANED_UP | INSTANCE_AWAITS_CREATE))
            Instance_PerformEvent(this, this, EVENT_DESTROY, 0);
    } catch (...) {
        Set(INSTANCE_DESTROY_RAN, false); // it lives on, and gets its Clean Up when it does end
        throw;
    }
    CleanUpAndMark(this);
}

void Instance_DestroyTarget(WZObjectBase* self, WZObjectBase* other, int32_t target, bool executeEvent,
                            bool immediate) {
    // Gathered first: an instance that its own kind's Destroy event creates would be destroyed in turn, for
    // ever.
    for (WZObjectBase* object : Gather(target, self, other)) {
        CInstance* instance = Object_AsInstance(object);
        if (!instance) {
            Error_Raise("not an instance");
            continue;
        }
        const bool managed = instance->Has(INSTANCE_MANAGED);
        if (managed && PlayedFrame.isBeingDrawn)
            Error_Raise("Unable to destroy managed object during draw event");
        if (instance->Has(INSTANCE_DESTROYED | INSTANCE_DEACTIVATED) || !instance->IsInARoom()) continue;
        if (managed && !immediate && PlayedFrame.destroysLater) {
            DestroyLater(instance, executeEvent);
        } else if (executeEvent) {
            instance->Destroy();
        } else if (!instance->Has(INSTANCE_DESTROY_RAN)) {
            instance->Set(INSTANCE_DESTROY_RAN);
            CleanUpAndMark(instance);
        }
    }
}

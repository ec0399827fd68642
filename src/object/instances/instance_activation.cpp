// Deactivated instances keep their place and their variables, but nothing happens to them until they are
// activated again. Either change counts at once; the room moves the instance to its other list at the end of
// the stage.
#include <algorithm>

#include "object/instances/instance_services.h"
#include "object/objects.h"

bool g_ActiveSnapshotStale = true;
bool g_DeactivatedSnapshotStale = true;

// --- one instance ------------------------------------------------------------------------------------------

void CInstance::SetDeactivated(bool on) {
    if (Has(INSTANCE_DEACTIVATED) == on) return;
    if (!on) MarkCollisionDirty();
    const LifeChange change(*this);
    Set(INSTANCE_DEACTIVATED, on);
    g_ActiveSnapshotStale = g_DeactivatedSnapshotStale = true;
}

void CInstance::Activate() {
    if (!IsInCurrentRoom() || !Has(INSTANCE_IN_DEACTIVATED_LIST))
        // games put all to sleep and wake those near the player, in every frame
        ActivationChangeList.Remove(this);
    else if (ActivationChangeList.AddLast(this) && !ChangedObjectList.Contains(this))
        changeTurn = Instance_NextTurn();
    SetDeactivated(false);
}

void CInstance::Deactivate() {
    if (IsInCurrentRoom() && !Has(INSTANCE_IN_DEACTIVATED_LIST)) ActivationChangeList.AddLast(this);
    SetDeactivated(true);
}

// --- snapshots ---------------------------------------------------------------------------------------------

namespace {

bool IsOnlyDeactivated(const CInstance& instance) {
    return (instance.instanceFlags & INSTANCE_DEAD_OR_INACTIVE) == INSTANCE_DEACTIVATED;
}
bool IsAlive(const CInstance& instance) { return instance.IsAlive(); }

void Append(InstanceSnapshot& snapshot, const RoomInstanceList& list, bool (*belongs)(const CInstance&)) {
    for (CInstance* instance : list)
        if (belongs(*instance)) snapshot.push_back(instance);
}

} // namespace

const InstanceSnapshot& Instance_ActiveSnapshot() {
    static InstanceSnapshot snapshot;
    if (!g_ActiveSnapshotStale) return snapshot;
    g_ActiveSnapshotStale = false;
    snapshot.clear();
    if (!CurrentInstances) return snapshot;
    Append(snapshot, CurrentInstances->active, IsAlive);
    // Activated in this stage, and still in their old list.
    if (!ActivationChangeList.IsEmpty()) Append(snapshot, CurrentInstances->deactivated, IsAlive);
    return snapshot;
}

const InstanceSnapshot& Instance_DeactivatedSnapshot() {
    static InstanceSnapshot snapshot;
    if (!g_DeactivatedSnapshotStale) return snapshot;
    g_DeactivatedSnapshotStale = false;
    snapshot.clear();
    if (!CurrentInstances) return snapshot;
    if (!ActivationChangeList.IsEmpty()) Append(snapshot, CurrentInstances->active, IsOnlyDeactivated);
    Append(snapshot, CurrentInstances->deactivated, IsOnlyDeactivated);
    return snapshot;
}

// --- many instances ----------------------------------------------------------------------------------------

// Until the stage ends, they are found as they wake.
void Instance_Activate(std::vector<CInstance*> sleepers) {
    std::ranges::sort(sleepers, {}, &CInstance::turn);
    for (CInstance* instance : sleepers)
        instance->Activate();
}

void Instance_ActivateWhere(const std::function<bool(CInstance& sleeper)>& isMeant) {
    std::vector<CInstance*> sleepers;
    for (CInstance* instance : Instance_DeactivatedSnapshot()) {
        if (!isMeant(*instance)) continue;
        if (instance->Has(INSTANCE_IN_DEACTIVATED_LIST))
            sleepers.push_back(instance);
        else
            instance->Activate();
    }
    Instance_Activate(std::move(sleepers));
}

// --- what a target names -----------------------------------------------------------------------------------

namespace {

void ActivateUnlessDead(WZObjectBase* object) {
    CInstance* instance = Object_AsInstance(object);
    if (instance && !instance->Has(INSTANCE_DEAD)) instance->Activate();
}

} // namespace

void Instance_ActivateTarget(WZObjectBase* self, WZObjectBase* other, int32_t target) {
    if (target == TARGET_SELF) {
        ActivateUnlessDead(self);
    } else if (target == TARGET_OTHER) {
        ActivateUnlessDead(other);
    } else if (target >= FIRST_INSTANCE_ID) {
        ActivateUnlessDead(CInstance_FindById(target));
    } else if (target >= 0 || target == TARGET_ALL) {
        Instance_ActivateWhere([=](const CInstance& instance) {
            return target == TARGET_ALL || Instance_IsOfTarget(instance, target);
        });
    }
}

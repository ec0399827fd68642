#include "physics/categories.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "core/consoles.h"
#include "core/game_format.h"
#include "core/time/timing.h"
#include "object/events.h"
#include "object/objects.h"
#include "object/upcalls.h"
#include "physics/physics_object.h"
#include "physics/sleepers.h"
#include "script/errors.h"

// --- who has collision events for whom ---------------------------------------------------------------------

namespace {

constexpr uint64_t FEATURE_PHYSICS_PAIRS = uint64_t(1) << 57;

// Filled only for games that may use physics.
std::unordered_set<uint64_t> g_CollisionObjectPairs;           // the larger index in the upper half
std::unordered_map<int32_t, int32_t> g_CollisionPartnerCounts; // by object

uint64_t PairOf(int32_t object, int32_t other) {
    return uint64_t(std::max(object, other)) << 32 | uint32_t(std::min(object, other));
}

bool MayUsePhysics() {
    if (g_HeaderFeatureMask & FEATURE_PHYSICS_PAIRS) return true;
    for (const auto& entry : ObjectTable)
        if (entry.value->usesPhysics) return true;
    return false;
}

void ListPair(int32_t object, int32_t other) {
    if (!g_CollisionObjectPairs.insert(PairOf(object, other)).second || other < 0) return;
    ++g_CollisionPartnerCounts[object];
    if (other != object) ++g_CollisionPartnerCounts[other];
}

int32_t CountPartners(int32_t object) {
    const auto found = g_CollisionPartnerCounts.find(object);
    return found != g_CollisionPartnerCounts.end() ? found->second : 0;
}

} // namespace

void CreateColPairs() {
    const int64_t start = Timing_Time();
    int withEvents = 0;
    const int32_t objects = MayUsePhysics() ? ObjectCount : 0;
    for (int32_t index = 0; index < objects; ++index) {
        const CObject* object = Object_Get(index);
        if (!object) continue;
        bool hasEvent = false;
        for (const auto& event : object->events) {
            if (event.key >> 32 != EVENT_COLLISION) continue;
            hasEvent = true;
            ListPair(index, static_cast<int32_t>(event.key));
        }
        withEvents += hasEvent;
    }
    const auto elapsed = static_cast<long long>(Timing_Time() - start);
    DebugConsole.Output("CreateColPairs took %lfs %lld usecs for %d object types obj_col_numb=%d "
                        "physobjcount=%d resizes %d final size %d\n",
                        double(elapsed / 1000) / 1000.0, elapsed, ObjectCount, withEvents, 0, 0,
                        int(g_CollisionObjectPairs.size()));
}

void FreeColPairs() {
    g_CollisionObjectPairs.clear();
    g_CollisionPartnerCounts.clear();
}

// --- the table ---------------------------------------------------------------------------------------------

namespace {

constexpr size_t MOST_CATEGORIES = 32;

// The farthest ancestor up to which all have as many partners.
int32_t HolderOf(int32_t object) {
    const CObject* holder = Object_Get(object);
    while (holder && holder->parent && CountPartners(holder->parent->index) == CountPartners(object))
        holder = holder->parent;
    return holder ? holder->index : object;
}

} // namespace

int32_t CollisionCategoryTable::Find(int32_t holder) const {
    const auto found = std::ranges::find(categories, holder, &Category::holder);
    return found != categories.end() ? int32_t(found - categories.begin()) : -1;
}

int32_t CollisionCategoryTable::Assign(int32_t object) {
    if (CountPartners(object) == 0) return -1;
    const int32_t holder = HolderOf(object);
    if (Find(holder) < 0 && categories.size() == MOST_CATEGORIES) {
        Error_Raise(
            "Unable to assign a collision category for object %s.\nConsider using parenting to reduce "
            "collision overheads where possible.",
            Object_GetName(holder));
        return -1;
    }
    if (Find(holder) < 0) categories.push_back({holder});
    const int32_t own = Find(holder);
    for (int32_t other = 0; other < int32_t(categories.size()); ++other) {
        const bool areJoined = categories[own].mask >> other & 1;
        if (areJoined || !g_CollisionObjectPairs.contains(PairOf(object, categories[other].holder))) continue;
        categories[own].mask |= 1u << other;
        categories[other].mask |= 1u << own;
        masksChanged = true;
    }
    return own;
}

bool CollisionCategoryTable::MayTouch(b2Fixture& first, b2Fixture& second) const {
    const int16_t group = first.GetFilterData().groupIndex;
    if (group != 0 && group == second.GetFilterData().groupIndex) return group > 0;
    const int32_t one = BoundFixture::Of(first).category, other = BoundFixture::Of(second).category;
    return one >= 0 && other >= 0 && (categories[one].mask >> other & 1);
}

// Asked once for each pair that comes near. Of one that sleeps through it the library says no more than this.
bool CollisionCategoryTable::ShouldCollide(b2Fixture* first, b2Fixture* second) {
    const bool collide = MayTouch(*first, *second);
    if (collide) Sleepers_WakeOfPair(*first, *second);
    return collide;
}

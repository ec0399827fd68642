#include "physics/categories.h"

#include <algorithm>

#include "collision/collision_events.h"
#include "object/objects.h"
#include "physics/physics_object.h"
#include "physics/sleepers.h"
#include "script/errors.h"

namespace {

constexpr size_t MOST_CATEGORIES = 32;

int32_t CountPartners(int32_t object) {
    const auto found = g_CollisionPartnerCounts.find(object);
    return found != g_CollisionPartnerCounts.end() ? found->second : 0;
}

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
        if (areJoined || !g_CollisionObjectPairs.contains(CollisionPair_Of(object, categories[other].holder)))
            continue;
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

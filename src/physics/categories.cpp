#include "physics/categories.h"

#include <algorithm>

#include "collision/collision_events.h"
#include "object/objects.h"
#include "physics/physics_object.h"
#include "script/errors.h"

namespace {

constexpr size_t MOST_CATEGORIES = 32;

std::vector<int32_t> PartnersOf(int32_t object) {
    std::vector<int32_t> partners;
    for (uint64_t pair : g_CollisionObjectPairs) {
        const auto larger = int32_t(pair >> 32), smaller = int32_t(pair);
        if (smaller >= 0 && (larger == object || smaller == object))
            partners.push_back(larger == object ? smaller : larger);
    }
    return partners;
}

// The farthest ancestor up to which all have as many partners.
int32_t HolderOf(int32_t object, size_t partnerCount) {
    const CObject* holder = Object_Get(object);
    while (holder && holder->parent && PartnersOf(holder->parent->index).size() == partnerCount)
        holder = holder->parent;
    return holder ? holder->index : object;
}

} // namespace

int32_t CollisionCategoryTable::Find(int32_t holder) const {
    const auto found = std::ranges::find(categories, holder, &Category::holder);
    return found != categories.end() ? int32_t(found - categories.begin()) : -1;
}

int32_t CollisionCategoryTable::Assign(int32_t object) {
    const std::vector<int32_t> partners = PartnersOf(object);
    if (partners.empty()) return -1;
    const int32_t holder = HolderOf(object, partners.size());
    if (Find(holder) < 0 && categories.size() == MOST_CATEGORIES) {
        Error_Raise(
            "Unable to assign a collision category for object %s.\nConsider using parenting to reduce "
            "collision overheads where possible.",
            Object_GetName(holder));
        return -1;
    }
    if (Find(holder) < 0) categories.push_back({holder});
    const int32_t own = Find(holder);
    for (int32_t partner : partners) {
        const int32_t other = Find(partner);
        if (other < 0 || categories[own].mask >> other & 1) continue;
        categories[own].mask |= 1u << other;
        categories[other].mask |= 1u << own;
        masksChanged = true;
    }
    return own;
}

bool CollisionCategoryTable::ShouldCollide(b2Fixture* first, b2Fixture* second) {
    const int16_t group = first->GetFilterData().groupIndex;
    if (group != 0 && group == second->GetFilterData().groupIndex) return group > 0;
    const int32_t one = BoundFixture::Of(*first).category, other = BoundFixture::Of(*second).category;
    return one >= 0 && other >= 0 && (categories[one].mask >> other & 1);
}

// Queries look through the tree where that pays, and otherwise at one instance after the other.
#include "collision/collision_queries.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "collision/bounding_boxes.h"
#include "collision/collision_tree.h"
#include "core/directions.h"
#include "data/structures/ds_lists.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/instances/newcomers.h"
#include "object/objects.h"
#include "script/errors.h"
#include "value/conversions.h"

// --- how a query is run ------------------------------------------------------------------------------------

namespace {

class Results {
  public:
    explicit Results(FoundInstances* list) : list(list) {}

    // False when the query has all it wants.
    bool Add(CInstance* instance) {
        if (!list) {
            first = instance;
            return false;
        }
        list->push_back(instance);
        return true;
    }
    CInstance* First() const { return first; }

  private:
    FoundInstances* const list;
    CInstance* first = nullptr;
};

template<class Instances, class Test>
CInstance* Select(const Instances& instances, Test test, FoundInstances* found) {
    Results results(found);
    for (CInstance* instance : instances)
        if (instance->IsAlive() && test(instance) && !results.Add(instance)) break;
    return results.First();
}

// Those of all instances, of an object or of one id that pass the test, newcomers last.
template<class Test> CInstance* SelectOneByOne(int32_t target, Test test, FoundInstances* found) {
    if (!CurrentInstances) return nullptr;
    if (target >= FIRST_INSTANCE_ID) {
        CInstance* instance = CInstance_FindById(target);
        return instance ? Select(std::array{instance}, test, found) : nullptr;
    }
    const CObject* object = Object_Get(target);
    if (!object && target != TARGET_ALL) return nullptr;
    // Testing a skeleton runs its events, which may change instances or delete their objects.
    GatheredInstances newcomers;
    Instance_VisitNewcomers(target, [&](CInstance* instance) {
        newcomers.push_back(instance);
        return true;
    });
    Results results(found);
    const auto isEnough = [&](CInstance* instance) {
        return instance->IsAlive() && test(instance) && !results.Add(instance);
    };
    if (object) {
        for (FamilyWalk walk(*object); CInstance* instance = walk.Next();)
            if (isEnough(instance)) return results.First();
    } else {
        for (CInstance* instance : CurrentInstances->active)
            if (isEnough(instance)) return results.First();
    }
    for (CInstance* instance : newcomers)
        if (isEnough(instance)) break;
    return results.First();
}

// Neither may happen while the tree is walked: a skeleton runs game code when it takes a pose, and a box that
// is brought up to date takes another place in the tree.
bool CanTestDuringWalk(const CInstance& instance) {
    if (instance.Has(INSTANCE_BBOX_DIRTY) || instance.skeleton) return false;
    const CSprite* sprite = Sprite_Get(instance.sprite_index);
    return !sprite || sprite->type != SPRITE_SKELETON;
}

// Of the instances in a part of the tree. `isInside` tells whether a box reaches into it. In a dense crowd
// the first one that is tested is often the only one that matters, so they are gathered only where they have
// to be.
template<class IsInside, class Belongs, class Test>
CInstance* SelectFromTree(IsInside isInside, Belongs belongs, Test test, FoundInstances* found,
                          const CInstance* caller = nullptr) { // whom the test looks at as well
    const bool testsLater = caller && !CanTestDuringWalk(*caller);
    Results results(found);
    GatheredInstances untested;
    g_CollisionTree.SearchBy(isInside, [&](CInstance* instance) {
        if (!belongs(*instance)) return true;
        if (!testsLater && untested.empty() && CanTestDuringWalk(*instance))
            return !instance->IsAlive() || !test(instance) || results.Add(instance);
        untested.push_back(instance);
        return true;
    });
    return untested.empty() ? results.First() : Select(untested, test, found);
}

auto BelongsTo(int32_t target) {
    return [=](const CInstance& instance) {
        return target == TARGET_ALL || Instance_IsOfTarget(instance, target);
    };
}

auto Overlaps(const TreeBox& box) {
    return [=](const TreeBox& other) { return box.Overlaps(other); };
}

enum class Method { nothingToFind, tree, oneByOne };

// Makes sure that the tree holds what the query is about.
Method PrepareQuery(int32_t target) {
    if (!CurrentInstances) return Method::nothingToFind;
    if (target >= FIRST_INSTANCE_ID) return Method::oneByOne;
    if (target == TARGET_ALL) {
        CollisionTree_TrackAll();
    } else {
        CObject* object = Object_Get(target);
        if (!object) return Method::nothingToFind;
        // Newcomers are in the tree, but not yet in the family's list.
        const bool isListed = ActivationChangeList.IsEmpty() && ChangedObjectList.IsEmpty();
        if (isListed && object->instancesWithDescendants.IsEmpty()) return Method::nothingToFind;
        if (isListed && object->instancesWithDescendants.Count() < g_CollisionTree.RootLevel())
            return Method::oneByOne;
        CollisionTree_Track(*object);
    }
    CollisionTree_Flush();
    return Method::tree;
}

template<class IsInside, class Test>
CInstance* SelectWhere(int32_t target, IsInside isInside, Test test, FoundInstances* found) {
    switch (PrepareQuery(target)) {
    case Method::tree:
        return SelectFromTree(isInside, BelongsTo(target), test, found);
    case Method::oneByOne:
        return SelectOneByOne(target, test, found);
    default:
        return nullptr;
    }
}

// Bringing the tree up to date after everybody has moved costs as much as asking everybody a few times.
bool IsOneOfMany() {
    constexpr int FEW = 8;
    static int64_t pass = 0;
    static int searches = 0; // in this pass
    if (std::exchange(pass, EventPassCounter) != EventPassCounter) searches = 0;
    return ++searches > FEW;
}

// The answer depends on whom the object's list holds, and in which order: the tree only says who comes into
// question. Until the stage ends, the list has those who were of the object when it began, and the newcomers
// come behind.
template<class Test>
CInstance* SelectInTurn(int32_t target, const TreeBox& area, Test test, FoundInstances* found) {
    if (target == TARGET_ALL || !IsOneOfMany() || PrepareQuery(target) != Method::tree)
        return SelectOneByOne(target, test, found);
    const CObject* object = Object_Get(target);
    if (!object) return nullptr; // the events of a skeleton have deleted it
    const InstanceFamily& family = object->instancesWithDescendants;
    // In a dense crowd the list has the answer sooner.
    const int32_t listed = family.Count() + ChangedObjectList.Count() + ActivationChangeList.Count();
    const size_t most = found ? listed / 16 : 64;
    GatheredInstances inside;
    std::vector<CInstance*> newcomers;
    g_CollisionTree.SearchBy(Overlaps(area), [&](CInstance* instance) {
        if (family.Holds(*instance))
            inside.push_back(instance);
        else if (Instance_IsNewcomer(*instance, *object))
            newcomers.push_back(instance);
        return inside.size() + newcomers.size() <= most;
    });
    if (inside.size() + newcomers.size() > most) return SelectOneByOne(target, test, found);
    std::ranges::sort(inside, {}, &CInstance::turn);
    std::ranges::sort(newcomers, {}, Newcomer_GetTurn);
    inside.insert(inside.end(), newcomers.begin(), newcomers.end());
    return Select(inside, test, found);
}

} // namespace

// --- shapes ------------------------------------------------------------------------------------------------

CInstance* Collision_FindRectangle(CInstance* caller, float x1, float y1, float x2, float y2, int32_t target,
                                   bool precise, bool notMe, FoundInstances* found) {
    const auto test = [=](CInstance* instance) {
        return !(notMe && instance == caller) &&
               Instance_CollideRectangle(*instance, x1, y1, x2, y2, precise);
    };
    return SelectWhere(target, Overlaps(CollisionTree_Around(x1, y1, x2, y2)), test, found);
}

CInstance* Collision_FindLine(CInstance* caller, float x1, float y1, float x2, float y2, int32_t target,
                              bool precise, bool notMe, FoundInstances* found) {
    const Segment line(x1, y1, x2, y2);
    const auto isCrossed = [=](const TreeBox& box) {
        Segment part = line; // a pixel more on every side makes up for what is rounded
        return part.ClipTo({box.Left() - 1, box.Top() - 1, box.Right() + 1, box.Bottom() + 1}, 1);
    };
    const auto test = [=](CInstance* instance) {
        return !(notMe && instance == caller) && Instance_CollideLine(*instance, x1, y1, x2, y2, precise);
    };
    return SelectWhere(target, isCrossed, test, found);
}

CInstance* Collision_FindPoint(CInstance* caller, float x, float y, int32_t target, bool precise, bool notMe,
                               FoundInstances* found) {
    const auto test = [=](CInstance* instance) {
        return !(notMe && instance == caller) && Instance_CollidePoint(*instance, x, y, precise);
    };
    return SelectInTurn(target, CollisionTree_Around(x, y, x, y), test, found);
}

CInstance* Collision_FindEllipse(CInstance* caller, float x1, float y1, float x2, float y2, int32_t target,
                                 bool precise, bool notMe, FoundInstances* found) {
    const auto test = [=](CInstance* instance) {
        return !(notMe && instance == caller) && Instance_CollideEllipse(*instance, x1, y1, x2, y2, precise);
    };
    return SelectInTurn(target, CollisionTree_Around(x1, y1, x2, y2), test, found);
}

CInstance* Collision_InstancePosition(float x, float y, int32_t target, FoundInstances* found) {
    return Collision_FindPoint(nullptr, x, y, target, true, false, found);
}

bool Collision_IsInstanceAtPoint(float x, float y, int32_t target) {
    return Collision_InstancePosition(x, y, target);
}

bool Collision_PositionMeeting(float x, float y, int32_t target) {
    const auto test = [=](CInstance* instance) { return Instance_CollidePoint(*instance, x, y, true); };
    return SelectWhere(target, Overlaps(CollisionTree_Around(x, y, x, y)), test, nullptr);
}

// --- everything at a point ---------------------------------------------------------------------------------

namespace {

// Whatever happens to one of them may run events.
template<class Act> void VisitAtPosition(float x, float y, Act act) {
    if (!CurrentInstances) return;
    GatheredInstances newcomers;
    Instance_VisitNewcomers(TARGET_ALL, [&](CInstance* instance) {
        newcomers.push_back(instance);
        return true;
    });
    for (CInstance* instance : CurrentInstances->active)
        if (Instance_CollidePoint(*instance, x, y, true)) act(*instance);
    for (CInstance* instance : newcomers)
        if (instance->IsAlive() && Instance_CollidePoint(*instance, x, y, true)) act(*instance);
}

} // namespace

void Instance_DestroyAtPosition(float x, float y) {
    VisitAtPosition(x, y, [](CInstance& instance) { instance.Destroy(); });
}

void Instance_ChangeAtPosition(float x, float y, int32_t object, bool performEvents) {
    if (!Instance_CanChangeInto(object)) return;
    VisitAtPosition(x, y, [=](CInstance& instance) { instance.ChangeObject(object, performEvents); });
}

// --- places ------------------------------------------------------------------------------------------------

CInstance* Collision_RequireInstance(CInstance* caller) {
    CInstance* instance = Caller_AsInstance(caller);
    if (!instance) Error_Raise("current self is not an instance");
    return instance;
}

namespace {

// Stands an instance somewhere else for a while. Its box is put back as well: the collision events of this
// frame still go by it.
class Probe {
  public:
    Probe(CInstance& instance, float probeX, float probeY)
        : instance(instance), x(instance.x), y(instance.y), box(Refresh()) {
        instance.SetPosition(probeX, probeY);
        Refresh();
    }
    ~Probe() {
        instance.SetPosition(x, y);
        instance.bbox_left = box.left;
        instance.bbox_top = box.top;
        instance.bbox_right = box.right;
        instance.bbox_bottom = box.bottom;
    }
    Probe(const Probe&) = delete;
    Probe& operator=(const Probe&) = delete;

  private:
    SpriteBox Refresh() {
        if (!Instance_TakeSkeletonBox(instance) && instance.Has(INSTANCE_BBOX_DIRTY))
            Compute_BoundingBox(&instance, false);
        return Instance_GetBox(instance);
    }

    CInstance& instance;
    const float x, y;
    const SpriteBox box;
};

auto OverlapsBoxOf(const CInstance& instance) {
    return Overlaps(CollisionTree_Around(instance.bbox_left, instance.bbox_top, instance.bbox_right,
                                         instance.bbox_bottom));
}

} // namespace

CInstance* Collision_InstancePlace(CInstance* caller, float x, float y, int32_t target,
                                   FoundInstances* found) {
    CInstance* instance = CurrentInstances ? Collision_RequireInstance(caller) : nullptr;
    if (!instance) return nullptr;
    const Method method = PrepareQuery(target);
    if (method == Method::nothingToFind) return nullptr;
    const Probe probe(*instance, x, y);
    const auto test = [=](CInstance* other) { return Collision_Instance(other, instance, true); };
    return method == Method::tree
               ? SelectFromTree(OverlapsBoxOf(*instance), BelongsTo(target), test, found, instance)
               : SelectOneByOne(target, test, found);
}

bool Collision_PlaceMeeting(CInstance* caller, int32_t target, float x, float y) {
    return Collision_InstancePlace(caller, x, y, target);
}
bool Collision_PlaceEmpty(CInstance* caller, float x, float y, int32_t target) {
    return !Collision_InstancePlace(caller, x, y, target);
}

bool Collision_PlaceFree(CInstance* caller, float x, float y) {
    CInstance* instance = Collision_RequireInstance(caller);
    if (!instance) return true;
    CollisionTree_Flush();
    const Probe probe(*instance, x, y);
    const auto isSolid = [](const CInstance& other) { return other.Has(INSTANCE_SOLID); };
    const auto test = [=](CInstance* other) { return Collision_Instance(other, instance, true); };
    return !SelectFromTree(OverlapsBoxOf(*instance), isSolid, test, nullptr, instance);
}

bool Collision_IsWayFree(CInstance* caller, float x, float y, bool all) {
    return all ? Collision_PlaceEmpty(caller, x, y, TARGET_ALL) : Collision_PlaceFree(caller, x, y);
}

// --- moves -------------------------------------------------------------------------------------------------

namespace {

// An instance on its way in one direction, pixel by pixel.
class Walk {
  public:
    Walk(CInstance& instance, float direction, float maxDistance, bool all)
        : instance(instance), all(all), steps(maxDistance > 0 ? Real_RoundToInt32(maxDistance) : 1000),
          step(Direction_Step(direction)) {}
    bool IsFree(int ahead) const {
        return Collision_IsWayFree(&instance, instance.x + step.x * float(ahead),
                                   instance.y + step.y * float(ahead), all);
    }
    void Step() { instance.SetPosition(instance.x + step.x, instance.y + step.y); }
    int32_t Steps() const { return steps; }

  private:
    CInstance& instance;
    const bool all;
    const int32_t steps;
    const PixelStep step;
};

} // namespace

void Collision_MoveContact(CInstance* caller, float direction, float maxDistance, bool all) {
    CInstance* instance = Collision_RequireInstance(caller);
    if (!instance) return;
    Walk walk(*instance, direction, maxDistance, all);
    if (!walk.IsFree(0)) return;
    for (int32_t i = 0; i < walk.Steps() && walk.IsFree(1); ++i)
        walk.Step();
}

void Collision_MoveOutside(CInstance* caller, float direction, float maxDistance, bool all) {
    CInstance* instance = Collision_RequireInstance(caller);
    if (!instance) return;
    Walk walk(*instance, direction, maxDistance, all);
    for (int32_t i = 0; i < walk.Steps() && !walk.IsFree(0); ++i)
        walk.Step();
}

// --- results -----------------------------------------------------------------------------------------------

void Collision_FillList(const FoundInstances& found, CDS_List& list, float x, float y, bool ordered) {
    struct Hit {
        float distance;
        int32_t id;
    };
    std::vector<Hit> hits;
    for (const CInstance* instance : found) {
        const float dx = instance->x - x, dy = instance->y - y;
        hits.push_back({std::fmin(dx * dx + dy * dy, INFINITY), instance->id}); // a sort needs numbers
    }
    if (ordered) std::ranges::stable_sort(hits, {}, &Hit::distance);
    for (const Hit& hit : hits)
        list.Add(RValue::Real(hit.id));
}

float Collision_InstanceDistance(CInstance* first, CInstance* second) {
    constexpr float FAR_AWAY = 1000000;
    if (!first || first == second || !first->IsAlive()) return FAR_AWAY;
    for (CInstance* instance : {first, second})
        if (instance->Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(instance, true);
    const auto gap = [](float low, float high, float otherLow, float otherHigh) {
        return std::trunc(double(std::max({low - otherHigh, otherLow - high, 0.0f})));
    };
    const double dx = gap(first->bbox_left, first->bbox_right, second->bbox_left, second->bbox_right);
    const double dy = gap(first->bbox_top, first->bbox_bottom, second->bbox_top, second->bbox_bottom);
    return static_cast<float>(std::sqrt(dx * dx + dy * dy));
}

// The tree that finds instances by where they are, for collision events and queries. It holds only those that
// somebody may ask for: solid ones, those of objects with collision events, and those of objects that a query
// has named. An instance that moves only notes that its entry is out of date; whoever is about to search
// calls CollisionTree_Flush first.
#pragma once

#include <utility>
#include <vector>

#include "collision/rtree.h"
#include "object/instance.h"

extern RTree g_CollisionTree;
extern InstanceList<&CInstance::treeUpdateLink> g_PendingTreeUpdates;          // the last to move comes first
extern InstanceList<&CInstance::collisionCandidateLink> g_CollisionCandidates; // for the next collision pass
void Instance_MarkCollisionCandidate(CInstance* instance);

void CollisionTree_Flush();
void CollisionTree_Update(CInstance* instance); // after a change of its box
// The part of the tree where everything lies that could touch the box. The exact tests have the last word.
TreeBox CollisionTree_Around(float left, float top, float right, float bottom);

// From now on queries find the instances of the object and its descendants, or of all objects.
void CollisionTree_Track(CObject& object);
void CollisionTree_TrackAll();

// Rooms empty the tree and fill it anew when their instances come and go by the hundred.
void CollisionTree_Reset();
// From the instances of the current room. With `forgetTracking`, queries have to name their objects again.
void CollisionTree_Rebuild(bool forgetTracking);

// A list of instances for a short while, which leaves its memory to the next one. Skeletons run game code
// when they take a pose: no walk over the tree or its lists may be under way then, so the instances are
// gathered first.
class GatheredInstances : public std::vector<CInstance*> {
  public:
    GatheredInstances() : vector(std::move(spare)) { clear(); }
    ~GatheredInstances() { spare = std::move(*this); }

  private:
    inline static std::vector<CInstance*> spare;
};

void CollisionTree_Insert(CInstance* instance);
void CollisionTree_Remove(CInstance* instance);
extern bool g_AllObjectsTracked; // every instance is in the tree

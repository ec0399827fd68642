// The tree that finds instances by where they are, for collision events and queries. It holds only those that
// somebody may ask for: solid ones, those of objects with collision events, and of objects that a query has
// named. An instance that moves only notes that its entry is out of date; whoever is about to search calls
// CollisionTree_Flush first. Single instances come and go through object/upcalls.h.
#pragma once

#include "collision/rtree.h"
#include "object/instance.h"
#include "object/upcalls.h" // CollisionTree_Insert, CollisionTree_Remove, g_AllObjectsTracked

extern RTree g_CollisionTree;
extern InstanceList<&CInstance::treeUpdateLink> g_PendingTreeUpdates;          // the last to move comes first
extern InstanceList<&CInstance::collisionCandidateLink> g_CollisionCandidates; // for the next collision pass

TreeBox Instance_GetTreeBox(const CInstance& instance);

// After its box has changed. Enters the instance if it belongs in the tree.
void CollisionTree_Update(CInstance* instance);
void CollisionTree_Flush();

// Rooms empty the tree and fill it anew when their instances come and go by the hundred.
void CollisionTree_Reset();
// From the instances of the current room. With `forgetTracking`, queries have to name their objects again.
void CollisionTree_Rebuild(bool forgetTracking);

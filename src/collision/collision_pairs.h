// Which pairs of instances could touch, and which objects take part in the collision stage.
#pragma once

#include <cstdint>
#include <vector>

class CInstance;
struct ObjectEvent;

struct InstancePair {
    CInstance* candidate;
    CInstance* other;
};
extern std::vector<InstancePair> g_CollisionPairs; // of the pass at hand; keeps its memory

void CollectPairs();
const ObjectEvent* GetEventFor(const CInstance& instance, const CInstance& other);

// The stage begins with this. False when all candidates have to search for those whom they touch, else only
// those with the mark.
bool MarkThoseNearFew();
constexpr int32_t NEAR_FEW = -2; // in place of the last pass

void CollisionEvents_Prepare(); // after any change of the objects' events
void CollisionEvents_Free();

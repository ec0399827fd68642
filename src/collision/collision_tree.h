// The tree that finds instances by where they are. Rooms empty it and fill it anew when their instances come
// and go by the hundred; single ones come and go through object/upcalls.h.
#pragma once

void CollisionTree_Reset();
// From the instances of the current room. With `forgetTracking`, only objects with collision events are
// tracked until somebody asks for others.
void CollisionTree_Rebuild(bool forgetTracking);

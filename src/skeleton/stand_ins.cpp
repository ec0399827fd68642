// Holds the place of skeletal animation: no sprite has a skeleton yet.
#include "graphics/upcalls.h"

std::vector<int> Skeleton_GetPageTextures(int) { return {}; }

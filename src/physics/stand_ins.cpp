// Holds the place of the physics world: no instance has a body yet.
#include "value/upcalls.h"

void Instance_FreePhysicsBody(WZObjectBase*) {}

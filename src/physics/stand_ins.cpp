// Holds the place of the physics world: no instance has a body yet.
#include "object/instance.h"
#include "value/upcalls.h"

void Instance_FreePhysicsBody(WZObjectBase*) {}
void CInstance::CreatePhysicsBody(CRoom*) { Error_Raise("Physics is not available yet"); }

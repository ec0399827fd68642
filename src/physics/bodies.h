// The bodies of instances, as the floors above see them.
#pragma once

class WZObjectBase;

void Instance_FreePhysicsBody(WZObjectBase* instance); // if it has one

// Holds the place of the physics world: no instance has a body yet.
#include "core/consoles.h"
#include "object/instance.h"
#include "physics/bodies.h"
#include "room/live_room.h"
#include "room/upcalls.h"
#include "script/errors.h"
#include "value/upcalls.h"

void Instance_FreePhysicsBody(WZObjectBase*) {}
void CInstance::CreatePhysicsBody(CRoom* room) { // null: the current one
    if (!room) room = Room_Current();
    if (room && room->physics) Error_Raise("Physics is not available yet");
}

CPhysicsWorld* PhysicsWorld_Create(float, int, int, int) {
    DebugConsole.Output("This room has physics, which are not available yet\n");
    return nullptr;
}
void PhysicsWorld_Delete(CPhysicsWorld*) {}

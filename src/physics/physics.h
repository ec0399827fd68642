// Physics as the runner drives it. Whoever needs no more than this is spared the library's headers.
#pragma once

class CInstance;
class CRoom;
class WZObjectBase;

// The movement stage of a room that has a world. `anyPath`: some instance had one when the step began.
void PhysicsWorldUpdate(bool anyPath);

void Instance_FreePhysicsBody(WZObjectBase* instance); // if it has one, with its joints
// Gives up the body that it has, and gets one in this room if its object asks for that.
void CInstance_ResetPhysics(CInstance& instance, CRoom& room);
void Physics_WakeRoom(CRoom& room); // whose bodies have rested with it

void Physics_Shutdown(); // after the rooms have gone

// Holds the place of what changes an instance's speed by itself: friction, gravity and paths.
#include "object/instance.h"
#include "value/upcalls.h"

void CInstance::ApplyFrictionGravity() {
    if (friction != 0 || gravity != 0) Error_Raise("Friction and gravity are not available yet");
}
bool CInstance::AdvancePath() { return false; } // no path can be started

// Holds the place of motion: instances have a speed, but nothing follows from it yet.
#include "object/instance.h"
#include "value/upcalls.h"

void CInstance::UpdateHVSpeed() { Error_Raise("Motion is not available yet"); }
void CInstance::UpdateDirectionSpeed() { Error_Raise("Motion is not available yet"); }

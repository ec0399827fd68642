// The whole render state as a map of game code: its 98 keys are the names of the states, with the stage's
// number behind those of the samplers.
#pragma once

int GpuState_ToMap(); // a new map's id
// Keys that name no state are passed over. False when there is no such map.
bool GpuState_FromMap(int id);

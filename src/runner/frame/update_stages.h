// What happens in a step, stage by stage. Game code may do anything in a stage; the lists of instances follow
// at its end, in UpdateActiveLists, and a request for another room ends the step there.
#pragma once

#include <cstdint>

void Run_Update();
void UpdateActiveLists();
void HandleStep(int32_t number); // a StepEvent

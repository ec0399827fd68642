// What happens in a step, stage by stage. Game code may do anything in a stage; the lists of instances follow
// at its end, in UpdateActiveLists, and a request for another room ends the step there.
#pragma once

#include <cstdint>

class CInstance;

void Run_Update();
void UpdateActiveLists();

// --- single stages ---
void HandleStep(int32_t number); // a StepEvent
void HandleOther();              // the events at the edges of the room and its views
void Instance_AdvanceAnimation(CInstance* instance);

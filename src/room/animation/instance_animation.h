// How the frames of an instance's sprite follow each other: by its speeds, or by the sprite's own sequence.
#pragma once

class CInstance;

// One step. Runs the Animation End event when the frames begin again.
void Instance_AdvanceAnimation(CInstance* instance);

// Holds the place of particles: there are no systems yet.
#include "room/upcalls.h"

void ParticleSystem_DrawElement(int) {}
float ParticleSystem_MaxDepth() { return -1e9f; }
float ParticleSystem_NextDepthBelow(float) { return -1e9f; }
void ParticleSystem_DrawAtDepth(float) {}

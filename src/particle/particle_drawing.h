// Draws particle systems, and keeps the pictures of the built-in shapes. Rooms reach the systems that are
// drawn automatically through room/upcalls.h.
#pragma once

#include <cstdint>

void ParticleSystem_DrawIt(int32_t id); // whether it is drawn automatically or not

void Particle_CreateTextures();  // the program's own shapes, once the graphics have started
void Particle_LoadShapeImages(); // those that the game brings in their place, after the EMBI chunk
void Particle_FreeShapes();

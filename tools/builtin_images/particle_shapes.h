// The shapes of particles that bring no sprite. All are white, for particles give them their colour.
#pragma once

#include <vector>

#include "packer/picture.h"

// In the order in which games number them, from the pixel to the snowflake.
std::vector<packer::Picture> DrawParticleShapes();
// A round glow that fades to the edge.
packer::Picture DrawGlow();

// What the data structures and buffers expect of the floors above.
#pragma once

// --- graphics: textures
// -----------------------------------------------------------------------------------------

// Whether a pointer that game code kept is the address of a texture-page entry of the running game.
bool Texture_IsPageEntry(const void* address);

// What the data structures and buffers expect of the floors above, and of the language's own library beside
// them.
#pragma once

#include <cstdint>

struct TPageEntry;

// --- builtins: the engine's random generator

uint32_t Random_Int(int32_t count); // below the count, which is not 0

// --- graphics: textures

// Null unless the number is the address of a texture-page entry that exists.
const TPageEntry* TexturePage_FindEntry(int64_t handle);

// --- network: asynchronous events

extern int32_t AsyncLoadMap; // the map of the running event, or -1

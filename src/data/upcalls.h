// What the data structures and buffers expect of the floors above them.
#pragma once

#include <cstdint>

struct TPageEntry;

// --- graphics: textures

// Null unless the number is the address of a texture-page entry that exists.
const TPageEntry* TexturePage_FindEntry(int64_t handle);

// --- network: asynchronous events

extern int32_t AsyncLoadMap; // the map of the running event, or -1
